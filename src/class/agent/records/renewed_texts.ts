/**
 * Encrypts the agent's records anew after the key has changed, and those of earlier releases for the first
 * time.
 */
import { setTimeout as rest } from 'node:timers/promises';
import { AGENT_ENTITIES } from '../../../entity';
import { isOutdated, keyNumber, renewSecret } from '../../secrets/cipher';
import { encryptedColumns } from '../../secrets/columns';
import { isLocked } from '../../secrets/keys';
import {
  agentDatabase,
  hasAgentDatabase,
  rewriteRecords,
  untilQuiet,
  withAgentTransaction,
} from './database';
import { workWithTexts } from './long_texts';

/**
 * The pause after each step, for others who write or have long texts. SQLite asks ever more rarely whether
 * it's their turn.
 */
const REST_MS = 5;
/**
 * One step takes so many characters and rows at most, or a single text. Others wait no longer than that for
 * the thread or the file.
 */
const LONGEST_STEP = 256 * 1024;
const MOST_ROWS = 100;
/** The pauses between attempts to rewrite the file. An agent at work always comes first. */
const FIRST_PAUSE_MS = 30_000;
const LONGEST_PAUSE_MS = 10 * 60_000;
/** This stands in the file in place of the key's number while not all of its texts have the same key. */
const MIXED = 0;

export const textRenewal = { renewTexts, dropWordIndex };

interface Place {
  /** The position among the encrypted columns. */
  column: number;
  /** The last row that has been looked at. */
  row: number;
}

/**
 * Renews all texts little by little, once for each key, which is noted in the file. If the program ends
 * meanwhile, the next one begins anew.
 */
export async function renewAgentRecords(): Promise<void> {
  if (!hasAgentDatabase()) return;
  const key = keyNumber();
  if (agentDatabase().$client.pragma('user_version', { simple: true }) === key) return;
  // If somebody changes the key meanwhile, the renewal begins anew with that one.
  const isInForce = () => !isLocked() && keyNumber() === key;
  let place: Place | undefined = { column: 0, row: 0 };
  while (place && isInForce()) {
    await untilQuiet();
    place = await workWithTexts('renewTexts', place);
    await rest(REST_MS, undefined, { ref: false });
  }
  await workWithTexts('dropWordIndex');
  // The old texts still stand in unused places of the file, and in its log.
  for (let pause = FIRST_PAUSE_MS; isInForce(); pause = Math.min(2 * pause, LONGEST_PAUSE_MS)) {
    if (await rewriteRecords(key)) return;
    await rest(pause, undefined, { ref: false });
  }
}

/** Renews some texts, and gives the place where to go on; undefined at the end. */
function renewTexts({ column: index, row: after }: Place): Place | undefined {
  const { table, column } = encryptedColumns(AGENT_ENTITIES)[index] ?? {};
  if (!table) return undefined;
  const { $client } = agentDatabase();
  if (index === 0 && after === 0) $client.pragma(`user_version = ${MIXED}`);
  const rows = $client.prepare<[number], { row: number; stored: string }>(
    `SELECT rowid AS row, "${column}" AS stored FROM "${table}" WHERE rowid > ? ORDER BY rowid`,
  );
  const old: { row: number; stored: string }[] = [];
  let next: Place = { column: index + 1, row: 0 };
  let length = 0;
  for (const { row, stored } of rows.iterate(after)) {
    if (isOutdated(stored)) old.push({ row, stored });
    length += stored?.length ?? 0;
    if (length < LONGEST_STEP && old.length < MOST_ROWS) continue;
    next = { column: index, row };
    break;
  }
  // The texts are encrypted before the transaction, since others wait for that.
  const renewed = old.map(({ row, stored }) => [renewSecret(stored), row, stored]);
  const save = $client.prepare(`UPDATE "${table}" SET "${column}" = ? WHERE rowid = ? AND "${column}" = ?`);
  if (renewed.length > 0)
    withAgentTransaction(() => {
      for (const values of renewed) save.run(...values);
    });
  return next;
}

/** Earlier releases had an index of the words in all memories. */
function dropWordIndex(): void {
  agentDatabase().$client.exec('DROP TABLE IF EXISTS agent_memories_fts');
}
