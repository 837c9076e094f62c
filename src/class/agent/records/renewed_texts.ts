/** How the agent's records get the key in force, and those of earlier releases any. */
import { setTimeout as rest } from 'node:timers/promises';
import { AGENT_ENTITIES } from '../../../entity';
import { isOutdated, keyNumber, renewSecret } from '../../secrets/cipher';
import { encryptedColumns } from '../../secrets/columns';
import { agentDatabase, hasAgentDatabase, withAgentTransaction } from './database';
import { workWithTexts } from './long_texts';

/** For everybody else who writes or has long texts. */
const REST_MS = 5;
/** In characters. Whoever waits for the thread, or for the disk, waits for so many at most, or for one text. */
const LONGEST_STEP = 1024 * 1024;

export const textRenewal = { renewTexts, finishRenewal };

interface Place {
  /** Among the encrypted columns. */
  column: number;
  /** The last row that has been looked at. */
  row: number;
}

/** Little by little, and once for each key: the file remembers it. A program that ends meanwhile begins anew. */
export async function renewAgentRecords(): Promise<void> {
  if (!hasAgentDatabase()) return;
  const key = keyNumber();
  if (agentDatabase().$client.pragma('user_version', { simple: true }) === key) return;
  let place: Place | undefined = { column: 0, row: 0 };
  while (place) {
    place = await workWithTexts('renewTexts', place);
    await rest(REST_MS, undefined, { ref: false });
  }
  await workWithTexts('finishRenewal', key);
}

/** Gives where to go on. */
function renewTexts({ column: index, row: after }: Place): Place | undefined {
  const { table, column } = encryptedColumns(AGENT_ENTITIES)[index] ?? {};
  if (!table) return undefined;
  const { $client } = agentDatabase();
  const rows = $client.prepare<[number], { row: number; stored: string }>(
    `SELECT rowid AS row, "${column}" AS stored FROM "${table}" WHERE rowid > ? ORDER BY rowid`,
  );
  const old: { row: number; stored: string }[] = [];
  let next: Place = { column: index + 1, row: 0 };
  let length = 0;
  for (const { row, stored } of rows.iterate(after)) {
    if (isOutdated(stored)) old.push({ row, stored });
    length += stored?.length ?? 0;
    if (length < LONGEST_STEP) continue;
    next = { column: index, row };
    break;
  }
  // Before the transaction, since others wait for that.
  const renewed = old.map(({ row, stored }) => [renewSecret(stored), row, stored]);
  const save = $client.prepare(`UPDATE "${table}" SET "${column}" = ? WHERE rowid = ? AND "${column}" = ?`);
  if (renewed.length > 0)
    withAgentTransaction(() => {
      for (const values of renewed) save.run(...values);
    });
  return next;
}

/** What was there before still stands in unused places of the file, and in its log. */
function finishRenewal(key: number): void {
  // It has changed meanwhile, and whoever has changed it begins anew.
  if (keyNumber() !== key) return;
  const { $client } = agentDatabase();
  // An index of words, by earlier releases.
  $client.exec('DROP TABLE IF EXISTS agent_memories_fts');
  $client.exec('VACUUM');
  $client.pragma(`user_version = ${key}`);
  $client.pragma('wal_checkpoint(TRUNCATE)');
}
