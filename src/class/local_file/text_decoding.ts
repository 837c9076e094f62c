import { setImmediate } from 'node:timers/promises';
import type { LocalTextEncoding } from '../../types/local_file_editing';

export interface LocalPreviewText {
  /** Without a byte-order mark. */
  text: string;
  encoding: LocalTextEncoding;
}

/** What no text holds: all control characters but tab, line breaks and the form feed. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const BINARY = /[\0-\x08\x0b\x0e-\x1f\x7f]/;

/**
 * The text that these bytes are, or null when a single one of them says otherwise, so that whatever is
 * written back is what was read. The head of a longer file may end within a character: say `partial`.
 */
export function decodeLocalPreviewText(bytes: Uint8Array, partial = false): LocalPreviewText | null {
  const encoding = encodingOf(bytes);
  try {
    const text = new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: partial });
    return isPlainText(text) ? { text, encoding } : null;
  } catch {
    return null;
  }
}

/** Takes a few milliseconds, even where each character is of several bytes. */
const PIECE_BYTES = 256 * 1024;

/** The same for a whole file of some size: in pieces, so that other work gets its turns. */
export async function decodeLongText(bytes: Uint8Array): Promise<LocalPreviewText | null> {
  const encoding = encodingOf(bytes);
  const decoder = new TextDecoder(encoding, { fatal: true });
  let text = '';
  try {
    for (let position = 0; position < bytes.length; position += PIECE_BYTES) {
      const piece = decoder.decode(bytes.subarray(position, position + PIECE_BYTES), { stream: true });
      if (!isPlainText(piece)) return null;
      text += piece;
      await setImmediate();
    }
    return { text: text + decoder.decode(), encoding };
  } catch {
    return null;
  }
}

/** Whether the text comes back as it is when it has been written to a file. */
export const isPlainText = (text: string) => text.isWellFormed() && !BINARY.test(text);

/** Only a byte-order mark tells UTF-16. */
function encodingOf([first, second]: Uint8Array): LocalTextEncoding {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  if (first === 0xfe && second === 0xff) return 'utf-16be';
  return 'utf-8';
}
