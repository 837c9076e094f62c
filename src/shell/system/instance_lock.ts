import { randomUUID, timingSafeEqual } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { addAbortSignal } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';
import { isDiskFull } from '../../common/errors';
import { say } from '../../common/say';
import { makeDataFolder } from './data_folder';

/** How long the running program may take to answer or, if it is quitting, to be gone. */
const PATIENCE_MS = 10_000;
const PAUSE_MS = 50;

/**
 * The port and key by which a second start reaches the running program. They are in a file that only the
 * person can read.
 */
interface Door {
  port: number;
  key: string;
}

/**
 * Makes this process the only one that uses the data folder. If another one does already, it gets the
 * arguments of this start, and the result is false. If that one is quitting, it refuses, and this process
 * takes its place. If it has hung, this start fails.
 *
 * The lock is that of an SQLite database, because Node has no file locks. The system releases it when the
 * process ends, however that happens, so no old lock is ever left.
 */
export async function takeInstanceLock(
  folder: string,
  argv: string[],
  onOther: (argv: string[]) => boolean,
): Promise<boolean> {
  const door = join(folder, 'instance.json');
  const file = join(folder, 'instance.lock');
  makeDataFolder(folder, file);
  const until = performance.now() + PATIENCE_MS;
  while (!lockFile(file)) {
    if (await tellHolder(door, argv)) return false;
    if (performance.now() > until) throw new Error(say('OTHER_START_SILENT'));
    await wait(PAUSE_MS);
  }
  await openDoor(door, onOther);
  return true;
}

function lockFile(file: string): boolean {
  const database = new Database(file, { timeout: 0 });
  try {
    // With the journal in memory, this works on a full disk. Nothing is ever written to this database.
    database.pragma('journal_mode = MEMORY');
    database.exec('BEGIN EXCLUSIVE');
    // The lock is released explicitly. If a thread hangs in a network folder, the process stays after its
    // end, and with it the lock.
    process.once('exit', () => database.close());
    return true;
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false;
    throw error;
  }
}

async function openDoor(file: string, onOther: (argv: string[]) => boolean): Promise<void> {
  const key = Buffer.from(randomUUID());
  // For the same reason, the sockets are closed explicitly: otherwise a new start would wait for an answer of
  // the ended process.
  const end = new AbortController();
  const { signal } = end;
  process.once('exit', () => end.abort());
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    addAbortSignal(signal, socket);
    let heard = Buffer.alloc(0);
    socket.on('data', (part) => {
      const isNew = heard.length < key.length;
      heard = Buffer.concat([heard, part]);
      // Any program on this machine can connect, so the key is compared only once, and as a whole. If the
      // connection closed at the first wrong letter, the key could be guessed letter by letter.
      if (isNew && heard.length >= key.length && !timingSafeEqual(heard.subarray(0, key.length), key))
        socket.destroy();
    });
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('error', () => {});
    socket.on('end', () => {
      const request = String(heard.subarray(key.length));
      if (request && onOther(JSON.parse(request) as string[])) socket.end('taken');
      else socket.destroy();
    });
  });
  server.unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen({ port: 0, host: '127.0.0.1', signal }, resolve);
  });
  const { port } = server.address() as AddressInfo;
  try {
    writeFileSync(`${file}.new`, JSON.stringify({ port, key: String(key) } satisfies Door), { mode: 0o600 });
    renameSync(`${file}.new`, file);
  } catch (error) {
    // On a full disk the program runs without this file. Later starts then can't reach it, but that is better
    // than no program.
    if (!isDiskFull(error)) throw error;
  }
}

async function tellHolder(file: string, argv: string[]): Promise<boolean> {
  try {
    const { port, key } = JSON.parse(readFileSync(file, 'utf8')) as Door;
    return await deliver(port, key + JSON.stringify(argv));
  } catch {
    // The running program hasn't written the file yet.
    return false;
  }
}

function deliver(port: number, text: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1', () => socket.end(text));
    socket.setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.once('data', () => resolve(true));
    socket.once('error', () => {});
    socket.once('close', () => resolve(false));
  });
}
