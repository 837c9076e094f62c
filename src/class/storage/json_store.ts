import { readFileSync } from 'node:fs';
import { isDiskFull } from '../../common/errors';
import { say } from '../../common/say';
import { writeWholeFile } from '../../common/whole_file';
import { isPlainRecord } from '../../rules/records';

export type JsonRecord = Record<string, unknown>;

export interface JsonStoreOptions {
  file: string;
  /** Top-level members for a document that lacks them; a member that is there keeps its value whole. */
  defaults: JsonRecord;
  /**
   * Brings an earlier document up to date. The changes are saved together with the defaults, or not at all.
   */
  upgrade?: (store: JsonStore) => void;
}

/** Names that would reach an object's prototype instead of its members. */
const FORBIDDEN = new Set(['__proto__', 'constructor', 'prototype']);

/**
 * A settings document: one JSON object, reached by dotted paths. Every write is on the disk, whole,
 * before it returns; a crash leaves the old document or the new one, never a part.
 */
export class JsonStore {
  private document: JsonRecord;
  /** The document as the file holds it; null while there is no file. */
  private saved: JsonRecord | null;
  private holding = false;
  private readonly file: string;

  constructor(options: JsonStoreOptions) {
    this.file = options.file;
    this.saved = readDocument(options.file);
    this.document = this.saved ?? {};
    this.holding = true;
    const missing = Object.entries(options.defaults).filter(([key]) => !this.has(key));
    for (const [key, value] of missing) this.set(key, value);
    options.upgrade?.(this);
    this.holding = false;
    try {
      if (this.document !== this.saved) this.save(this.document);
    } catch (error) {
      // The defaults are in memory, and go to the disk with the next change that finds room.
      if (!isDiskFull(error)) throw error;
    }
  }

  has(path: string): boolean {
    return this.find(path) !== undefined;
  }

  /** Gives a copy of the value, or the fall-back where there is none. */
  get<T = unknown>(path: string, fallback?: T): T {
    const value = this.find(path);
    return (value === undefined ? fallback : structuredClone(value)) as T;
  }

  set(path: string, value: unknown): void {
    // The value goes through its text, so that it is from now on what the next start will read.
    const text = JSON.stringify(value);
    if (text === undefined) throw new TypeError(`No value given for "${path}"`);
    this.change(path, (parent, key) => {
      parent[key] = JSON.parse(text);
    });
  }

  /**
   * Sets a value that changes often and may be lost in a crash. It counts at once, and goes to the disk with
   * the next change or by `flush`, so that nobody waits for the disk.
   */
  note(path: string, value: unknown): void {
    const wasHolding = this.holding;
    this.holding = true;
    try {
      this.set(path, value);
    } finally {
      this.holding = wasHolding;
    }
  }

  flush(): void {
    if (this.document !== this.saved) this.save(this.document);
  }

  delete(path: string): void {
    if (!this.has(path)) return;
    this.change(path, (parent, key) => {
      delete parent[key];
    });
  }

  /**
   * Makes several changes in one write: the file gets all of them or none. A batch within another one is a
   * part of that.
   */
  batch(change: () => void): void {
    if (this.holding) return void change();
    const before = this.document;
    this.holding = true;
    try {
      change();
      if (this.document !== this.saved) this.save(this.document);
    } catch (error) {
      this.document = before;
      throw error;
    } finally {
      this.holding = false;
    }
  }

  private find(path: string): unknown {
    let value: unknown = this.document;
    for (const key of path.split('.')) {
      if (!isPlainRecord(value) || !Object.hasOwn(value, key)) return undefined;
      value = value[key];
    }
    return value;
  }

  /** Works on copies along the path, so that a failed write leaves the document as it was. */
  private change(path: string, apply: (parent: JsonRecord, key: string) => void): void {
    const keys = writablePath(path);
    const last = keys.pop() as string;
    const next = { ...this.document };
    let parent = next;
    for (const key of keys) {
      const child = parent[key];
      // A list is kept and replaced whole, since nothing in it has a path.
      if (Array.isArray(child)) throw new TypeError(`"${path}" leads into a list`);
      const copy = isPlainRecord(child) ? { ...child } : {};
      parent[key] = copy;
      parent = copy;
    }
    apply(parent, last);
    if (!this.holding) this.save(next);
    this.document = next;
  }

  private save(document: JsonRecord): void {
    writeWholeFile(this.file, JSON.stringify(document, null, 2));
    this.saved = document;
  }
}

function writablePath(path: string): string[] {
  const keys = path.split('.');
  if (keys.some((key) => key === '' || FORBIDDEN.has(key))) {
    throw new TypeError(`"${path}" is no settings path`);
  }
  return keys;
}

/**
 * Gives null when there is no file. Fails for bytes that are no text, too: a later write would change them
 * for good.
 */
function readDocument(file: string): JsonRecord | null {
  let bytes: Buffer;
  try {
    bytes = readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
  try {
    const value: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    if (isPlainRecord(value)) return value;
  } catch {
    // The error below says the one thing that helps: which file to look at.
  }
  throw new Error(say('FILE_DAMAGED', { file }));
}
