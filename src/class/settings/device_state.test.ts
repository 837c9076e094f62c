/*
 * Checks the device store and the modules that keep their state in it, the startup page and the
 * last directories, with a real file in a new folder for each test. Several tests write the file
 * first and open the store afterwards, or open it twice to see what reached the disk. A store
 * object keeps its directory index between calls, so a new store is needed to look up what was
 * really saved.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { JsonStore } from '../storage/json_store';
import { loadDeviceStore } from './device_state';
import { forgetDirectories, forgetDirectory, getLastDirectory, rememberDirectory } from './directory_state';
import { getInitialStartupPage, readStartupPage, writeStartupPage } from './startup_preferences';

let userData = '';
let file = '';
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-device-'));
  file = join(userData, 'device-state.json');
});
afterEach(() => rmSync(userData, { recursive: true }));

function open(): JsonStore {
  const store = loadDeviceStore(userData, 'local');
  if (!store) throw new Error('not opened');
  return store;
}

test('a damaged document keeps its every byte, and everybody can go on without it', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  writeFileSync(file, '{broken');
  const store = loadDeviceStore(userData, 'local');
  expect(store).toBeNull();
  expect(() => readStartupPage(store)).toThrow(expect.objectContaining({ code: 'STARTUP_STATE_INVALID' }));
  expect(() => writeStartupPage(store, 'local')).toThrow(
    expect.objectContaining({ code: 'STARTUP_STATE_INVALID' }),
  );
  expect(readFileSync(file, 'utf8')).toBe('{broken');
  // Only the load reports the damage, and its message must not contain the path of the folder.
  expect(error).toHaveBeenCalledExactlyOnceWith(expect.not.stringContaining(userData));
});

test('what another owner or a later version keeps stays as it is', () => {
  const localTerminal = { schemaVersion: 99, later: [null] };
  writeFileSync(file, JSON.stringify({ localTerminal }));
  const store = open();
  expect(readStartupPage(store)).toBe('local');
  expect(writeStartupPage(store, 'remote')).toBe('remote');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    localTerminal,
    directories: [],
    recentConnections: [],
    startupPage: 'remote',
  });
});

test('only a device without any trace of the program starts on the local terminal', () => {
  expect(getInitialStartupPage(userData)).toBe('local');
  // The file of one round is gone before the next, and an empty file is enough of a trace.
  for (const name of ['db/agent.db', 'config.json']) {
    const trace = join(userData, name);
    mkdirSync(dirname(trace), { recursive: true });
    writeFileSync(trace, '');
    expect(getInitialStartupPage(userData)).toBe('remote');
    rmSync(trace);
  }
  // This path is a file instead of a folder, so it can't be told whether the program was used before.
  expect(getInitialStartupPage(process.execPath)).toBe('remote');
});

test.each(['LOCAL', 1, null])(
  'a startup page that says %j is refused and never written over',
  (startupPage) => {
    writeFileSync(file, JSON.stringify({ startupPage }));
    const store = open();
    expect(() => readStartupPage(store)).toThrow(expect.objectContaining({ code: 'STARTUP_STATE_INVALID' }));
    // The stored value is bad both times, yet `desktop` gets its own code: an unknown page is
    // refused as such even if the stored one is bad too.
    for (const [page, code] of [
      ['remote', 'STARTUP_STATE_INVALID'],
      ['desktop', 'STARTUP_PAGE_INVALID'],
    ]) {
      expect(() => writeStartupPage(store, page)).toThrow(expect.objectContaining({ code }));
    }
    expect(store.get('startupPage')).toBe(startupPage);
  },
);

test('each target has its last directory, written only when it changes', () => {
  const store = open();
  const set = vi.spyOn(store, 'set');
  expect(rememberDirectory(store, 'sftp', '1', '/var')).toBe(true);
  expect(rememberDirectory(store, 'sftp', '1', '/var')).toBe(false);
  expect(rememberDirectory(store, 'sftp', '1', '/www')).toBe(true);
  expect(rememberDirectory(store, 'sftp', '', '/www')).toBe(false);
  expect(rememberDirectory(store, 'sftp', '2', '/www', Number.NaN)).toBe(false);
  expect(rememberDirectory(store, 'local', '1', '/home')).toBe(true);
  // Six calls make three writes: /var and /www for host 1, and /home in the scope `local`. The
  // repeated path, the empty id and the time that isn't finite return before the write.
  expect(set).toHaveBeenCalledTimes(3);

  const next = open();
  expect(getLastDirectory(next, 'sftp', '1')).toBe('/www');
  expect(forgetDirectories(next, 'sftp', ['1', '2'])).toBe(true);
  expect(forgetDirectory(next, 'sftp', '1')).toBe(false);
  expect(getLastDirectory(next, 'sftp', '1')).toBeNull();
  expect(getLastDirectory(next, 'local', '1')).toBe('/home');
});

test('the newest 500 directories are kept, and what is no record is passed over', () => {
  const record = (time: number) => ({
    scope: 'sftp',
    targetId: `${time}`,
    path: `/${time}`,
    visitedAt: time,
  });
  const records = Array.from({ length: 500 }, (_, at) => record(at + 1));
  const older = { ...record(500), path: '/older', visitedAt: 3 };
  // The first entry is dropped for its numeric id. Target 500 then occurs twice, and the record
  // visited at 500 wins over the one visited at 3 that stands before it, so exactly 500 targets
  // remain.
  writeFileSync(file, JSON.stringify({ directories: [{ ...record(7), targetId: 7 }, older, ...records] }));
  const store = open();
  expect(getLastDirectory(store, 'sftp', '500')).toBe('/500');

  rememberDirectory(store, 'sftp', '501', '/501', 501);
  expect(getLastDirectory(store, 'sftp', '1')).toBeNull();
  const kept = store.get<{ visitedAt: number }[]>('directories');
  expect(kept.length).toBe(500);
  // Target 501 makes 501 records, which are sorted from new to old and cut at 500, so the one
  // visited at 1 goes.
  expect([kept.at(0)?.visitedAt, kept.at(-1)?.visitedAt]).toEqual([501, 2]);

  vi.spyOn(store, 'set').mockImplementation(() => {
    throw new Error('disk full');
  });
  // The new path is put into a copy of the index, which is lost with the failed write.
  expect(() => rememberDirectory(store, 'sftp', '501', '/new')).toThrow('disk full');
  expect(getLastDirectory(store, 'sftp', '501')).toBe('/501');
});
