/**
 * Names of files are bytes, and those from older systems are often no UTF-8. In a text each byte that belongs to
 * no character stands as a lone surrogate, which nothing else holds, and becomes that byte again on its way back.
 * Whoever shows such a name sees a replacement character.
 */

const CHARACTER_OR_BYTE =
  /[\xc2-\xdf][\x80-\xbf]|(?:\xe0[\xa0-\xbf]|[\xe1-\xec\xee\xef][\x80-\xbf]|\xed[\x80-\x9f])[\x80-\xbf]|(?:\xf0[\x90-\xbf]|[\xf1-\xf3][\x80-\xbf]|\xf4[\x80-\x8f])[\x80-\xbf]{2}|[\x80-\xff]/g;
const LONE_SURROGATE = /([\udc80-\udcff])/u;
const SURROGATES = 0xdc00;
const characters = new TextDecoder('utf-8', { ignoreBOM: true });

/** Whether all else in it are whole characters. */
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
  // Every second one is a separator.
  return Buffer.concat(parts.map((part, at) => Buffer.from(part, at % 2 ? 'latin1' : 'utf8')));
}

/** Other systems take only whole characters: there each such byte becomes a replacement character. */
export const keepsNameBytes = process.platform === 'linux';

/** The path as Node's file calls take it: they would write a replacement character for each such byte. */
export function systemPath(path: string): string | Buffer {
  return keepsNameBytes && holdsBytes(path) ? bytesOfText(path) : path;
}

/** A name or path as one of those calls gives it when it is asked for a buffer. */
export function textOfPath(bytes: Buffer): string {
  const text = bytes.toString();
  return text.includes('\ufffd') ? textOfBytes(bytes) : text;
}
