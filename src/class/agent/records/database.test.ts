/*
 * Opens, changes and breaks the agent database as a file on disk, and checks what its callers get
 * to see. The open connection is shared through common.agentDataSource, so a test that wants the
 * file opened anew has to close and clear it first. Opening brings an older file up to date or
 * refuses it with a reason. Changes go through withAgentTransaction, and listeners given to
 * afterAgentDatabaseAccess wait for the outermost transaction to end.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Sqlite from 'better-sqlite3';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '../../../../test/peers/bad_disks';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { common } from '../../../common/common';
import { AgentRun } from '../../../entity/agent_conversation';
import { AgentSchemaMigration } from '../../../entity/agent_schema_migration';
import type { Shell } from '../../../shell/types';
import { insertRow } from '../../database/rows';
import { AgentPersistence, afterAgentDatabaseAccess, agentDatabase, withAgentTransaction } from './database';

let handles: Handles;
let file: string;
beforeEach(() => {
  handles = openHandles();
  file = join(handles.userData, 'db/agent.db');
});
afterEach(() => {
  handles.close();
  vi.restoreAllMocks();
});

/**
 * Clearing the field matters as much as closing: the next agentDatabase() then opens the file
 * again, with its checks and migrations.
 */
function close(): void {
  common.agentDataSource?.$client.close();
  common.agentDataSource = null;
}

const storeRun = (id: string) => withAgentTransaction((tx) => insertRow(tx, AgentRun, { id, task: id }));
const storedRuns = () => agentDatabase().select({ id: AgentRun.id }).from(AgentRun).all();

test('a database of an earlier version gets what it lacks, keeps its rows, and is changed once', () => {
  storeRun('first');
  const { $client } = agentDatabase();
  // The index has to go first, since SQLite refuses to drop a column that an index uses.
  $client.exec('DELETE FROM agent_schema_migrations WHERE version > 3; DROP INDEX agent_runs_parent;');
  $client.exec('ALTER TABLE agent_runs DROP COLUMN parent_run_id');
  // The first round runs the steps that were taken out, and the second must find the same seven
  // rows without adding any.
  for (let start = 0; start < 2; start++) {
    close();
    const rows = agentDatabase()
      .select()
      .from(AgentSchemaMigration)
      .orderBy(AgentSchemaMigration.version)
      .all();
    expect(rows.map(({ id, name }) => [id, name])).toEqual([
      ['agent-schema-1', 'agent_baseline_indexes'],
      ['agent-schema-2', 'agent_file_change_audit'],
      ['agent-schema-3', 'agent_run_resource_refs'],
      ['agent-schema-4', 'agent_run_platform_capabilities'],
      ['agent-schema-5', 'agent_conversations'],
      ['agent-schema-6', 'agent_run_permission_mode'],
      ['agent-schema-7', 'agent_encrypted_texts'],
    ]);
    // Databases that are in use hold these checksums, so they must never change.
    expect(rows[5]?.checksum).toBe('f5b679a4fceb150e9318d7d9375e18bfdb07ada09358d1fd16ed8741daee1a1a');
    // The row of step 1 was never deleted, while that of step 6 has just been written again, so
    // both an old and a new checksum are compared.
    expect(rows[0]?.checksum).toBe('83f01dc859c7580d8b3b31b260d8043b496c6bbfbc0e3a631016990e0739553f');
  }
  // The dropped column is back with its default, and the row from before is still there.
  expect(agentDatabase().select().from(AgentRun).where(eq(AgentRun.id, 'first')).get()).toMatchObject({
    task: 'first',
    parentRunId: '',
    requestedRefs: '[]',
    permissionMode: 'confirm',
    localExecutions: null,
    status: 'created',
    maxIterations: 32,
  });
  expect(AgentPersistence.state()).toEqual({ status: 'ready', error: '', version: 7 });
});

