/** Files in which people carry saved records from one installation to another. */
import { readFile } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { requireHandle, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { localTime } from '../../common/local_time';
import { nothingChosen } from '../../common/nothing_chosen';
import { say } from '../../common/say';
import { eachInSlices } from '../../common/slices';
import { reasonOf, tellFailure } from '../../common/tell_failure';
import { writeWholeFile } from '../../common/whole_file';
import { isPlainRecord } from '../../rules/records';
import type { FileFilter } from '../../shell/types';
import type { ImportedRecord } from '../../types/imported_record';
import { inTransactions } from '../database/in_transactions';
import { readLock, unlock } from '../lock_screen/lock_screen';
import { sharedCipher } from '../secrets/cipher';

const jsonFiles = (): FileFilter => ({ name: say('JSON_FILE'), extensions: ['json'] });
/** Fields that aren't exported: times and places in lists belong to this installation. */
const OWN_FIELDS = new Set(['createdTime', 'updatedTime', 'created_time', 'updated_time', 'sort']);
/** After so many records the person hears how far the import is. */
const TOLD_EVERY = 50;

/**
 * Asks where to save, then writes the lists. They hold passwords in plain text, so only the file's owner may
 * read it. Where the program can be locked, an export takes the passphrase.
 */
export async function exportRecords(
  kind: string,
  passphrase: string,
  readLists: () => Record<string, object[]>,
): Promise<void> {
  if (readLock().isOn) await unlock(passphrase);
  const time = localTime().replace(' ', '_').replaceAll(':', '-');
  const file = await requireHandle('shell').saveFile({
    title: say('EXPORT_JSON'),
    defaultPath: `${kind}_export_${time}.json`,
    filters: [jsonFiles()],
  });
  if (file === null) throw nothingChosen();
  const text = await textOf(readLists());
  try {
    writeWholeFile(file, text);
  } catch (error) {
    throw new Refusal(say('EXPORT_FAILED', { reason: reasonOf(error) }));
  }
}

/**
 * Writes the lists as JSON with two spaces a level, record by record: thousands at once would hold up every
 * terminal's keys.
 */
async function textOf(lists: Record<string, object[]>): Promise<string> {
  const texts: string[] = [];
  for (const [name, records] of Object.entries(lists)) {
    const entries: string[] = [];
    await eachInSlices(records, (record) => {
      entries.push(`    ${JSON.stringify(withoutOwnFields(record), null, 2).replaceAll('\n', '\n    ')}`);
    });
    const list = entries.length > 0 ? `[\n${entries.join(',\n')}\n  ]` : '[]';
    texts.push(`  ${JSON.stringify(name)}: ${list}`);
  }
  return `{\n${texts.join(',\n')}\n}`;
}

const withoutOwnFields = (record: object) =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !OWN_FIELDS.has(name)));

/** Asks for a file and gives its text. */
export async function chooseImport(title: string, filter: FileFilter, startFolder?: string): Promise<string> {
  const [file] = await requireHandle('shell').chooseFiles({ title, filters: [filter], startFolder });
  if (file === undefined) throw nothingChosen();
  // The decoder also takes away the byte-order mark that some editors put in front.
  return new TextDecoder().decode(await readFile(systemPath(file)));
}

/** Asks for a file of records and gives its lists. */
export async function importRecords(): Promise<RecordLists> {
  const document = parseDocument(await chooseImport(say('IMPORT_JSON'), jsonFiles()));
  if (document === null) throw new Refusal(say('IMPORT_UNREADABLE'));
  return new RecordLists(document);
}

function parseDocument(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Refusal(say('IMPORT_UNREADABLE_BECAUSE', { reason: reasonOf(error) }));
  }
}

/** The lists of a file by their names in camel case, however the file spells them. */
class RecordLists {
  private readonly lists: Record<string, unknown>;

  constructor(document: unknown) {
    this.lists = withCamelKeys(document);
  }

  isEmpty(name: string): boolean {
    const list = this.lists[name];
    return Array.isArray(list) && list.length === 0;
  }

  get(name: string): FileRecord[] {
    const list = this.lists[name];
    if (!Array.isArray(list)) throw new Refusal(say('IMPORT_LIST_MISSING', { name }));
    return list.map((entry) => new FileRecord(withCamelKeys(entry)));
  }
}

/**
 * One entry of a list. A value that is missing, or neither a text nor a number, reads as the fallback. Some
 * texts are encrypted: a release that didn't know encrypted commands has exported them as they were stored.
 */
export class FileRecord {
  constructor(private readonly members: Record<string, unknown>) {}

  text(name: string, fallback = ''): string {
    const value = this.members[name];
    if (typeof value === 'string') return sharedCipher.decrypt(value) ?? value;
    return typeof value === 'number' ? String(value) : fallback;
  }

  number(name: string): number {
    return Number(this.text(name));
  }
}

function withCamelKeys(value: unknown): Record<string, unknown> {
  if (!isPlainRecord(value)) return {};
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [camelCase(name), member]));
}

/** The names that have been converted already, since thousands of entries share a few. */
const camelNames = new Map<string, string>();

function camelCase(name: string): string {
  const known = camelNames.get(name);
  if (known !== undefined) return known;
  const camel = name.replace(/_+([a-z0-9])/gi, (_, first: string) => first.toUpperCase());
  camelNames.set(name, camel);
  return camel;
}

/**
 * Adds records in their order, each whole or not at all. Gives for each why it was refused, or the empty
 * text. Other work of the program gets its turn in between.
 */
export async function addEach<T>(
  records: T[],
  add: (record: T) => void,
  tellDone = (_done: number) => {},
): Promise<string[]> {
  const refusals: string[] = [];
  const left = records.values();
  await inTransactions(requireHandle('dataSource'), () => {
    const next = left.next();
    if (next.done) return false;
    refusals.push(refusal(add, next.value));
    if (refusals.length % TOLD_EVERY === 0 || refusals.length === records.length) tellDone(refusals.length);
    return true;
  });
  return refusals;
}

/** Like `addEach`, but the page hears how far the import is, and what became of each record. */
export async function addReported<T extends { host: string; port: number }>(
  records: T[],
  add: (record: T) => void,
): Promise<ImportedRecord[]> {
  const { length: total } = records;
  const refusals = await addEach(records, add, (done) => sendToPage('import', { done, total }));
  return records.map(({ host, port }, index) => {
    const message = refusals[index] ?? '';
    return { host, port, status: message === '', message };
  });
}

function refusal<T>(add: (record: T) => void, record: T): string {
  try {
    add(record);
    return '';
  } catch (error) {
    return tellFailure(error);
  }
}
