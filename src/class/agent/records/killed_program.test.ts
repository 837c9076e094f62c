/*
 * Starts a writer program on a temporary data folder, kills it after a random amount of output,
 * and repeats this on what the last kill left behind. After the last kill, the database and the
 * effects file in that folder are checked. Several folders go through this side by side and share
 * nothing.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { removeFolder } from '../../../../test/remove_folder';
import { readColumn } from '../../secrets/cipher';

const PROGRAMS = 5;
const KILLS_EACH = 10;
const MOST_STEPS = 48;

/** Runs the writer on the same data as before, and kills it in the middle of whatever it does then. */
async function killWriter(userData: string): Promise<void> {
  const env = { ...process.env, USER_DATA: userData };
  const program = spawn(process.execPath, [join(import.meta.env.VITE_THREADS, 'agent_writer.cjs')], { env });
  const ended = new Promise((done) => program.once('close', done));
  let failure = '';
  program.stderr.on('data', (text) => {
    failure += text;
  });
  // Each byte of output counts as one step: a draw of 0.5 gives 25, so the kill comes once 25
  // bytes have arrived.
  let left = 1 + Math.random() * MOST_STEPS;
  program.stdout.on('data', (steps) => {
    left -= steps.length;
    if (left <= 0) program.kill('SIGKILL');
  });
  await ended;
  expect(failure).toBe('');
  // Fails if the writer ended by itself before the kill, as such a round would prove nothing.
  expect(program.signalCode).toBe('SIGKILL');
}

function assertSound(userData: string): void {
  const database = new Sqlite(join(userData, 'db/agent.db'));
  database.function('readable', (stored) => readColumn(String(stored)));
  const rows = (query: string) => database.prepare(query).all();
  expect(rows('PRAGMA integrity_check')).toEqual([{ integrity_check: 'ok' }]);
  const withoutStart = `SELECT id FROM agent_runs WHERE id NOT IN
    (SELECT run_id FROM agent_run_events WHERE sequence = 1 AND type = 'run_created')`;
  expect(rows(withoutStart)).toEqual([]);
  // Sequences 1, 2, 4 have a maximum of 4 but a count of 3, so that run is reported.
  const withGap = `SELECT run_id FROM agent_run_events WHERE run_id IN (SELECT id FROM agent_runs)
    GROUP BY run_id HAVING MAX(sequence) <> COUNT(*)`;
  expect(rows(withGap)).toEqual([]);
  expect(
    rows("SELECT id FROM agent_runs WHERE checkpoint <> '' AND NOT json_valid(readable(checkpoint))"),
  ).toEqual([]);
  database.close();
  const effects = readFileSync(join(userData, 'effects'), 'utf8').split('\n');
  expect(new Set(effects).size).toBe(effects.length);
}

test('killed at any moment, the program leaves sound records, and no call is ever carried out twice', async () => {
  const kills = Array.from({ length: PROGRAMS }, async () => {
    const userData = mkdtempSync(join(tmpdir(), 'kv-killed-'));
    mkdirSync(join(userData, 'db'));
    for (let kill = 0; kill < KILLS_EACH; kill++) await killWriter(userData);
    assertSound(userData);
    // Not reached when a check fails, so the folder remains for inspection.
    removeFolder(userData);
  });
  await Promise.all(kills);
});
