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

/** In pages of 4 KB. Above that the log is emptied into the file, by a thread, since that waits for the disk. */
const EMPTY_ABOVE = 4000;

/** In pages, too. Less is soon used again. */
const GIVE_BACK_ABOVE = 1000;

/** What a full or failing disk makes of a change. Whatever else SQLite complains about is a mistake of ours. */
const STORAGE_FAILURE = /^SQLITE_(BUSY|CANTOPEN|CORRUPT|FULL|IOERR|NOTADB|READONLY)/;

/** For our own threads, which write, too, but never for long. */
const LOCK_WAIT_MS = 500;
/** For other programs. */
const LOCK_LIMIT_MS = 60_000;
const LOCK_PAUSE_MS = 100;

/** An agent at work writes again within that time, or waits for its model. */
const QUIET_MS = 1000;
let lastWrite = Number.NEGATIVE_INFINITY;

/** Why the latest try to open the database has failed. */
let failure = '';

/**
 * The database of all that the agent does, opened by whoever needs it first. One that can't be opened, or that a
 * later version has had, stays as it is and stops the agent, not the program; the next call tries again.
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

/** Nothing is wrong with what was to be written: it can be tried again. */
export const isUnwritable = (error: unknown): boolean =>
  error instanceof AgentRefusal && error.code === 'AGENT_PERSISTENCE_UNAVAILABLE';

const unavailable = (message: string, cause: unknown) =>
  new AgentRefusal('AGENT_PERSISTENCE_UNAVAILABLE', message, { cause });

const fileName = (): string => join(requireHandle('shell').facts.userData, 'db/agent.db');

/** Whether there is one already, without making it. */
export const hasAgentDatabase = (): boolean => existsSync(fileName());

function openAgentDatabase(file: string): AppDatabase {
  const client = openFile(file, LOCK_WAIT_MS);
  try {
    requireRoomForIndex(file);
    const database = drizzle({ client });
    // Before anything is written, the kind of journal included.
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

/** A file has to begin so: an older one stays as long as it is, and uses its empty places again. */
function prepareRoomBack(client: Database): void {
  const isNew = client.pragma('page_count', { simple: true }) === 0;
  if (isNew) client.pragma('auto_vacuum = INCREMENTAL');
}

/** What was deleted is overwritten in the file. From the log it goes with `eraseDeleted`. */
function useRecords(client: Database): void {
  useWriteAheadLog(client);
  client.pragma('secure_delete = ON');
}

/** Belongs behind every deletion that somebody has asked for. One that fails keeps nobody from deleting. */
export async function eraseDeleted(): Promise<void> {
  const { $client } = agentDatabase();
  await eraseLog($client.name).catch(logError);
  if (isGivingRoomBack || !$client.open) return;
  if (Number($client.pragma('freelist_count', { simple: true })) < GIVE_BACK_ABOVE) return;
  isGivingRoomBack = true;
  // Nobody waits for that.
  void giveRoomBack($client.name)
    .catch(logError)
    .finally(() => {
      isGivingRoomBack = false;
    });
}

let isGivingRoomBack = false;

const logError = (error: unknown) => console.error('agent log error:', error);

/**
 * Leaves nothing in the file but what the records hold, and notes `version` in it. Whoever writes meanwhile comes first, and
 * then it gives false.
 */
export async function rewriteRecords(version: number): Promise<boolean> {
  const { $client } = agentDatabase();
  while (performance.now() - lastWrite < QUIET_MS) await wait(QUIET_MS, undefined, { ref: false });
  // All of the file is in the log then, which the next writer would have to empty.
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
 * Waits by timer while somebody else has the records locked, a backup for instance: SQLite would wait in the way of every
 * terminal's keys. Whoever goes on with something long calls it before it writes.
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
  /** Fails where it can't. */
  assertReady(): void {
    agentDatabase();
  },

  state(): { status: 'uninitialized' | 'ready' | 'failed'; error: string; version: number } {
    const status = common.agentDataSource ? 'ready' : failure ? 'failed' : 'uninitialized';
    return { status, error: status === 'failed' ? failure : '', version: AGENT_SCHEMA_VERSION };
  },
};

type Notification = () => void;

/** Of the open transaction. */
let waiting: Notification[] = [];
/** Their turn has come. */
const due: Notification[] = [];
let isNotifying = false;

/**
 * Reads, checks and writes together, or not at all; every write of the agent's records goes through it. `work`
 * never waits for anything. Called within another transaction it is part of that one, and only its own changes are
 * taken back when it fails and the other goes on.
 */
export function withAgentTransaction<T>(work: (tx: Transaction) => T): T {
  const database = agentDatabase();
  if (database.$client.inTransaction) return database.transaction(work);
  stopRewriting();
  lastWrite = performance.now();
  let result: T;
  try {
    // Another thread writes, too: whoever reads first and then wants to write is refused when it was quicker.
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
 * Tells somebody of a change once the outermost transaction has stored it, and never when that one fails; outside
 * of any it tells at once.
 */
export function afterAgentDatabaseAccess(notify: Notification): void {
  if (common.agentDataSource?.$client.inTransaction) waiting.push(notify);
  else notifyInOrder([notify]);
}

/** Whoever is told may store something, too, and its news come after those that are due already. */
function notifyInOrder(notifications: Notification[]): void {
  due.push(...notifications);
  if (isNotifying) return;
  isNotifying = true;
  for (let notify = due.shift(); notify; notify = due.shift()) {
    try {
      notify();
    } catch {
      // The change is stored. What was to be told may hold what no log should.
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
 * For whoever changes much and has time, before each part of it: the log would grow faster than it is emptied, until all
 * writers are held up for it, and every terminal's keys with them.
 */
export async function untilQuiet(): Promise<void> {
  await emptying;
  await untilWritable();
}
