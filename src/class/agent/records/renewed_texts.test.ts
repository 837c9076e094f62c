/*
 * Checks that the agent's records stay readable while their texts move from one key to another or
 * are encrypted for the first time, and that the old form leaves the disk. `fill` writes one text
 * through several stores, and `read` gets it back the same way, so two equal readings mean that
 * nothing was lost. Raw queries and the bytes of the files show how the texts are really stored.
 * The last test holds a rewrite of the file against another writer.
 */
import { existsSync, readFileSync } from 'node:fs';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { until } from '../../../../test/peers/until';
import { AGENT_ENTITIES } from '../../../entity';
import { keyCipher, sharedCipher } from '../../secrets/cipher';
import { encryptedColumns } from '../../secrets/columns';
import { useKeys } from '../../secrets/keys';
import { agentStore } from './agent_store';
import { DatabaseAgentArtifactStore } from './artifacts';
import { agentDatabase, rewriteRecords } from './database';
import { DatabaseAgentMemoryStore } from './memory/store';
import { renewAgentRecords } from './renewed_texts';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => {
  // The second test ends with a former key in use, which must not reach the test after it.
  useKeys({ former: [] });
  handles.close();
});

const artifacts = new DatabaseAgentArtifactStore();
/**
 * `holdsInClear` looks for the last word of this and `read` searches the memories for the first,
 * so a change here must be made there, too.
 */
const SECRET = 'mysql -p hunter2';

async function fill(): Promise<string> {
  const { id } = agentStore().createRun({ conversationId: 'c', task: SECRET });
  agentStore().append(id, 'state_changed', 'model_call', { command: SECRET });
  await agentStore().saveCheckpoint(id, { iterations: 1, note: SECRET } as never);
  // Each line has 17 characters, so this text has 1.7 million, far beyond the 262,144 after which
  // a step of the renewal ends.
  await artifacts.storeText(id, 'call', `${SECRET}\n`.repeat(100_000));
  await new DatabaseAgentMemoryStore().add({ kind: 'semantic', content: SECRET });
  return id;
}

async function read(id: string): Promise<string[]> {
  const [artifact] = await artifacts.list(id);
  const { content } = await artifacts.read(id, artifact?.id ?? '', 0, SECRET.length);
  const [memory] = await new DatabaseAgentMemoryStore().search({ query: 'mysql' });
  const { task } = agentStore().requireRun(id);
  // The event of the run's creation has number 1, so the one from `fill` is the first after it.
  const [event] = agentStore().listEvents(id, 1);
  return [task, content, memory?.content ?? '', event?.payload ?? '', await agentStore().readCheckpoint(id)];
}

/** Leaves the texts unencrypted, as an earlier release did, and with its index of the memories. */
function writeInClear(): void {
  const { $client } = agentDatabase();
  // Texts that can't be decrypted, such as empty ones, are kept as they are.
  $client.function('in_clear', (stored) => sharedCipher.decrypt(stored) ?? stored);
  for (const { table, column } of encryptedColumns(AGENT_ENTITIES))
    $client.exec(`UPDATE ${table} SET ${column} = in_clear(${column})`);
  $client.exec(`CREATE VIRTUAL TABLE agent_memories_fts USING fts5(search_text)`);
  $client.prepare('INSERT INTO agent_memories_fts VALUES (?)').run(SECRET);
  // Moves the log into the main file and empties it, so that the clear texts stand in the database
  // itself and not just beside it.
  $client.pragma('wal_checkpoint(TRUNCATE)');
}

/**
 * Changes may still stand in the write-ahead log alone, so both files are searched. The log may be
 * missing.
 */
const holdsInClear = () =>
  ['', '-wal'].some((end) => {
    const file = `${agentDatabase().$client.name}${end}`;
    return existsSync(file) && readFileSync(file).includes('hunter2');
  });

test('old records read as before, and soon stand in clear in no byte of the disk', async () => {
  const id = await fill();
  const texts = await read(id);
  // Two readings full of empty texts would be equal as well, so this first makes sure that the
  // secret is in each of them.
  expect(texts.every((text) => text.includes(SECRET))).toBe(true);
  expect(holdsInClear()).toBe(false);
  writeInClear();
  // Shows that the search does find clear text. Without this, its later false would prove little.
  expect(holdsInClear()).toBe(true);
  expect(await read(id)).toEqual(texts);
  await renewAgentRecords();
  expect(holdsInClear()).toBe(false);
  expect(await read(id)).toEqual(texts);
});

test('the key of a lock reaches the records, and its end does, too', async () => {
  const id = await fill();
  const texts = await read(id);
  const current = Buffer.alloc(32, 'k');
  // Tries a cipher on each stored text that isn't empty, past the stores, which would also accept
  // texts under a former key.
  const readBy = (decrypt: (stored: string) => string | null) =>
    encryptedColumns(AGENT_ENTITIES).flatMap(({ table, column }) => {
      const stored = agentDatabase().$client.prepare(`SELECT ${column} FROM ${table} WHERE ${column} <> ''`);
      return (stored.pluck().all() as string[]).map((text) => decrypt(text) !== null);
    });
  // The first round sets a lock's key, and the second ends the lock but keeps its key as a former
  // one. The reading before each renewal needs the old key still, and the one after it the new.
  for (const keys of [{ current, former: [] }, { former: [current] }]) {
    useKeys(keys);
    expect(await read(id)).toEqual(texts);
    await renewAgentRecords();
    expect(await read(id)).toEqual(texts);
    const isLocked = 'current' in keys;
    // A set with one member means that the texts agree. A single one left under the old key would
    // add a second member.
    expect(new Set(readBy((text) => keyCipher.decrypt(current, text)))).toEqual(new Set([isLocked]));
    expect(new Set(readBy(sharedCipher.decrypt))).toEqual(new Set([!isLocked]));
  }
});

test('whoever writes comes before the large file that is written anew, which is done later', async () => {
  const { $client } = agentDatabase();
  // Some 200 MB make the rewrite last long enough to be caught in the middle. Random bytes are
  // used as content.
  $client.exec('CREATE TABLE room AS SELECT randomblob(200000000) AS place');
  // With no timeout, the second connection fails at once when the file is locked, instead of
  // waiting for its turn.
  const other = new Sqlite($client.name, { timeout: 0 });
  const isLocked = () => {
    try {
      other.exec('BEGIN IMMEDIATE; ROLLBACK');
      return false;
    } catch {
      return true;
    }
  };
  const version = () => $client.pragma('user_version', { simple: true });
  // This isn't awaited yet, since the run below has to be written while the rewrite holds the
  // lock.
  const rewriting = rewriteRecords(7);
  await until(() => expect(isLocked()).toBe(true));
  const { id } = agentStore().createRun({ conversationId: 'c', task: SECRET });
  // The rewrite gives way and leaves the number at 0, so the file still counts as not renewed. The
  // number is read after the wait, as the members of the list are evaluated in order.
  expect([await rewriting, version()]).toEqual([false, 0]);
  $client.exec('DROP TABLE room');
  expect([await rewriteRecords(7), version()]).toEqual([true, 7]);
  // The run that was written during the first attempt has outlasted both.
  expect(agentStore().requireRun(id).task).toBe(SECRET);
  other.close();
});