const later = "INSERT INTO agent_schema_migrations (id, version, name) VALUES ('agent-schema-8', 8, 'later')";
// Each row gives the SQL that spoils the file and the reason expected for it. Without SQL the
// whole file is overwritten with text.
test.each([
  ['of a later version', later, 'Agent 数据库版本 8 高于当前程序支持范围'],
  [
    'whose steps have a gap',
    'DELETE FROM agent_schema_migrations WHERE version < 5',
    'Agent schema migration 版本不连续：期望 1，实际 5',
  ],
  [
    'of another program',
    "UPDATE agent_schema_migrations SET checksum = 'x' WHERE version = 3",
    'Agent schema migration 3 校验失败',
  ],
  ['that is damaged', undefined, '已损坏，无法读取。'],
])('a database %s stays as it is, and every call says why', (_, change, reason) => {
  // A missing table is bait: if opening repaired anything before it refused the file, the bytes
  // would differ at the end.
  agentDatabase().$client.exec('DROP TABLE agent_memories');
  close();
  if (change) {
    const other = new Sqlite(file);
    // Leaving WAL mode puts everything into agent.db and removes the files beside it, so the
    // comparison of bytes covers the whole database.
    other.pragma('journal_mode = DELETE');
    other.exec(change);
    other.close();
  } else {
    writeFileSync(file, 'no database, but perhaps somebody can mend it'.repeat(100));
  }
  const before = readFileSync(file);
  // The second attempt shows that a failed opening leaves no half-open connection behind that
  // later calls would use.
  for (let attempt = 0; attempt < 2; attempt++) {
    expect(() => storeRun('first')).toThrow(`无法打开 Agent 的记录：`);
    expect(() => AgentPersistence.assertReady()).toThrow(reason);
  }
  expect(AgentPersistence.state()).toMatchObject({
    status: 'failed',
    error: expect.stringContaining(reason),
  });
  expect(readFileSync(file)).toEqual(before);
  expect(readdirSync(join(handles.userData, 'db')).filter((name) => name.startsWith('agent'))).toEqual([
    'agent.db',
  ]);
});

test.runIf(canMount())(
  'on a full disk nothing is lost, every change fails with the reason, and later it works',
  async () => {
    const disk = smallDisk('1m');
    common.shell = { facts: { userData: disk.path } } as Shell;
    mkdirSync(join(disk.path, 'db'));
    const filler = join(disk.path, 'filler');
    // Two megabytes can't fit on a disk of one. The write fails, but what did fit stays in the
    // file and keeps the disk full until the filler is removed.
    const fill = () => expect(() => writeFileSync(filler, Buffer.alloc(2 ** 21))).toThrow('ENOSPC');
    const full = /^无法(?:打开|写入) Agent 的记录：.*磁盘空间不足/;
    try {
      fill();
      expect(() => storeRun('first')).toThrow(full);
      rmSync(filler);
      storeRun('first');
      fill();
      // The row holds the long text twice, as id and as task, so it needs new pages on the disk.
      // The failure inside must take back the outer transaction, too.
      expect(() => withAgentTransaction(() => storeRun('x'.repeat(100_000)))).toThrow(full);
      expect(storedRuns()).toEqual([{ id: 'first' }]);
      rmSync(filler);
      storeRun('second');
      expect(storedRuns()).toHaveLength(2);
    } finally {
      // The connection is closed before the disk goes away, since the database file lies on it.
      close();
      disk.end();
    }
  },
);

test('news of a change are told in order once everything is stored, and never when it was taken back', () => {
  const told: unknown[] = [];
  // Notes how many runs are stored at the moment of telling, which shows whether the listener came
  // before or after the commit.
  const tell = (news: string) => afterAgentDatabaseAccess(() => told.push([news, storedRuns().length]));
  withAgentTransaction(() => {
    storeRun('a');
    tell('a');
    withAgentTransaction(() => {
      storeRun('b');
      tell('b');
      // What a listener stores is told after what was due before.
      afterAgentDatabaseAccess(() => {
        withAgentTransaction(() => {
          storeRun('c');
          tell('c');
        });
      });
    });
    // Only the inner transaction is taken back. The outer one goes on, so 'lost' is missing from
    // the counts below.
    expect(() =>
      withAgentTransaction(() => {
        storeRun('lost');
        throw new Error('no');
      }),
    ).toThrow('no');
    tell('d');
    expect(told).toEqual([]);
  });
  // 'a' already sees both runs, as nothing is told before the outer commit. The listener that was
  // queued third then stores 'c', so 'd' sees 3, and the news of 'c' comes last although it was
  // stored before 'd' was told.
  expect(told).toEqual([
    ['a', 2],
    ['b', 2],
    ['d', 3],
    ['c', 3],
  ]);

  expect(() =>
    withAgentTransaction(() => {
      storeRun('never');
      tell('never');
      throw new Error('no');
    }),
  ).toThrow('no');
  // Outside a transaction there is nothing to wait for. The count of 3 also shows that 'never' was
  // not stored.
  tell('at once');
  expect(told.slice(4)).toEqual([['at once', 3]]);
});

test('whoever fails when told of a change puts nothing of it into the log', () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  const next = vi.fn();
  withAgentTransaction(() => {
    storeRun('a');
    afterAgentDatabaseAccess(() => {
      throw new Error('secret');
    });
    afterAgentDatabaseAccess(next);
  });
  // The whole list of calls is compared, so neither the error nor its message may be passed along.
  expect(log.mock.calls).toEqual([['Agent database notification failed']]);
  // One failing listener doesn't keep the next from being told, and the run stays stored because
  // the commit came first.
  expect(next).toHaveBeenCalledOnce();
  expect(storedRuns()).toHaveLength(1);
});
