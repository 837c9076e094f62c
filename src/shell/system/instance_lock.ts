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

/** How long a holder may take to answer or, when it is ending already, to be gone. */
const PATIENCE_MS = 10_000;
const PAUSE_MS = 50;

/** Where the holder listens, for those who can read its data folder. */
interface Door {
  port: number;
  key: string;
}

/**
 * Makes this process the only one of its data folder. When another one is, that one gets our argument
 * list and the answer is false; one that is ending refuses it, and its place becomes ours. Beside one that
 * hangs there is no start.
 *
 * SQLite's file lock serves here because Node has none: the system frees it with the process, however
 * that ends, so nothing stale is ever left to judge.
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
    // A full disk has no room for a journal, and nothing is ever written here.
    database.pragma('journal_mode = MEMORY');
    database.exec('BEGIN EXCLUSIVE');
    // A thread that hangs in a network folder keeps an ended process from being gone, and the next start from the lock.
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
  // An ended process that a hung thread keeps still has its sockets, and whoever asks there would wait for an answer.
  const end = new AbortController();
  const { signal } = end;
  process.once('exit', () => end.abort());
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    addAbortSignal(signal, socket);
    let heard = Buffer.alloc(0);
    socket.on('data', (part) => {
      const isNew = heard.length < key.length;
      heard = Buffer.concat([heard, part]);
      // Any program on this machine can connect. One that were sent away for its first wrong letter would know the
      // right ones; so the key is looked at once, and whole.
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
    // On a full disk a program that later starts can't reach is better than none.
    if (!isDiskFull(error)) throw error;
  }
}

async function tellHolder(file: string, argv: string[]): Promise<boolean> {
  try {
    const { port, key } = JSON.parse(readFileSync(file, 'utf8')) as Door;
    return await deliver(port, key + JSON.stringify(argv));
  } catch {
    // The holder has not opened its door yet.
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
