import { open, readFile } from 'node:fs/promises';
import { isPlainRecord } from '../../../rules/records';
import { READ } from '../open_file';
import { MAX_TEXT_BYTES } from './text_form';

/** Everything about a draft but its text. */
export interface DraftFacts {
  draftId: string;
  /** Of the file that the text belongs to. */
  path: string;
  /** The version of that file that it was based on. */
  baseVersion: string;
  /** Milliseconds since 1970. */
  updatedAt: number;
}

export interface LocalTextDraftRecord extends DraftFacts {
  text: string;
}

/** Holds the longest path, and more than what follows the text. */
const EDGE_BYTES = 256 * 1024;
/** No value holds them: a quotation mark within one has a backslash ahead. */
const AHEAD_OF_TEXT = ',"text":"';
const BEHIND_TEXT = '","baseVersion":';

/** The order counts: see `readDraftFacts`. */
export function encodeDraft({ draftId, path, text, baseVersion, updatedAt }: LocalTextDraftRecord): Buffer {
  return Buffer.from(JSON.stringify({ schemaVersion: 1, draftId, path, text, baseVersion, updatedAt }));
}

/** Null when the file holds no draft of this id. Reads only the two ends of it, since twenty texts can be long. */
export async function readDraftFacts(file: string, draftId: string): Promise<DraftFacts | null> {
  const handle = await open(file, READ);
  try {
    const { size } = await handle.stat();
    const bytes = Buffer.alloc(Math.min(size, EDGE_BYTES));
    await handle.read(bytes, 0, bytes.length, 0);
    const [head = ''] = bytes.toString().split(AHEAD_OF_TEXT, 1);
    await handle.read(bytes, 0, bytes.length, size - bytes.length);
    const end = bytes.toString();
    const tail = end.slice(end.lastIndexOf(BEHIND_TEXT) + 2);
    return parseDraft(`${head},"text":"",${tail}`, draftId);
  } finally {
    await handle.close();
  }
}

export async function readDraft(file: string, draftId: string): Promise<LocalTextDraftRecord | null> {
  return parseDraft(await readFile(file, { encoding: 'utf8', flag: READ }), draftId);
}

function parseDraft(json: string, id: string): LocalTextDraftRecord | null {
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch {
    return null;
  }
  if (!isPlainRecord(value) || value.schemaVersion !== 1 || value.draftId !== id) return null;
  const { path, text, baseVersion, updatedAt } = value;
  if (typeof path !== 'string' || typeof text !== 'string' || text.length > MAX_TEXT_BYTES) return null;
  if (typeof baseVersion !== 'string' || !/^[0-9a-f]{64}$/.test(baseVersion)) return null;
  if (typeof updatedAt !== 'number' || !Number.isFinite(updatedAt)) return null;
  return { draftId: id, path, text, baseVersion, updatedAt };
}
