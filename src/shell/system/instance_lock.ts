import { randomUUID } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';

/** A holder that has just started, or is busy, gets this long to take the message. */
const HOLDER_ANSWERS_MS = 5000;

/** Where the holder listens, for those who can read its data folder. */
interface Door {
  port: number;
  key: string;
}

/** Never closed: the lock lasts as long as the process. */
let lock: Database.Database | undefined;

/**
 * Makes this process the only one of its data folder. When another one is, that one gets our argument
 * list and the answer is false.
 *
 * SQLite's file lock serves here because Node has none: the system frees it with the process, however
 * that ends, so nothing stale is ever left to judge.
 */
export async function takeInstanceLock(
  folder: string,
  argv: string[],
  onOther: (argv: string[]) => void,
): Promise<boolean> {
  const door = join(folder, 'instance.json');
  try {
    lock = new Database(join(folder, 'instance.lock'), { timeout: 0 });
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
    await tellHolder(door, argv);
    return false;
  }
  await openDoor(door, onOther);
  return true;
}

async function openDoor(file: string, onOther: (argv: string[]) => void): Promise<void> {
  const key = randomUUID();
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let text = '';
    socket.setEncoding('utf8').on('data', (part) => {
      text += part;
    });
    socket.on('error', () => {});
    socket.on('end', () => {
      // Any program on this machine can connect; only one that reads our folder has the key.
      if (!text.startsWith(key)) return void socket.destroy();
      onOther(JSON.parse(text.slice(key.length)) as string[]);
      socket.end('taken');
    });
  });
  server.unref();
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;
  writeFileSync(`${file}.new`, JSON.stringify({ port, key } satisfies Door), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}

async function tellHolder(file: string, argv: string[]): Promise<void> {
  const until = performance.now() + HOLDER_ANSWERS_MS;
  while (performance.now() < until) {
    try {
      const { port, key } = JSON.parse(readFileSync(file, 'utf8')) as Door;
      if (await deliver(port, key + JSON.stringify(argv))) return;
    } catch {
      // The holder has not opened its door yet, or the file is its predecessor's.
    }
    await wait(50);
  }
}

function deliver(port: number, text: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1', () => socket.end(text));
    socket.setTimeout(HOLDER_ANSWERS_MS, () => socket.destroy());
    socket.once('data', () => resolve(true));
    socket.once('error', () => {});
    socket.once('close', () => resolve(false));
  });
}
