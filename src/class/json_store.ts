import { closeSync, fsyncSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';

export type JsonRecord = Record<string, unknown>;

export interface JsonStoreOptions {
  file: string;
  /** Fill in missing top-level members only; a member that is there keeps its value whole. */
  defaults: JsonRecord;
  /** Turns the file's text into the document, or fails. */
  read?: (text: string) => JsonRecord;
}

/** Names that would reach an object's prototype instead of its members. */
const FORBIDDEN = new Set(['__proto__', 'constructor', 'prototype']);

/**
 * A settings document: one JSON object, reached by dotted paths. Every write is on the disk, whole,
 * before it returns; a crash leaves the old document or the new one, never a part.
 */
export class JsonStore {
  private document: JsonRecord;
  private readonly file: string;

  constructor(options: JsonStoreOptions) {
    this.file = options.file;
    const text = readIfPresent(options.file);
    const stored = text === null ? {} : (options.read ?? parseRecord)(text);
    const missing = Object.keys(options.defaults).filter((key) => !Object.hasOwn(stored, key));
    this.document = stored;
    for (const key of missing) this.document[key] = structuredClone(options.defaults[key]);
    if (text === null || missing.length > 0) this.save(this.document);
  }

  has(path: string): boolean {
    return this.find(path) !== undefined;
  }

  /** A copy of the value; the fall-back where there is none. */
  get<T = unknown>(path: string, fallback?: T): T {
    const value = this.find(path);
    return (value === undefined ? fallback : structuredClone(value)) as T;
  }

  set(path: string, value: unknown): void {
    if (value === undefined) throw new TypeError(`No value given for "${path}"`);
    this.change(path, (parent, key) => {
      parent[key] = structuredClone(value);
    });
  }

  delete(path: string): void {
    if (!this.has(path)) return;
    this.change(path, (parent, key) => {
      delete parent[key];
    });
  }

  private find(path: string): unknown {
    let value: unknown = this.document;
    for (const key of split(path)) {
      if (!isRecord(value) || !Object.hasOwn(value, key)) return undefined;
      value = value[key];
    }
    return value;
  }

  /** Works on copies along the path, so that a failed write leaves the document as it was. */
  private change(path: string, apply: (parent: JsonRecord, key: string) => void): void {
    const keys = split(path);
    const last = keys.pop() as string;
    const next = { ...this.document };
    let parent = next;
    for (const key of keys) {
      const child = parent[key];
      const copy = isRecord(child) ? { ...child } : {};
      parent[key] = copy;
      parent = copy;
    }
    apply(parent, last);
    this.save(next);
    this.document = next;
  }

  private save(document: JsonRecord): void {
    const draft = `${this.file}.${process.pid}.tmp`;
    try {
      const handle = openSync(draft, 'w', 0o600);
      try {
        writeFileSync(handle, JSON.stringify(document, null, 2));
        fsyncSync(handle);
      } finally {
        closeSync(handle);
      }
      renameSync(draft, this.file);
    } catch (error) {
      rmSync(draft, { force: true });
      throw error;
    }
  }
}

export function parseRecord(text: string): JsonRecord {
  const value: unknown = JSON.parse(text);
  if (!isRecord(value)) throw new Error('The document is not an object.');
  return value;
}

function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function split(path: string): string[] {
  const keys = path.split('.');
  const bad = keys.find((key) => key === '' || FORBIDDEN.has(key));
  if (bad !== undefined) throw new TypeError(`"${path}" is no settings path`);
  return keys;
}

function readIfPresent(file: string): string | null {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}
