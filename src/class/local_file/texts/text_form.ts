import { LocalError } from '../../../local/local_error';
import { invalidRequest } from '../../../local/requests';
import { isPlainText } from '../../../local/text_decoding';
import type { LocalTextLineEnding } from '../../../types/local_file_editing';
import type { TextEncoding } from '../../../types/text_encoding';
import { encodeText, MissingCharacter } from '../../storage/encoded_text';

/** The largest file that can be edited, and the largest text that can be saved. */
export const MAX_TEXT_BYTES = 4 * 1024 * 1024;

/** How a text is stored in its file. An edit leaves this as it is. */
export interface TextForm {
  encoding: TextEncoding;
  /** Whether the file begins with a byte-order mark. */
  bom: boolean;
  /** Whether some bytes of the file are no text in that encoding. */
  isDamaged: boolean;
  lineEnding: LocalTextLineEnding;
}

const LINE_ENDINGS = { crlf: /\r\n/, cr: /\r(?!\n)/, lf: /(?<!\r)\n/ };

export function lineEndingOf(text: string): LocalTextLineEnding {
  const found = (Object.keys(LINE_ENDINGS) as (keyof typeof LINE_ENDINGS)[]).filter((kind) =>
    LINE_ENDINGS[kind].test(text),
  );
  return found.length > 1 ? 'mixed' : (found[0] ?? 'none');
}

/** Gives the text with the line breaks of the file. Throws for a text that would be read back differently. */
export function textForFile(value: unknown, { lineEnding }: TextForm): string {
  if (typeof value !== 'string') throw invalidRequest();
  if (value.length > MAX_TEXT_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
  if (!isPlainText(value)) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  return withLineEnding(value, lineEnding);
}

export async function bytesForFile(text: string, { encoding, bom, isDamaged }: TextForm): Promise<Buffer> {
  if (isDamaged) throw new LocalError('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  const bytes = await encodeText(bom ? `\ufeff${text}` : text, encoding).catch((error) => {
    throw error instanceof MissingCharacter ? new LocalError('LOCAL_TEXT_CHARACTER_MISSING') : error;
  });
  if (bytes.length > MAX_TEXT_BYTES) throw new LocalError('LOCAL_TEXT_TOO_LARGE');
  return bytes;
}

function withLineEnding(text: string, lineEnding: LocalTextLineEnding): string {
  if (lineEnding === 'crlf') return text.replace(/\r\n|\r|\n/g, '\r\n');
  return lineEnding === 'cr' ? text.replace(/\r\n|\n/g, '\r') : text;
}
