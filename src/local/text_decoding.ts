import { setImmediate } from 'node:timers/promises';
import type { TextEncoding } from '../types/text_encoding';

export interface LocalPreviewText {
  /** Without a byte-order mark. */
  text: string;
  encoding: TextEncoding;
}

/** What no text holds: all control characters but tab, line breaks and the form feed. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const BINARY = /[\0-\x08\x0b\x0e-\x1f\x7f]/;

/**
 * Decodes the bytes, or gives null when even one of them says that they are no text. So whatever is written
 * back is what was read. The head of a longer file may end within a character: say `partial`.
 */
export function decodeLocalPreviewText(bytes: Uint8Array, partial = false): LocalPreviewText | null {
  const encoding = markedEncoding(bytes) ?? 'utf-8';
  try {
    const text = new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: partial });
    return isPlainText(text) ? { text, encoding } : null;
  } catch {
    return null;
  }
}

/** Whether the text comes back as it is when it has been written to a file. */
export const isPlainText = (text: string) => text.isWellFormed() && !BINARY.test(text);

/** Characters that are looked at in one go, which takes a few milliseconds. */
const PIECE = 1024 * 1024;

/** Like `isPlainText`, but in pieces, so that other work gets its turns during a long text. */
export async function isLongTextPlain(text: string): Promise<boolean> {
  for (let at = 0; at < text.length; at += PIECE) {
    if (BINARY.test(text.slice(at, at + PIECE))) return false;
    await setImmediate();
  }
  return text.isWellFormed();
}

/** Only a byte-order mark tells UTF-16. */
export function markedEncoding([first, second]: Uint8Array): TextEncoding | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}
