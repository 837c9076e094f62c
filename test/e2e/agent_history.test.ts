/*
 * Checks how the program tidies its stored agent history at a start and after a change of policy,
 * and what it does with a database it can't read. Each test prepares the file, starts the program
 * on the same home folder and then looks at the file from outside. The second test overwrites the
 * database that the first one leaves.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { agentDatabase, withAgentTransaction } from '../../src/class/agent/records/database';
import { insertRow } from '../../src/class/database/rows';
import { AgentConversation, AgentRun, AgentRunEvent } from '../../src/entity/agent_conversation';
import { openHandles } from '../peers/handles';
import { removeFolder } from '../remove_folder';
import { type Display, openDisplay, startProgram } from './program';

let display: Display;
let home: string;
let file: string;
beforeAll(async () => {
  display = await openDisplay();
  home = mkdtempSync(join(tmpdir(), 'kv-history-'));
  mkdirSync(join(home, 'data/db'), { recursive: true });
  file = join(home, 'data/db/agent.db');
});
afterAll(() => {
  display.close();
  removeFolder(home);
});

/** Five conversations with an ended run and an event each; the event of the first one is from long ago. */
function makeHistory(): void {
  const handles = openHandles();
  withAgentTransaction((tx) => {
    // The id is also the day of the last message, so '5' is the newest conversation.
    for (const id of ['1', '2', '3', '4', '5']) {
      insertRow(tx, AgentConversation, { id, lastMessageAt: `2026-01-0${id} 10:00:00` });
      insertRow(tx, AgentRun, { id, conversationId: id, status: 'completed', state: 'completed' });
      insertRow(tx, AgentRunEvent, { id, runId: id, sequence: 1 });
    }
  });
  const { $client } = agentDatabase();
  // Only the event is old; its conversation has a recent message and must outlive it.
  $client.exec(`UPDATE agent_run_events SET created_time = '2020-01-01 10:00:00' WHERE id = '1'`);
  $client.exec(`VACUUM INTO '${file}'`);
  handles.close();
}

function idsIn(table: string): unknown[] {
  // A new read-only connection each time shows the current state while the program has the file
  // open, and can't change it.
  const database = new Sqlite(file, { readonly: true });
  try {
    return database.prepare(`SELECT id FROM ${table} ORDER BY id`).pluck().all();
  } finally {
    database.close();
  }
}

test('what is too old goes after a start, and what is too much after a stricter policy', async () => {
  makeHistory();
  const program = await startProgram({ home, display });
  await expect.poll(() => idsIn('agent_run_events')).toEqual(['2', '3', '4', '5']);
  expect(idsIn('agent_conversations')).toHaveLength(5);

  // Keeps the two newest, 4 and 5; the events of the others have to go with them.
  await program.page.evaluate(() => window.settings.setAgentHistoryMaxConversations(2));
  await expect.poll(() => idsIn('agent_conversations')).toEqual(['4', '5']);
  await expect.poll(() => idsIn('agent_run_events')).toEqual(['4', '5']);
  await program.stop();
});

test('a damaged history stays as it is, and the program works', async () => {
  const damaged = 'no database '.repeat(1000);
  // The log of changes would bring the old one back.
  for (const rest of ['-wal', '-shm']) rmSync(file + rest, { force: true });
  writeFileSync(file, damaged);
  const program = await startProgram({ home, display });
  // The upkeep must have met the damaged file before its content is compared, or the test would
  // prove nothing.
  await expect.poll(program.output).toContain('agent maintenance error:');
  expect(await program.page.evaluate(() => window.settings.get())).toMatchObject({ ok: true });
  // Compared as a boolean, so that a failure doesn't print 12,000 characters.
  expect(readFileSync(file, 'utf8') === damaged).toBe(true);
  await program.stop();
});
