import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { AiProviderEntity } from '../../entity/ai_provider';
import { Command } from '../../entity/command';
import { raiseVersion } from '../database/data_version';
import { openDatabase } from '../database/open';
import { renewColumns } from './columns';

let folder: string;
let file: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-old-'));
  file = join(folder, 'app.db');
  const old = new Sqlite(file);
  old.exec(`
    CREATE TABLE ai_providers (id text PRIMARY KEY, base_url text, extra_headers text);
    INSERT INTO ai_providers VALUES ('a', 'https://me:secret@example.com', '{"X-Key":"secret"}');
  `);
  old.close();
});
afterEach(() => rmSync(folder, { recursive: true }));

test('what an earlier version has saved in clear is read as before, and soon stands in no byte of the file', async () => {
  const entities = [AiProviderEntity, Command];
  for (const start of ['first', 'second', 'after an earlier release']) {
    const database = openDatabase(file, entities);
    const read = () => database.select().from(AiProviderEntity).all();
    const saved = {
      baseUrl: 'https://me:secret@example.com',
      extraHeaders: '{"X-Key":"secret"}',
      extraBody: '',
    };
    expect(read(), start).toMatchObject([saved]);
    await raiseVersion(database.$client, () => renewColumns(database.$client, entities));
    expect(read(), start).toMatchObject([saved]);
    // An earlier release would write the number of its encrypted columns there.
    if (start === 'second') database.$client.pragma('user_version = 18');
    database.$client.close();
    expect(readFileSync(file).includes('secret'), start).toBe(false);
  }
});

test('a file that a later version has changed is refused and stays as it is', () => {
  const later = new Sqlite(file);
  later.pragma('user_version = 1000');
  later.close();
  const before = readFileSync(file);
  expect(() => openDatabase(file, [AiProviderEntity])).toThrow('更新版本');
  expect(readFileSync(file)).toEqual(before);
});
