import { Refusal } from '../../../common/errors';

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
