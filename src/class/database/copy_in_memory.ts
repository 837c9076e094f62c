import { setTimeout as wait } from 'node:timers/promises';
import Sqlite, { type Database } from 'better-sqlite3';
import { messageOf } from '../../common/errors';

const SAVE_EVERY_MS = 2000;
/** For somebody else who has the file locked, and must not keep the program from ending. */
const LOCK_LIMIT_MS = 5000;
const LOCK_PAUSE_MS = 100;

const copies = new Map<Database, () => Promise<void>>();

/**
 * Where a full disk has no room for new tables and columns, a run works on a copy. That takes the place of what the file
 * holds as soon as there is room, then after further changes, and at the end: whole each time, or not at all.
 */
export function openCopy(content: Buffer, file: string): Database {
  const client = new Sqlite(content.length === 0 ? ':memory:' : withoutLog(content));
  // What was deleted here must not come into the file, either.
  client.pragma('secure_delete = ON');
  const countChanges = client.prepare('SELECT total_changes()').pluck();
  let saved: unknown;
  let saving = Promise.resolve();
  const saveChanges = async () => {
    if (!client.open) return forget();
    const changes = countChanges.get();
    if (changes === saved) return;
    const deadline = performance.now() + LOCK_LIMIT_MS;
    // A locked file gets nothing, and that fails no backup.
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
  // While there is no room it fails, and the next one tries again.
  const timer = setInterval(() => save().catch(() => {}), SAVE_EVERY_MS).unref();
  const forget = () => {
    clearInterval(timer);
    copies.delete(client);
  };
  copies.set(client, save);
  return client;
}

/** The header says here whether there is a write-ahead log, which none can have in memory. */
function withoutLog(content: Buffer): Buffer {
  content.subarray(18, 20).fill(1);
  return content;
}

/** For a change that must not be lost while others go on. Fails while there is no room; a file needs nothing more. */
export async function saveCopy(client: Database): Promise<void> {
  await copies.get(client)?.();
}

/** Belongs behind the last change, and ahead of closing. */
export async function saveCopies(): Promise<void> {
  for (const save of copies.values()) {
    await save().catch((error) => console.error('changes found no room on the disk:', messageOf(error)));
  }
}
