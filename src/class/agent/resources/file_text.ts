/** Decodes texts of files, whatever their encoding is: page by page, line by line, or whole. */
import { textOfPath } from '../../../common/byte_names';
import { Refusal } from '../../../common/errors';
import { isUtf8Mostly, olderEncodings, textToSearch } from '../../../common/older_text';
import { languageInForce, say } from '../../../common/say';
import type { TextEncoding } from '../../../types/text_encoding';
import { type DecodedText, decodePiece, decodeText } from '../../storage/encoded_text';
import { HEADING_LENGTH, LENGTH_AHEAD } from '../policy/redaction';

const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf];

interface Utf8Page {
  content: string;
  /** Where the next page begins. A byte order mark counts, though it is no part of the text. */
  bytesConsumed: number;
}

/**
 * Decodes one page of a file, without the character that the page's end has cut: the next page begins with
 * it. Bytes that aren't UTF-8 are refused, so that nothing is taken for text that isn't.
 */
export function decodeUtf8Page(bytes: Uint8Array): Utf8Page {
  const content = decode(bytes);
  const hasMark = BYTE_ORDER_MARK.every((byte, index) => bytes[index] === byte);
  const bytesConsumed = Buffer.byteLength(content) + (hasMark ? BYTE_ORDER_MARK.length : 0);
  // The next page would begin at the same place again, and never get any further.
  if (bytesConsumed === 0 && bytes.length > 0) throw notText();
  return { content, bytesConsumed };
}

/**
 * Where to begin reading for a page at this offset. It is a little earlier, so that a secret on the page
 * isn't cut from its name.
 */
export const startOfPage = (offset: number): number => Math.max(0, offset - LENGTH_AHEAD);

export interface ByteRange {
  offset: number;
  length: number;
}

/**
 * The ranges of bytes to read for a page, as far as the file has them: the beginning of the file, unless the
 * second range reaches it, and the page with what stands right ahead of it.
 */
export function rangesOfPage(
  { offset, limit }: { offset: number; limit: number },
  sizeBytes = Number.POSITIVE_INFINITY,
): [heading: ByteRange, page: ByteRange] {
  const from = startOfPage(offset);
  return [
    { offset: 0, length: Math.min(from, HEADING_LENGTH) },
    { offset: from, length: Math.max(0, Math.min(offset + limit, sizeBytes) - from) },
  ];
}

export interface PageWithAhead {
  ahead: Buffer;
  page: Buffer;
}

export async function readPageWith(
  read: (range: ByteRange) => Promise<Buffer>,
  asked: { offset: number; limit: number },
  sizeBytes?: number,
): Promise<PageWithAhead> {
  const [heading, page] = rangesOfPage(asked, sizeBytes);
  const start = heading.length > 0 && page.length > 0 ? await read(heading) : Buffer.alloc(heading.length);
  return partPage(Buffer.concat([start, await read(page)]), asked.offset);
}

/** Splits the bytes of both `rangesOfPage` into what the page's secrets are known by, and the page. */
export function partPage(bytes: Buffer, offset: number): PageWithAhead {
  const [{ length }, { offset: from }] = rangesOfPage({ offset, limit: 0 });
  const heading = bytes.subarray(0, bytes.subarray(0, length).indexOf('\n') + 1);
  const start = length + offset - from;
  return { ahead: Buffer.concat([heading, bytes.subarray(length, start)]), page: bytes.subarray(start) };
}

interface TextPage extends Utf8Page {
  encoding: 'utf8' | TextEncoding;
}

/**
 * The same for any encoding, or for the one that is known. A log with a few broken characters counts as UTF-8
 * all the same.
 */
