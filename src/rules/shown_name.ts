import { OLDER_ENCODINGS } from './older_encodings';
import type { Locale } from './settings';

/** What stands for a byte that belongs to no character, so that names keep all of theirs. */
const BYTE = /([\udc80-\udcff])/u;
const BETWEEN_NAMES = /([/\n]+)/;

/**
 * A name or path as a person reads it: names from older systems are in the encoding of their time. Only for the eye;
 * the file is found by the other one.
 */
export function shownName(name: string, language: Locale): string {
  if (!BYTE.test(name)) return name;
  return name
    .split(BETWEEN_NAMES)
    .map((part) => (BYTE.test(part) ? readable(part, OLDER_ENCODINGS[language]) : part))
    .join('');
}

function readable(name: string, encoding: string): string {
  // Every second one is a byte.
  const parts = name
    .split(BYTE)
    .map((part, at) => (at % 2 ? Uint8Array.of(part.charCodeAt(0) & 0xff) : new TextEncoder().encode(part)));
  try {
    if (encoding !== 'windows-1252')
      return new TextDecoder(encoding, { fatal: true }).decode(
        Uint8Array.from(parts.flatMap((part) => [...part])),
      );
  } catch {
    // It is from somewhere else, and Western letters are the likeliest.
  }
  return parts.map((part, at) => new TextDecoder(at % 2 ? 'windows-1252' : 'utf-8').decode(part)).join('');
}
