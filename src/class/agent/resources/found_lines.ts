/** Searches the content of files in this program: of files from FTP servers, and of those on this machine. */
import { setImmediate } from 'node:timers/promises';
import { countLines } from '../../../common/count_lines';
import { olderForms, textToSearch } from '../../../common/older_text';
import { languageInForce } from '../../../common/say';
import { LocalError } from '../../../local/local_error';
import { firstLineOf, HEADING_LENGTH } from '../policy/redaction';
import { isLog } from './searched_files';

/** Searching so much takes a millisecond or two. Then others get their turn. */
const PIECE_BYTES = 1024 * 1024;
const LINE_END = 10;
const NULS = Buffer.alloc(64 * 1024);

/** The part of a file that can be searched as text; undefined if there is none. */
export function searchableText(name: string, bytes: Buffer): Buffer | undefined {
  if (!bytes.includes(0)) return bytes;
  return isLog(name) ? withoutFirstNuls(bytes) : undefined;
}

function withoutFirstNuls(bytes: Buffer): Buffer {
  let start = 0;
  while (bytes.subarray(start, start + NULS.length).equals(NULS)) start += NULS.length;
  while (bytes[start] === 0) start += 1;
  return bytes.subarray(start);
}

/** The first line, which may say what the columns of all others hold. */
export const headingOf = (text: Buffer): string => firstLineOf(text.subarray(0, HEADING_LENGTH).toString());

/**
 * Gives each line that holds the words, in the encoding in which it holds them. `found` is their place in the
 * line; lines count from 1.
 */
export async function* linesHolding(query: string, bytes: Buffer, signal?: AbortSignal) {
  const forms = [Buffer.from(query), ...olderForms(query).map((form) => form.bytes)];
  let line = 1;
  for (let start = 0; start < bytes.length; ) {
    const piece = bytes.subarray(start, bytes.indexOf(LINE_END, start + PIECE_BYTES) + 1 || bytes.length);
    start += piece.length;
    let counted = 0;
    for (const { from, to } of placesIn(piece, forms)) {
      line += countLines(piece.subarray(counted, from));
      counted = from;
      const isThere = (text: string) => text.includes(query);
      const whole = textToSearch(piece.subarray(from, to), languageInForce(), isThere);
      const content = whole.replace(/\r?\n$/, '');
      const found = content.indexOf(query);
      if (found >= 0) yield { line, content, found };
    }
    line += countLines(piece.subarray(counted));
    await setImmediate();
    if (signal?.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
  }
}

/** The bounds of each line that holds one of the forms. */
function* placesIn(piece: Buffer, forms: readonly Buffer[]) {
  let places = forms.map((form) => piece.indexOf(form));
  for (let place = firstOf(places); place < piece.length; place = firstOf(places)) {
    const from = place === 0 ? 0 : piece.lastIndexOf(LINE_END, place - 1) + 1;
    const to = piece.indexOf(LINE_END, place) + 1 || piece.length;
    yield { from, to };
    places = forms.map((form, at) => {
      const known = places[at] ?? -1;
      return known >= 0 && known < to ? piece.indexOf(form, to) : known;
    });
  }
}

const firstOf = (places: readonly number[]) => Math.min(...places.filter((place) => place >= 0));
