import { Refusal } from '../../../common/errors';
import type { TextEncoding } from '../../../types/text_encoding';
import { decodePiece, decodeText } from '../../storage/encoded_text';

const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf];

interface Utf8Page {
  content: string;
  /** Where the next page begins. A byte order mark counts, though it is no part of the text. */
  bytesConsumed: number;
}

/**
 * The text of one page of a file, without the character that the page's end has cut: the next page begins with it.
 * Anything else that is no UTF-8 is refused, so that no text is ever taken for what it isn't.
 */
export function decodeUtf8Page(bytes: Uint8Array): Utf8Page {
  const content = decode(bytes);
  const hasMark = BYTE_ORDER_MARK.every((byte, index) => bytes[index] === byte);
  const bytesConsumed = Buffer.byteLength(content) + (hasMark ? BYTE_ORDER_MARK.length : 0);
  // Whoever goes on from here would never get further.
  if (bytesConsumed === 0 && bytes.length > 0) throw notUtf8();
  return { content, bytesConsumed };
}

interface TextPage extends Utf8Page {
  encoding: 'utf8' | TextEncoding;
}

/** The same for a file in any encoding. */
export function decodeTextPage(bytes: Buffer): TextPage {
  try {
    return { ...decodeUtf8Page(bytes), encoding: 'utf8' };
  } catch (error) {
    const older = isCutCharacter(bytes) ? undefined : decodePiece(bytes);
    if (!older) throw error;
    return { content: older.text, bytesConsumed: older.length, encoding: older.encoding };
  }
}

/** So short a page ends within the first character. */
function isCutCharacter(bytes: Buffer): boolean {
  try {
    return decode(bytes) === '';
  } catch {
    return false;
  }
}

/** A whole file, where saving its text again would leave every byte as it is; undefined for any other. */
export async function decodeWhole(
  bytes: Buffer,
): Promise<{ text: string; encoding: TextEncoding } | undefined> {
  if (bytes.includes(0)) return undefined;
  let read = await decodeText(bytes);
  if (read.readOnly && read.encoding !== 'utf-8') read = await decodeText(bytes, 'windows-1252');
  return read.readOnly ? undefined : read;
}

/** Lines of one file or of several, each in the encoding of its own. */
export function decodeLines(bytes: Buffer): string {
  try {
    return decodeUtf8Page(bytes).content;
  } catch {
    let text = '';
    for (let start = 0; start < bytes.length; ) {
      const end = bytes.indexOf('\n', start) + 1 || bytes.length;
      text += decodeTextPage(bytes.subarray(start, end)).content;
      start = end;
    }
    return text;
  }
}

function decode(bytes: Uint8Array): string {
  try {
    // As a stream it waits for the rest of a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    throw notUtf8();
  }
}

/** There is such a file, but none that could be shown or changed as a text. */
export class NoTextFile extends Refusal {}

export const notUtf8 = () => new NoTextFile('远程文件不是合法的 UTF-8 文本');
