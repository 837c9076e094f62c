import { type BigIntStats, closeSync, fstatSync, readSync } from 'node:fs';
import { textToSearch } from '../../common/older_text';
import { LocalError } from '../../local/local_error';
import { inspectLocalPreviewFormat } from '../../local/preview_format';
import { SEARCHED_FILE_BYTES } from '../../local/search_limits';
import { decodeLocalPreviewText, isPlainText } from '../../local/text_decoding';
import type { Locale } from '../../rules/settings';
import type { Pin } from '../pinned_folder';
import type { FindText } from './find_lines';
import type { SearchReport } from './report';

/** Most bytes that one search reads, from all files together. */
const TOTAL_BYTES = 256 * 1024 * 1024;
/** The beginning of a file, which is enough to tell that a large one isn't text. */
const FIRST_BYTES = 64 * 1024;
/** The part of a file that is looked at to tell what kind it is. */
const HEAD_BYTES = 256 * 1024;

/** Reads the text files of one search. */
export class TextFiles {
  readonly #bytes = Buffer.allocUnsafe(SEARCHED_FILE_BYTES);
  #total = 0;

  constructor(
    private readonly report: SearchReport,
    private readonly language: Locale,
    private readonly find: FindText,
  ) {}

  /** Null when the file is passed by, which is noted in the report. */
  read(folder: Pin, name: string): { text: string; info: BigIntStats } | null {
    const file = folder.open(name);
    try {
      const info = fstatSync(file, { bigint: true });
      if (!info.isFile()) throw changed();
      const size = Number(info.size);
      if (size > SEARCHED_FILE_BYTES) {
        this.report.skip('tooLarge');
        return null;
      }
      if (this.#total + size > TOTAL_BYTES) {
        this.report.truncate('scan');
        return null;
      }
      this.#total += size;
      const text = this.#textOf(file, name, size);
      if (!isSameVersion(info, fstatSync(file, { bigint: true }))) throw changed();
      if (text !== null) return { text, info };
      this.report.skip('binary');
      return null;
    } finally {
      closeSync(file);
    }
  }

  #textOf(file: number, name: string, size: number): string | null {
    const first = this.#fill(file, 0, Math.min(size, FIRST_BYTES));
    if (inspectLocalPreviewFormat(first, name).kind !== 'text') return null;
    const isWhole = size <= FIRST_BYTES;
    const start = decodeLocalPreviewText(first, !isWhole);
    if (start && isWhole) return start.text;
    // Control characters are the same in all encodings but UTF-16.
    if (!start && !isPlainText(first.toString('latin1'))) return null;
    const whole = this.#fill(file, first.length, size);
    if (inspectLocalPreviewFormat(whole.subarray(0, HEAD_BYTES), name).kind !== 'text') return null;
    const text = decodeLocalPreviewText(whole)?.text;
    if (text !== undefined) return text;
    if (!isPlainText(whole.toString('latin1'))) return null;
    return textToSearch(whole, this.language, (reading) => this.find(reading, 0) >= 0);
  }

  /**
   * Reads the file's bytes from `start` to `end` and gives all up to there. Those before `start` have been
   * read already.
   */
  #fill(file: number, start: number, end: number): Buffer {
    for (let position = start; position < end; ) {
      const length = readSync(file, this.#bytes, position, end - position, position);
      if (length === 0) throw changed();
      position += length;
    }
    return this.#bytes.subarray(0, end);
  }
}

function isSameVersion(one: BigIntStats, other: BigIntStats): boolean {
  return one.size === other.size && one.mtimeNs === other.mtimeNs && one.ctimeNs === other.ctimeNs;
}

const changed = () => new LocalError('LOCAL_FILE_CHANGED');
