import { setTimeout as wait } from 'node:timers/promises';
import Sqlite, { type Database } from 'better-sqlite3';
import { messageOf } from '../../common/errors';

const SAVE_EVERY_MS = 2000;
/** The longest wait for a file that another program has locked, so that the program can still end. */
const LOCK_LIMIT_MS = 5000;
const LOCK_PAUSE_MS = 100;

const copies = new Map<Database, () => Promise<void>>();

/**
 * Works on a copy in memory if a full disk has no room for new tables and columns. The copy replaces the
 * file's content as soon as there is room, again after further changes, and at the end. Each time the whole
 * content is replaced, or nothing.
 */
export function openCopy(content: Buffer, file: string): Database {
  const client = new Sqlite(content.length === 0 ? ':memory:' : withoutLog(content));
  // Texts that are deleted here must not get into the file either.
  client.pragma('secure_delete = ON');
  const countChanges = client.prepare('SELECT total_changes()').pluck();
  let saved: unknown;
  let saving = Promise.resolve();
  const saveChanges = async () => {
    if (!client.open) return forget();
    const changes = countChanges.get();
    if (changes === saved) return;
    const deadline = performance.now() + LOCK_LIMIT_MS;
    // If the file is locked, the backup copies nothing and reports no error, so it is repeated.
    while ((await client.backup(file)).totalPages === 0) {
      if (performance.now() > deadline) throw new Error(`${file} is locked`);
      await wait(LOCK_PAUSE_MS);
    }
    saved = changes;
  };
  const save = () => {
    const next = saving.then(saveChanges);
    saving = next.catch(() => {});
    return next;
  };
  // While there is no room this fails, and the next run tries again.
  const timer = setInterval(() => save().catch(() => {}), SAVE_EVERY_MS).unref();
  const forget = () => {
    clearInterval(timer);
    copies.delete(client);
  };
  copies.set(client, save);
  return client;
}

/** Changes the header, which says that there is a write-ahead log. A database in memory can't have one. */
function withoutLog(content: Buffer): Buffer {
  content.subarray(18, 20).fill(1);
  return content;
}

/**
 * Saves the copy now, for a change that must not be lost. Throws if there is no room. For a database that
 * works on its file, nothing is needed.
 */
export async function saveCopy(client: Database): Promise<void> {
  await copies.get(client)?.();
}

/** Call this after the last change, before the databases are closed. */
export async function saveCopies(): Promise<void> {
  for (const save of copies.values()) {
    await save().catch((error) => console.error('changes found no room on the disk:', messageOf(error)));
  }
}
