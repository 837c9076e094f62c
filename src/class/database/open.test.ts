import {
  appendFileSync,
  copyFileSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test, vi } from 'vitest';
import { canHaveSmallBlocks, canMount, diskOfSmallBlocks, smallDisk } from '../../../test/peers/bad_disks';
import { until } from '../../../test/peers/until';
import { APP_ENTITIES } from '../../entity';
import { saveCopies } from './copy_in_memory';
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
    const rest = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
    while (!require('node:fs').existsSync(file + '.seen')) rest(10);
    rest(500);
    database.exec('COMMIT');`,
  );
  const other = new Sqlite(file, { timeout: 0 });
  await until(() => expect(() => other.exec('BEGIN IMMEDIATE; ROLLBACK')).toThrow('locked'));
  writeFileSync(`${file}.seen`, '');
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

test.runIf(canMount()).each(['rollback journal', 'write-ahead log'] as const)(
  'what is saved while the disk has no room for new tables is in the file as soon as there is some: %s',
  async (journal) => {
    const disk = smallDisk('1m');
    const file = join(disk.path, 'app.db');
    const filler = join(disk.path, 'filler');
    const log = vi.spyOn(console, 'error').mockReturnValue();
    const read = () => {
      const saved = new Sqlite(file, { readonly: true });
      const values = saved.prepare('SELECT value FROM notes').pluck().all();
      saved.close();
      return values;
    };
    try {
      const before = openDatabase(file, [], journal).$client;
      before.exec("CREATE TABLE notes (value); INSERT INTO notes VALUES ('old')");
      before.close();
      expect(() => writeFileSync(filler, Buffer.alloc(2 ** 21))).toThrow('ENOSPC');
      // There is now enough room to open a log, but hardly any for its content.
      truncateSync(filler, statSync(filler).size - 64 * 1024);
      const { $client } = openDatabase(file, APP_ENTITIES, journal);
      const save = $client.prepare('INSERT INTO notes VALUES (?)');
      save.run('x'.repeat(100_000));
      await saveCopies();
      expect(log).toHaveBeenCalledWith(expect.any(String), 'database or disk is full');
      expect(read()).toEqual(['old']);

      rmSync(filler);
      $client.exec("UPDATE notes SET value = 'on a full disk' WHERE value <> 'old'");
      await until(() => expect(read()).toEqual(['old', 'on a full disk']));
      save.run('later');
      const other = new Sqlite(file);
      other.exec('BEGIN IMMEDIATE');
      setTimeout(() => other.close(), 300);
      await saveCopies();
      expect(read()).toEqual(['old', 'on a full disk', 'later']);
      expect(readFileSync(file).includes('xxxx')).toBe(false);
      $client.close();
      const { $client: next } = openDatabase(file, APP_ENTITIES, journal);
      expect(next.memory).toBe(false);
      expect(next.pragma('integrity_check', { simple: true })).toBe('ok');
      next.close();
    } finally {
      log.mockRestore();
      disk.end();
    }
  },
);

test.runIf(canMount())('a disk without any room keeps nobody from what is saved, nor from beginning', () => {
  const disk = smallDisk('1m');
  const at = (name: string) => join(disk.path, name);
  try {
    const before = openDatabase(at('ended.db'), [], 'write-ahead log').$client;
    before.exec("CREATE TABLE notes (value); INSERT INTO notes VALUES ('old')");
    // The files of a running program are copied, as a killed program would leave them.
    for (const end of ['', '-wal', '-shm']) copyFileSync(at(`ended.db${end}`), at(`killed.db${end}`));
    before.close();
    expect(() => writeFileSync(at('filler'), Buffer.alloc(2 ** 21))).toThrow('ENOSPC');
    const names = ['ended.db', 'killed.db', 'new.db'];
    const clients = names.map((name) => openDatabase(at(name), APP_ENTITIES, 'write-ahead log').$client);
    for (const client of clients) client.exec("INSERT INTO accounts (id) VALUES ('1')");
    const notes = clients
      .slice(0, 2)
      .map((client) => client.prepare('SELECT value FROM notes').pluck().get());
    expect(notes).toEqual(['old', 'old']);
    for (const client of clients) client.close();
  } finally {
    disk.end();
  }
});

test.runIf(canHaveSmallBlocks())('a disk of small blocks that is nearly full ends nobody', () => {
  const disk = diskOfSmallBlocks();
  const [file, filler] = ['a.db', 'filler'].map((name) => join(disk.path, name)) as [string, string];
  try {
    const before = openDatabase(file, [], 'write-ahead log').$client;
    before.exec("CREATE TABLE notes (value); INSERT INTO notes VALUES ('old')");
    before.close();
    // The disk is filled in small pieces, since it would refuse a large one while there is still some room.
    const fill = () => {
      for (;;) appendFileSync(filler, Buffer.alloc(1024));
    };
    expect(fill).toThrow('ENOSPC');
    // There is now enough room for an index, but not for all that it maps.
    truncateSync(filler, statSync(filler).size - 32 * 1024);
    const { $client } = openDatabase(file, [], 'write-ahead log');
    $client.exec("INSERT INTO notes VALUES ('new')");
    expect($client.prepare('SELECT value FROM notes').pluck().all()).toEqual(['old', 'new']);
    $client.close();
  } finally {
    disk.end();
  }
});
