/*
 * Turns optional figures into display text. Only undefined counts as unknown, so a percentage of 0
 * gives "0%".
 */
import { formatByteSize } from '../../widgets/format_byte_size';

/** Stands in place of an unknown figure. */
export const UNKNOWN = '–';

export const percentText = (percent?: number) => (percent === undefined ? UNKNOWN : `${percent}%`);
export const sizeText = (bytes?: number) => (bytes === undefined ? UNKNOWN : formatByteSize(bytes));
export const rateText = (bytes?: number) => (bytes === undefined ? UNKNOWN : `${formatByteSize(bytes)}/s`);
