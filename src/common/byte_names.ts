/**
 * File names as texts without losing bytes. A file name consists of bytes, and names from older systems are
 * often not valid UTF-8. In the text, each byte that belongs to no character is written as a lone surrogate,
 * which occurs nowhere else, and is turned back into that byte. On the screen, it looks like a replacement
 * character.
 */

const CHARACTER_OR_BYTE =
  /[\xc2-\xdf][\x80-\xbf]|(?:\xe0[\xa0-\xbf]|[\xe1-\xec\xee\xef][\x80-\xbf]|\xed[\x80-\x9f])[\x80-\xbf]|(?:\xf0[\x90-\xbf]|[\xf1-\xf3][\x80-\xbf]|\xf4[\x80-\x8f])[\x80-\xbf]{2}|[\x80-\xff]/g;
const LONE_SURROGATE = /([\udc80-\udcff])/u;
const SURROGATES = 0xdc00;
const characters = new TextDecoder('utf-8', { ignoreBOM: true });

/** Whether the text consists of whole characters, apart from such bytes. */
export const isWholeName = (text: string): boolean =>
  text.split(LONE_SURROGATE).every((part, at) => at % 2 === 1 || part.isWellFormed());

export const holdsBytes = (text: string): boolean => LONE_SURROGATE.test(text);

export function textOfBytes(bytes: Buffer): string {
  return bytes
    .toString('latin1')
    .replace(CHARACTER_OR_BYTE, (found) =>
      found.length === 1
        ? String.fromCharCode(SURROGATES + found.charCodeAt(0))
        : characters.decode(Buffer.from(found, 'latin1')),
    );
}

export function bytesOfText(text: string): Buffer {
  const parts = text.split(LONE_SURROGATE);
  // Because of the group in `LONE_SURROGATE`, every second part is one of these bytes.
  return Buffer.concat(parts.map((part, at) => Buffer.from(part, at % 2 ? 'latin1' : 'utf8')));
}

/**
 * Whether names keep such bytes on this system. Others accept only whole characters, and each byte becomes a
 * replacement character.
 */
export const keepsNameBytes = process.platform === 'linux';

/**
 * The path in the form that Node's file calls need. In a text, they would write a replacement character for
 * each such byte.
 */
export function systemPath(path: string): string | Buffer {
  return keepsNameBytes && holdsBytes(path) ? bytesOfText(path) : path;
}

/** The text for a name or path that one of Node's file calls has returned as a buffer. */
export function textOfPath(bytes: Buffer): string {
  const text = bytes.toString();
  return text.includes('\ufffd') ? textOfBytes(bytes) : text;
}
