import { bytesOfText, holdsBytes, textOfBytes } from './byte_names';

/** The methods by which libraries read and write texts. Node's types don't include them. */
interface TextMethods {
  utf8Slice(start?: number, end?: number): string;
  utf8Write(text: string, offset?: number, length?: number): number;
}

/**
 * Makes libraries keep all bytes of file names, although they handle them as texts. This changes `Buffer` in
 * the present thread, until the returned function is called.
 */
export function keepBytesOfNames(): () => void {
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

  return () => {
    Object.assign(methods, { utf8Slice, utf8Write });
    Buffer.byteLength = byteLength;
  };
}
