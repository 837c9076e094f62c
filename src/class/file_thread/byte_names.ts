import { bytesOfText, holdsBytes, textOfBytes } from '../../common/byte_names';

/** What the library reads and writes its texts with; Node's own types leave it out. */
interface TextMethods {
  utf8Slice(start?: number, end?: number): string;
  utf8Write(text: string, offset?: number, length?: number): number;
}

/** The SSH library knows names on a server as texts only; in this thread they keep all their bytes. */
export function keepBytesOfNames(): void {
  const methods = Buffer.prototype as unknown as TextMethods;
  const { utf8Slice, utf8Write } = methods;
  const { byteLength } = Buffer;

  methods.utf8Slice = function (this: Buffer, start, end) {
    const text = utf8Slice.call(this, start, end);
    return text.includes('\ufffd') ? textOfBytes(this.subarray(start, end)) : text;
  };
  methods.utf8Write = function (this: Buffer, text, offset = 0, length) {
    if (!holdsBytes(text)) return utf8Write.call(this, text, offset, length);
    return bytesOfText(text).copy(this, offset, 0, length);
  };
  Buffer.byteLength = (text, encoding) =>
    typeof text === 'string' && holdsBytes(text) ? bytesOfText(text).length : byteLength(text, encoding);
}
