/*
 * Tests `takeInstanceLock` with real files, sockets and locks in a temporary folder. One test
 * checks the rights in the data folder, the other how a second start hands over its arguments
 * while strangers are connected.
 */
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { takeInstanceLock } from './instance_lock';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-lock-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('other users can read nothing in the data folder, whatever rights stood there', async () => {
  mkdirSync(join(folder, 'db'));
  const files = ['config.json', 'db/app.db'].map((name) => join(folder, name));
  for (const file of files) {
    writeFileSync(file, '');
    chmodSync(file, 0o666);
  }
  // Everything starts too open, so the rights below can't come from the way the files were
  // created.
  chmodSync(folder, 0o777);
  expect(await takeInstanceLock(folder, [], () => true)).toBe(true);
  // The mask leaves only the permission bits, without the file type.
  const rights = (path: string) => (statSync(path).mode & 0o777).toString(8);
  expect([folder, join(folder, 'db')].map(rights)).toEqual(['700', '700']);
  expect([...files, join(folder, 'instance.lock')].map(rights)).toEqual(['600', '600', '600']);
});

test('the running program hears out only those who have its key', async () => {
  const heard: string[][] = [];
  // `push` returns the new length, so the callback both records the arguments and accepts them.
  await takeInstanceLock(folder, [], (argv) => heard.push(argv) > 0);
  const { port, key } = JSON.parse(readFileSync(join(folder, 'instance.json'), 'utf8'));
  // One guess has nine right letters and then a wrong one, the other is wrong from the start. Both
  // are shorter than the key.
  const [near, far] = [`${key.slice(0, 9)}?`, '?'].map((guess) => {
    const stranger = connect(port, '127.0.0.1', () => stranger.write(guess));
    return stranger.on('error', () => {});
  }) as [Socket, Socket];
  // The same process asks again, but through a new database connection, so it meets the lock like
  // another program.
  expect(await takeInstanceLock(folder, ['kv://login'], () => true)).toBe(false);
  expect(heard).toEqual([['kv://login']]);
  // Both connections are still open, so neither has learnt how many letters were right. Only after a whole
  // wrong key are they closed.
  expect([near.readableEnded, far.readableEnded]).toEqual([false, false]);
  for (const stranger of [near, far]) {
    // This completes a key's length for both. Only that many letters are compared, and the earlier
    // guesses are part of them.
    stranger.write('?'.repeat(key.length));
    await once(stranger, 'close');
  }
});
