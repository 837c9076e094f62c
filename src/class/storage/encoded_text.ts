/** Texts as they stand in files, in all encodings that an editor offers. */
import { setImmediate } from 'node:timers/promises';
import iconv from 'iconv-lite';
import { Refusal } from '../../common/errors';
import { declaredEncoding, isUtf8Mostly, olderEncodings } from '../../common/older_text';
import { languageInForce, say } from '../../common/say';
import { markedEncoding } from '../../local/text_decoding';
import { TEXT_ENCODINGS, type TextEncoding } from '../../types/text_encoding';

export interface DecodedText {
  /** The text with its byte-order mark. */
  text: string;
  encoding: TextEncoding;
  /** Some bytes are no text in that encoding, so that saving it would change more than was edited. */
  readOnly: boolean;
}

/** So many bytes or characters are converted in one go, which takes a few milliseconds in any encoding. */
const PIECE = 128 * 1024;

/** Reads a text, in the encoding that the person has chosen where one is given. */
export async function decodeText(bytes: Buffer, chosen?: TextEncoding): Promise<DecodedText> {
  const encoding = chosen ?? markedEncoding(bytes) ?? 'utf-8';
  const decoded = await decodeAs(bytes, encoding);
  if (chosen || encoding !== 'utf-8') return decoded;
  // ASCII alone fits every encoding. Where the text names one, that counts: what is typed later will be read
  // in it.
  const isAscii = decoded.text.length === bytes.length;
  if (isAscii && !decoded.readOnly) return { ...decoded, encoding: declaredEncoding(bytes) ?? encoding };
  if (!decoded.readOnly || isUtf8Mostly(decoded.text)) return decoded;
  const [likeliest = 'windows-1252'] = olderEncodings(bytes, languageInForce());
  return decodeAs(bytes, likeliest);
}

/**
 * Reads a piece of a file that isn't UTF-8, without the character that its end has cut. Gives undefined for
 * what is no text in any of the encodings; with a single one, broken bytes are shown as such.
 */
export function decodePiece(
  bytes: Buffer,
  encodings = olderEncodings(bytes, languageInForce()),
): { text: string; encoding: TextEncoding; length: number } | undefined {
  for (const encoding of encodings) {
    const text = iconv.getDecoder(encoding, { stripBOM: false }).write(bytes);
    const again = iconv.encode(text, encoding);
    const isWhole = bytes.subarray(0, again.length).equals(again) && bytes.length - again.length < 4;
    if (isWhole && text) return { text, encoding, length: again.length };
    if (encodings.length === 1) return { text, encoding, length: bytes.length };
  }
  return undefined;
}

async function decodeAs(bytes: Buffer, encoding: TextEncoding): Promise<DecodedText> {
  const decoder = iconv.getDecoder(encoding, { stripBOM: false });
  const encoder = iconv.getEncoder(encoding);
  let text = '';
  /** So many bytes come back as they are when the text is written again. */
  let same = 0;
  let readOnly = false;
  const take = (piece = '', again = encoder.write(piece)) => {
    text += piece;
    readOnly ||= !bytes.subarray(same, same + again.length).equals(again);
    same += again.length;
  };
  for (let at = 0; at < bytes.length; at += PIECE) {
    take(decoder.write(bytes.subarray(at, at + PIECE)));
    await setImmediate();
  }
  take(decoder.end());
  take('', encoder.end() ?? Buffer.alloc(0));
  return { text, encoding, readOnly: readOnly || same !== bytes.length };
}

/** Fails for a character that the encoding doesn't have: in the file it would be a question mark. */
export async function encodeText(text: string, encoding: TextEncoding = 'utf-8'): Promise<Buffer> {
  const encoder = iconv.getEncoder(encoding);
  const decoder = iconv.getDecoder(encoding, { stripBOM: false });
  const pieces: Buffer[] = [];
  /** So many characters come back as they are when the bytes are read again. */
  let same = 0;
  const take = (piece: Buffer = Buffer.alloc(0), again = decoder.write(piece)) => {
    pieces.push(piece);
    if (!text.startsWith(again, same)) throw new MissingCharacter(encoding, firstOther(text, same, again));
    same += again.length;
  };
  for (let at = 0; at < text.length; ) {
    const end = endOfCharacter(text, at + PIECE);
    take(encoder.write(text.slice(at, end)));
    at = end;
    await setImmediate();
  }
  take(encoder.end());
  take(undefined, decoder.end() ?? '');
  return Buffer.concat(pieces);
}

/**
 * Moves the end of a piece behind a character that it would cut in half: most encoders know nothing of the
 * half that came before.
 */
function endOfCharacter(text: string, end: number): number {
  const isCut = /[\ud800-\udbff]/.test(text.charAt(end - 1)) && /[\udc00-\udfff]/.test(text.charAt(end));
  return isCut ? end + 1 : end;
}

/** Like `encodeText`, for a short text. */
export function encodeAtOnce(text: string, encoding: TextEncoding = 'utf-8'): Buffer {
  const bytes = iconv.encode(text, encoding);
  const again = iconv.decode(bytes, encoding, { stripBOM: false });
  if (again !== text) throw new MissingCharacter(encoding, firstOther(text, 0, again));
  return bytes;
}

function firstOther(text: string, start: number, again: string): string {
  let at = 0;
  while (text[start + at] === again[at]) at++;
  return String.fromCodePoint(text.codePointAt(start + at) ?? 0);
}

export class MissingCharacter extends Refusal {
  constructor(encoding: TextEncoding, character: string) {
    super(say('ENCODING_LACKS_CHARACTER', { encoding: encoding.toUpperCase(), character }));
  }
}

/** Reads the encoding that the page names; undefined where the page leaves it open. */
export function parseEncoding(value: unknown): TextEncoding | undefined {
  if (value === undefined || value === null) return undefined;
  const encoding = TEXT_ENCODINGS.find((name) => name === value);
  if (!encoding) throw new TypeError('No such encoding');
  return encoding;
}
