/*
 * Runs the data patch for 2.0.0 against a real database and settings store in a temporary folder.
 * Each test opens its own tables after the setup has put the store into `common`, and the patch
 * finds both handles there. One test runs it twice on data it can repair, the other makes it fail
 * halfway; both then compare the tables and the flag.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { common } from '../../common/common';
import { openDatabase } from '../database/open';
import { IdGenerator } from '../id_generator';
import { JsonStore } from '../storage/json_store';
import { applyDataPatches } from './data_patch';

/**
 * Connection 2 and command c already have a group and must stay as they are. Command b is inserted
 * before a, so the expected order shows that the ids aren't sorted.
 */
const TABLES = `
  CREATE TABLE ftp_connections (id text, group_id text, updated_time text);
  CREATE TABLE ftp_groups (id text, parent_id text);
  CREATE TABLE ftp_sorts (id text, parent_id text);
  CREATE TABLE commands (id text, group_id text, updated_time text);
  CREATE TABLE command_sorts (id text PRIMARY KEY, type text, entity_id text, parent_id text, sort integer,
    created_time text, updated_time text);
  INSERT INTO ftp_connections VALUES ('1', '0', 'old'), ('2', '9', 'old');
  INSERT INTO ftp_groups VALUES ('1', '0');
  INSERT INTO ftp_sorts VALUES ('1', '0');
  INSERT INTO commands VALUES ('b', NULL, 'old'), ('a', NULL, 'old'), ('c', '5', 'old');
  INSERT INTO command_sorts VALUES ('1', 'group', '5', '', 7, '', ''), ('2', 'command', 'c', '5', 70, '', '');
`;

let folder = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-patch-'));
  common.store = new JsonStore({
    file: join(folder, 'config.json'),
    defaults: { patch: { '2-0-0': false } },
  });
  common.idGen = new IdGenerator(6);
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
});
afterEach(() => {
  common.dataSource?.$client.close();
  Object.assign(common, { store: null, idGen: null, dataSource: null });
  rmSync(folder, { recursive: true });
});

function openTables(sql: string) {
  common.dataSource = openDatabase(join(folder, 'app.db'), []);
  const client = common.dataSource.$client;
  client.exec(sql);
  return (query: string) => client.prepare(query).raw().all();
}

test('strays move to the root, once, behind what is there', () => {
  const read = openTables(TABLES);
  applyDataPatches();
  applyDataPatches();
  expect(read('SELECT * FROM ftp_connections')).toEqual([
    ['1', '', 'old'],
    ['2', '9', 'old'],
  ]);
  expect(read('SELECT parent_id FROM ftp_groups UNION ALL SELECT parent_id FROM ftp_sorts')).toEqual([
    [''],
    [''],
  ]);
  expect(read(`SELECT id, group_id, updated_time = 'old' FROM commands`)).toEqual([
    ['b', '', 0],
    ['a', '', 0],
    ['c', '5', 1],
  ]);
  // The highest sort at the root is 7, so b gets 7 + 0 + 1 = 8 and a gets 9. The 70 belongs to
  // group 5 and doesn't count.
  expect(read(`SELECT entity_id, type, sort FROM command_sorts WHERE parent_id = '' ORDER BY sort`)).toEqual([
    ['5', 'group', 7],
    ['b', 'command', 8],
    ['a', 'command', 9],
  ]);
  expect(common.store?.get('patch.2-0-0')).toBe(true);
});

test('a patch that fails leaves everything for the next start', () => {
  // The new `command_sorts` has no `parent_id`, so the query for the highest sort throws after the
  // FTP tables were updated. The transaction then takes those updates back, and the flag isn't
  // reached.
  const read = openTables(`${TABLES} DROP TABLE command_sorts; CREATE TABLE command_sorts (id text);`);
  expect(applyDataPatches).toThrow();
  expect(read('SELECT parent_id FROM ftp_groups')).toEqual([['0']]);
  expect(common.store?.get('patch.2-0-0')).toBe(false);
});
