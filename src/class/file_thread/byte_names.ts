/**
 * Names on a server are bytes, and those of older ones are often no UTF-8. The SSH library knows texts only,
 * so in this thread each byte that belongs to no character becomes a lone surrogate, which nothing else holds,
 * and that byte again on its way back. Whoever shows such a name sees a replacement character.
 */

/** What the library reads and writes its texts with; Node's own types leave it out. */
interface TextMethods {
  utf8Slice(start?: number, end?: number): string;
  utf8Write(text: string, offset?: number, length?: number): number;
}

const CHARACTER_OR_BYTE =
  /[\xc2-\xdf][\x80-\xbf]|(?:\xe0[\xa0-\xbf]|[\xe1-\xec\xee\xef][\x80-\xbf]|\xed[\x80-\x9f])[\x80-\xbf]|(?:\xf0[\x90-\xbf]|[\xf1-\xf3][\x80-\xbf]|\xf4[\x80-\x8f])[\x80-\xbf]{2}|[\x80-\xff]/g;
const LONE_SURROGATE = /([\udc80-\udcff])/u;
const SURROGATES = 0xdc00;
const characters = new TextDecoder('utf-8', { ignoreBOM: true });

export function keepBytesOfNames(): void {
  const methods = Buffer.prototype as unknown as TextMethods;
  const { utf8Slice, utf8Write } = methods;
  const { byteLength } = Buffer;

  methods.utf8Slice = function (this: Buffer, start, end) {
    const text = utf8Slice.call(this, start, end);
    return text.includes('\ufffd') ? decode(this.subarray(start, end)) : text;
  };
  methods.utf8Write = function (this: Buffer, text, offset = 0, length) {
    if (!LONE_SURROGATE.test(text)) return utf8Write.call(this, text, offset, length);
    return encode(text).copy(this, offset, 0, length);
  };
  Buffer.byteLength = (text, encoding) =>
    typeof text === 'string' && LONE_SURROGATE.test(text) ? encode(text).length : byteLength(text, encoding);
}

function decode(bytes: Buffer): string {
  return bytes
    .toString('latin1')
    .replace(CHARACTER_OR_BYTE, (found) =>
      found.length === 1
        ? String.fromCharCode(SURROGATES + found.charCodeAt(0))
        : characters.decode(Buffer.from(found, 'latin1')),
    );
}

function encode(text: string): Buffer {
  const parts = text.split(LONE_SURROGATE);
  // Every second one is a separator.
  return Buffer.concat(parts.map((part, at) => Buffer.from(part, at % 2 ? 'latin1' : 'utf8')));
}
