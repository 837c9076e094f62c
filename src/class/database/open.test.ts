import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { until } from '../../../test/peers/until';
import { inThread } from './in_thread';
import { openDatabase } from './open';

test('what is read and then saved waits for a thread that writes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-database-'));
  const file = join(folder, 'app.db');
  const database = openDatabase(file, []);
  const { $client } = database;
  $client.exec('CREATE TABLE counts (value)');
  const thread = inThread(
    file,
    `database.exec('BEGIN IMMEDIATE; INSERT INTO counts VALUES (1)');
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 500);
    database.exec('COMMIT');`,
  );
  const other = new Sqlite(file, { timeout: 0 });
  await until(() => expect(() => other.exec('BEGIN IMMEDIATE; ROLLBACK')).toThrow('locked'));
  database.transaction(() => {
    const count = Number($client.prepare('SELECT count(*) FROM counts').pluck().get());
    $client.prepare('INSERT INTO counts VALUES (?)').run(count + 1);
  });
  await thread;
  expect($client.prepare('SELECT value FROM counts').pluck().all()).toEqual([1, 2]);
  other.close();
  $client.close();
  rmSync(folder, { recursive: true });
});
