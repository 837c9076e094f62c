import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';
import { drizzle } from 'drizzle-orm/better-sqlite3';
import { common, requireHandle } from '../../../common/common';
import { messageOf } from '../../../common/errors';
import { say } from '../../../common/say';
import { reasonOf } from '../../../common/tell_failure';
import { AGENT_ENTITIES } from '../../../entity';
import {
  emptyLog,
  eraseLog,
  giveRoomBack,
  pagesInLog,
  requireRoomForIndex,
  useWriteAheadLog,
} from '../../database/log';
import { type AppDatabase, named, openFile, type Transaction } from '../../database/open';
import { rewriteFile, stopRewriting } from '../../database/rewrite';
import { keepSchema } from '../../database/schema';
import { AgentRefusal } from '../refusal';
import { AGENT_SCHEMA_VERSION, migrate, pendingMigrations } from './migrations';

/**
 * If the log has more pages of 4 KB than this, it is emptied into the file. A thread does that, since it
 * waits for the disk.
 */
const EMPTY_ABOVE = 4000;

/**
 * If more pages of the file than this are unused, they are given back to the disk. Fewer are soon used again.
 */
const GIVE_BACK_ABOVE = 1000;

/**
 * The errors of SQLite if the file can't be written to or read just now. Any other one is a mistake of ours.
 */
const STORAGE_FAILURE = /^SQLITE_(BUSY|CANTOPEN|CORRUPT|FULL|IOERR|NOTADB|READONLY)/;

/** How long SQLite itself waits for a lock. The program's own threads write, too, but never for long. */
const LOCK_WAIT_MS = 500;
/** How long to wait while another program has the file locked. */
const LOCK_LIMIT_MS = 60_000;
const LOCK_PAUSE_MS = 100;

/** If nothing was written for this time, the agent has no work or waits for its model. */
const QUIET_MS = 1000;
let lastWrite = Number.NEGATIVE_INFINITY;

/** Why the latest try to open the database has failed. */
let failure = '';

/**
 * The database of all that the agent does, which is opened when it is first needed. If it can't be opened, or
 * a later version has used it, it stays as it is. That stops the agent, not the program, and the next call
 * tries again.
 */
export function agentDatabase(): AppDatabase {
  if (common.agentDataSource) return common.agentDataSource;
  try {
    common.agentDataSource = openAgentDatabase(fileName());
    failure = '';
    return common.agentDataSource;
  } catch (error) {
    failure = messageOf(error);
    throw unavailable(say('AGENT_RECORDS_UNREADABLE', { reason: failure }), error);
  }
}

/** Whether a change couldn't be stored for a reason outside of it, so that it can be tried again. */
export const isUnwritable = (error: unknown): boolean =>
  error instanceof AgentRefusal && error.code === 'AGENT_PERSISTENCE_UNAVAILABLE';

const unavailable = (message: string, cause: unknown) =>
  new AgentRefusal('AGENT_PERSISTENCE_UNAVAILABLE', message, { cause });

const fileName = (): string => join(requireHandle('shell').facts.userData, 'db/agent.db');

/** Whether the database exists already. It isn't made by looking. */
export const hasAgentDatabase = (): boolean => existsSync(fileName());

function openAgentDatabase(file: string): AppDatabase {
  const client = openFile(file, LOCK_WAIT_MS);
  try {
    requireRoomForIndex(file);
    const database = drizzle({ client });
    // This comes before anything is written, even the kind of journal.
    const pending = pendingMigrations(client);
    prepareRoomBack(client);
    useRecords(client);
    keepSchema(client, AGENT_ENTITIES);
    for (const migration of pending) migrate(database, migration);
    return database;
  } catch (error) {
    client.close();
    throw named(error, file);
  }
}

/**
 * Only a new file can be set to give unused pages back. An older one stays as long as it is, and uses them
 * again.
 */
function prepareRoomBack(client: Database): void {
  const isNew = client.pragma('page_count', { simple: true }) === 0;
  if (isNew) client.pragma('auto_vacuum = INCREMENTAL');
}

/** What is deleted gets overwritten in the file. `eraseDeleted` removes it from the log. */
function useRecords(client: Database): void {
  useWriteAheadLog(client);
  client.pragma('secure_delete = ON');
}

/**
 * Removes deleted texts from the log as well. This has to follow every deletion that somebody has asked for.
 * If it fails, the deletion itself has worked all the same.
 */
export async function eraseDeleted(): Promise<void> {
  const { $client } = agentDatabase();
  await eraseLog($client.name).catch(logError);
  if (isGivingRoomBack || !$client.open) return;
  if (Number($client.pragma('freelist_count', { simple: true })) < GIVE_BACK_ABOVE) return;
  isGivingRoomBack = true;
  // Giving room back may take long, so nobody waits for it.
  void giveRoomBack($client.name)
    .catch(logError)
    .finally(() => {
      isGivingRoomBack = false;
    });
}

let isGivingRoomBack = false;

const logError = (error: unknown) => console.error('agent log error:', error);

