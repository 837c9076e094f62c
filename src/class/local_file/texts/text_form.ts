import type { LocalTextEncoding, LocalTextLineEnding } from '../../../types/local_file_editing';
import { LocalError } from '../../local/local_error';
import { invalidRequest } from '../../local/requests';
import { isPlainText } from '../text_decoding';

/** Of a file that can be edited, and of a text that is to be saved. */
export const MAX_TEXT_BYTES = 4 * 1024 * 1024;

/** How a text stands in its file, which an edit leaves as it is. */
export interface TextForm {
  encoding: LocalTextEncoding;
  /** Whether a byte-order mark stands ahead of it. */
  bom: boolean;
  lineEnding: LocalTextLineEnding;
}

const LINE_ENDINGS = { crlf: /\r\n/, cr: /\r(?!\n)/, lf: /(?<!\r)\n/ };

export function lineEndingOf(text: string): LocalTextLineEnding {
  const found = (Object.keys(LINE_ENDINGS) as (keyof typeof LINE_ENDINGS)[]).filter((kind) =>
    LINE_ENDINGS[kind].test(text),
  );
  return found.length > 1 ? 'mixed' : (found[0] ?? 'none');
}

export interface EncodedText {
  /** With the line breaks of the file. */
  text: string;
  bytes: Buffer;
}

/** Refuses a text that would not come back from the file as it is. */
export function encodeText(value: unknown, { encoding, bom, lineEnding }: TextForm): EncodedText {
  if (typeof value !== 'string') throw invalidRequest();
  if (value.length > MAX_TEXT_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
  if (!isPlainText(value)) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  const text = withLineEnding(value, lineEnding);
  const bytes = Buffer.from(bom ? `\ufeff${text}` : text, encoding === 'utf-8' ? 'utf8' : 'utf16le');
  if (bytes.length > MAX_TEXT_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
  return { text, bytes: encoding === 'utf-16be' ? bytes.swap16() : bytes };
}

function withLineEnding(text: string, lineEnding: LocalTextLineEnding): string {
  if (lineEnding === 'crlf') return text.replace(/\r\n|\r|\n/g, '\r\n');
  return lineEnding === 'cr' ? text.replace(/\r\n|\n/g, '\r') : text;
}