export function decodeTextPage(bytes: Buffer, encoding?: TextEncoding): TextPage {
  try {
    if (!encoding || encoding === 'utf-8') return { ...decodeUtf8Page(bytes), encoding: 'utf8' };
  } catch (error) {
    if (isCutCharacter(bytes)) throw error;
    const whole = withoutCutEnd(bytes);
    const content = whole.toString();
    if (isUtf8Mostly(content)) return { content, bytesConsumed: whole.length, encoding: 'utf8' };
  }
  const older = decodePiece(bytes, encoding && [encoding]);
  if (!older) throw notText();
  return { content: older.text, bytesConsumed: older.length, encoding: older.encoding };
}

/** Leaves out the character that the end of a UTF-8 text has cut. */
function withoutCutEnd(bytes: Buffer): Buffer {
  const end = bytes.subarray(-3);
  const first = end.findLastIndex((byte) => byte >= 0xc0);
  const [lead = 0] = end.subarray(first);
  const length = lead >= 0xf0 ? 4 : lead >= 0xe0 ? 3 : 2;
  const isCut = first >= 0 && end.length - first < length;
  return isCut ? bytes.subarray(0, first - end.length) : bytes;
}

/** Whether the page is so short that it ends within its first character. */
function isCutCharacter(bytes: Buffer): boolean {
  try {
    return decode(bytes) === '';
  } catch {
    return false;
  }
}

/**
 * Decodes a file in the encoding in which it holds most of these words: whoever searches for them, or writes
 * them back, has read them somewhere. Undefined if the file isn't text.
 */
export async function decodeWith(
  bytes: Buffer,
  words: readonly string[] = [],
): Promise<DecodedText | undefined> {
  if (bytes.includes(0)) return undefined;
  const read = await decodeText(bytes);
  if (read.encoding === 'utf-8') return read;
  const countIn = ({ text }: DecodedText) => words.filter((word) => text.includes(word)).length;
  let best = read;
  let most = read.readOnly ? -1 : countIn(read);
  for (const encoding of olderEncodings(bytes, languageInForce())) {
    if (most >= words.length) break;
    const other = await decodeText(bytes, encoding);
    const count = other.readOnly ? -1 : countIn(other);
    if (count > most) [best, most] = [other, count];
  }
  return best;
}

/** Decodes a whole file. Undefined unless saving its text again would leave every byte as it is. */
export async function decodeWhole(
  bytes: Buffer,
  words?: readonly string[],
): Promise<DecodedText | undefined> {
  const read = await decodeWith(bytes, words);
  return read?.readOnly ? undefined : read;
}

/** So many words are enough to tell the encoding. */
const MAX_WORDS = 50;

/** The words of a file's new text that tell the encoding of the old one. */
export const tellingWords = (text: string): string[] =>
  [...new Set(text.match(/\P{ASCII}+/gu))].slice(0, MAX_WORDS);

/**
 * The path ahead of a line that was found in a folder. Its bytes are kept apart from the text, which may have
 * another encoding, so that the file is found again by its path.
 */
function pathAhead(line: Buffer): Buffer {
  const [ahead = ''] = /^\/.*?:\d+:/.exec(line.toString('latin1')) ?? [];
  return line.subarray(0, ahead.length);
}

/** Decodes lines of one file or of several, each in the encoding in which it holds the word. */
export function decodeLines(bytes: Buffer, word = '', hasPaths = false): string {
  try {
    return decodeUtf8Page(bytes).content;
  } catch {
    let text = '';
    for (let start = 0; start < bytes.length; ) {
      const end = bytes.indexOf('\n', start) + 1 || bytes.length;
      const path = hasPaths ? pathAhead(bytes.subarray(start, end)) : Buffer.alloc(0);
      const line = bytes.subarray(start + path.length, end);
      text += textOfPath(path) + textToSearch(line, languageInForce(), (reading) => reading.includes(word));
      start = end;
    }
    return text;
  }
}

function decode(bytes: Uint8Array): string {
  try {
    // With `stream`, a character that is cut at the end waits for its rest instead of being an error.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    throw notText();
  }
}

/** The file exists, but can't be shown or changed as text. */
export class NoTextFile extends Refusal {}

export const notText = () => new NoTextFile(say('AGENT_NO_KNOWN_TEXT'));