/**
 * Rewrites the file, so that nothing is left in it but what the records hold, and notes `version` in it.
 * Other writers come first: if there is one meanwhile, the result is false.
 */
export async function rewriteRecords(version: number): Promise<boolean> {
  const { $client } = agentDatabase();
  while (performance.now() - lastWrite < QUIET_MS) await wait(QUIET_MS, undefined, { ref: false });
  // The whole file is in the log then, which the next writer would have to empty.
  $client.pragma('wal_autocheckpoint = 0');
  try {
    const isDone = await rewriteFile($client.name, version);
    await eraseLog($client.name);
    return isDone;
  } finally {
    if ($client.open) useWriteAheadLog($client);
  }
}

/** One more connection to a database that `agentDatabase` has opened, for another thread. */
export function connectAgentDatabase(file: string): AppDatabase {
  const client = openFile(file, LOCK_LIMIT_MS);
  useRecords(client);
  return drizzle({ client });
}

/**
 * Waits by timer while somebody else has the records locked, a backup for instance. SQLite itself would wait
 * in the way of every terminal's keys. Call this after long work, before its result is written.
 */
export async function untilWritable(signal?: AbortSignal): Promise<void> {
  stopRewriting();
  const deadline = performance.now() + LOCK_LIMIT_MS;
  while (!signal?.aborted && performance.now() < deadline && isLocked()) await wait(LOCK_PAUSE_MS);
}

function isLocked(): boolean {
  const client = common.agentDataSource?.$client;
  if (!client || client.inTransaction) return false;
  client.pragma('busy_timeout = 0');
  try {
    client.exec('BEGIN IMMEDIATE; ROLLBACK');
    return false;
  } catch (error) {
    return String((error as { code?: unknown }).code).startsWith('SQLITE_BUSY');
  } finally {
    client.pragma(`busy_timeout = ${LOCK_WAIT_MS}`);
  }
}

/** Whether the agent can write down what it does. */
export const AgentPersistence = {
  /** Throws if the agent can't. */
  assertReady(): void {
    agentDatabase();
  },

  state(): { status: 'uninitialized' | 'ready' | 'failed'; error: string; version: number } {
    const status = common.agentDataSource ? 'ready' : failure ? 'failed' : 'uninitialized';
    return { status, error: status === 'failed' ? failure : '', version: AGENT_SCHEMA_VERSION };
  },
};

type Notification = () => void;

/** What is to be told once the open transaction is stored. */
let waiting: Notification[] = [];
/** What is stored already and can be told, in order. */
const due: Notification[] = [];
let isNotifying = false;

/**
 * Reads, checks and writes together, or not at all. Every write of the agent's records goes through this.
 * `work` never waits for anything. Within another transaction it becomes a part of that one, and if only
 * `work` fails, only its own changes are taken back.
 */
export function withAgentTransaction<T>(work: (tx: Transaction) => T): T {
  const database = agentDatabase();
  if (database.$client.inTransaction) return database.transaction(work);
  stopRewriting();
  lastWrite = performance.now();
  let result: T;
  try {
    // Another thread writes, too. A transaction that first reads and then wants to write would be refused if
    // that thread was quicker, so this one takes the lock at once.
    result = database.transaction(work, { behavior: 'immediate' });
  } catch (error) {
    waiting = [];
    throw STORAGE_FAILURE.test((error as { code?: string }).code ?? '')
      ? unavailable(say('AGENT_RECORDS_UNWRITABLE', { reason: reasonOf(error) }), error)
      : error;
  }
  const notifications = waiting;
  waiting = [];
  notifyInOrder(notifications);
  keepLogShort(database);
  return result;
}

/**
 * Calls `notify` once the outermost transaction has stored its changes, and never if that one fails. Outside
 * of any transaction, it is called at once.
 */
export function afterAgentDatabaseAccess(notify: Notification): void {
  if (common.agentDataSource?.$client.inTransaction) waiting.push(notify);
  else notifyInOrder([notify]);
}

/** A listener may store something itself. Its news come after those that are due already. */
function notifyInOrder(notifications: Notification[]): void {
  due.push(...notifications);
  if (isNotifying) return;
  isNotifying = true;
  for (let notify = due.shift(); notify; notify = due.shift()) {
    try {
      notify();
    } catch {
      // The change itself is stored. The error isn't logged, as it may hold what no log should.
      console.error('Agent database notification failed');
    }
  }
  isNotifying = false;
}

let emptying: Promise<void> | undefined;

function keepLogShort({ $client }: AppDatabase): void {
  if (emptying || pagesInLog($client) < EMPTY_ABOVE) return;
  emptying = emptyLog($client.name)
    .catch(logError)
    .finally(() => {
      emptying = undefined;
    });
}

/**
 * Call this before each part of a long series of changes. Otherwise the log would grow faster than it is
 * emptied, until all writers are held up for it, and every terminal's keys with them.
 */
export async function untilQuiet(): Promise<void> {
  await emptying;
  await untilWritable();
}
