import { formatByteSize } from '../../widgets/format_byte_size';

/** What stands in place of a figure that nobody knows. */
export const UNKNOWN = '–';

export const percentText = (percent?: number) => (percent === undefined ? UNKNOWN : `${percent}%`);
export const sizeText = (bytes?: number) => (bytes === undefined ? UNKNOWN : formatByteSize(bytes));
export const rateText = (bytes?: number) => (bytes === undefined ? UNKNOWN : `${formatByteSize(bytes)}/s`);
