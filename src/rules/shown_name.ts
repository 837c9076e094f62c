import { OLDER_ENCODINGS } from './older_encodings';
import type { Locale } from './settings';

/**
 * Characters that stand for single bytes of a name that aren't valid UTF-8, so that no byte of the name is
 * lost.
 */
const BYTE = /([\udc80-\udcff])/u;
const BETWEEN_NAMES = /([/\n]+)/;

/**
 * A name or path for display. Names from older systems, which are in another encoding than UTF-8, become
 * readable. Use the original name to find the file.
 */
export function shownName(name: string, language: Locale): string {
  if (!BYTE.test(name)) return name;
  return name
    .split(BETWEEN_NAMES)
    .map((part) => (BYTE.test(part) ? readable(part, OLDER_ENCODINGS[language]) : part))
    .join('');
}

function readable(name: string, encoding: string): string {
  // Because of the group in `BYTE`, every second part is one of these bytes.
  const parts = name
    .split(BYTE)
    .map((part, at) => (at % 2 ? Uint8Array.of(part.charCodeAt(0) & 0xff) : new TextEncoder().encode(part)));
  try {
    if (encoding !== 'windows-1252')
      return new TextDecoder(encoding, { fatal: true }).decode(
        Uint8Array.from(parts.flatMap((part) => [...part])),
      );
  } catch {
    // The name isn't in the usual encoding of this language, so it most likely has Western letters.
  }
  return parts.map((part, at) => new TextDecoder(at % 2 ? 'windows-1252' : 'utf-8').decode(part)).join('');
}
