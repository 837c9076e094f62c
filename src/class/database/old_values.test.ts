import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { AiProviderEntity } from '../../entity/ai_provider';
import { Command } from '../../entity/command';
import { openDatabase } from './open';

test('what an earlier version has saved in clear is read as before, and stands in no byte of the file', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kv-old-'));
  const file = join(folder, 'app.db');
  const old = new Sqlite(file);
  old.exec(`
    CREATE TABLE ai_providers (id text PRIMARY KEY, base_url text, extra_headers text);
    INSERT INTO ai_providers VALUES ('a', 'https://me:secret@example.com', '{"X-Key":"secret"}');
  `);
  old.close();
  const entities = [AiProviderEntity, Command];
  for (const start of ['first', 'second']) {
    const database = openDatabase(file, entities);
    const rows = database.select().from(AiProviderEntity).all();
    const saved = {
      baseUrl: 'https://me:secret@example.com',
      extraHeaders: '{"X-Key":"secret"}',
      extraBody: '',
    };
    expect(rows, start).toMatchObject([saved]);
    database.$client.close();
    expect(readFileSync(file).includes('secret'), start).toBe(false);
  }
  rmSync(folder, { recursive: true });
});
