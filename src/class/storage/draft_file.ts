import { open, readFile } from 'node:fs/promises';
import { isSha256 } from '../../common/digest';
import { isPlainRecord } from '../../rules/records';
import { TEXT_ENCODINGS, type TextEncoding } from '../../types/text_encoding';
import { READ } from '../local_file/open_file';
import { MAX_TEXT_BYTES } from '../local_file/texts/text_form';
import { parseJson } from '../parse_json';
import { THIS_MACHINE } from '../place';
import { placeNow } from '../proxy/stored_place';
import { decryptSecret, encryptSecret, isOutdated } from '../secrets/cipher';

/** Everything about a draft but its text. */
export interface DraftFacts {
  draftId: string;
  /** This machine, or a server as one login reaches it. */
  place: string;
  /** The path of the file that the text belongs to. */
  path: string;
  /** The encoding in which the file was read; missing for UTF-8, and where it wasn't known. */
  encoding?: TextEncoding | undefined;
  /** The version of the file that the text was based on. */
  baseVersion: string;
  /** Milliseconds since 1970. */
  updatedAt: number;
}

export interface TextDraft extends DraftFacts {
  text: string;
}

/** So much is read at each end of a draft. It holds the longest path, and more than what follows the text. */
const EDGE_BYTES = 256 * 1024;
/** These stand around the text. No value can hold them: a quotation mark within one has a backslash ahead. */
const AHEAD_OF_TEXT = ',"text":"';
const BEHIND_TEXT = '","baseVersion":';

/**
 * The order of the members counts: see `readDraftFacts`. The text is encrypted, since it may hold passwords,
 * as many a configuration does.
 */
export function encodeDraft({ text, baseVersion, updatedAt, ...file }: TextDraft): Buffer {
  const { draftId, place, path } = file;
  // UTF-8 isn't noted, but found out anew: somebody may have saved the file in another encoding meanwhile.
  const encoding = file.encoding === 'utf-8' ? undefined : file.encoding;
  // JSON keeps characters of which only one half is there.
  const encrypted = encryptSecret(JSON.stringify(text));
  const head = { schemaVersion: 2, draftId, place, path, encoding };
  const draft = { ...head, text: encrypted, baseVersion, updatedAt };
  return Buffer.from(JSON.stringify(draft));
}

/**
 * Gives null when the file holds no draft of this id. Reads only the two ends of it, since twenty texts can
 * be long.
 */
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
    return parseFacts(parseRecord(`${head},"text":"",${tail}`), draftId);
  } finally {
    await handle.close();
  }
}

export async function readDraft(file: string, draftId: string): Promise<TextDraft | null> {
  const record = parseRecord(await readFile(file, { encoding: 'utf8', flag: READ }));
  const facts = parseFacts(record, draftId);
  // An earlier version of the program didn't encrypt the texts.
  const text = record?.schemaVersion === 1 ? record.text : JSON.parse(decryptSecret(record?.text) ?? 'null');
  if (!facts || typeof text !== 'string' || text.length > MAX_TEXT_BYTES) return null;
  return { ...facts, text };
}

/** Tells whether the draft's text would be encrypted in another way now. */
export async function isDraftOutdated(file: string): Promise<boolean> {
  return isOutdated(parseRecord(await readFile(file, { encoding: 'utf8', flag: READ }))?.text);
}

function parseRecord(json: string): Record<string, unknown> | null {
  const value = parseJson(json);
  return isPlainRecord(value) ? value : null;
}

function parseFacts(record: Record<string, unknown> | null, id: string): DraftFacts | null {
  if (record?.draftId !== id || (record.schemaVersion !== 1 && record.schemaVersion !== 2)) return null;
  const { place = THIS_MACHINE, path, baseVersion, updatedAt } = record;
  if (typeof place !== 'string' || typeof path !== 'string') return null;
  if (!isSha256(baseVersion)) return null;
  if (typeof updatedAt !== 'number' || !Number.isFinite(updatedAt)) return null;
  const encoding = TEXT_ENCODINGS.find((name) => name === record.encoding);
  return { draftId: id, place: placeNow(place), path, encoding, baseVersion, updatedAt };
}
