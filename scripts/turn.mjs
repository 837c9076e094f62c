// One start after the other: two that set the program up at once would take each other's packages away.
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { root } from './commands.mjs';

const name = `kv-term-${createHash('sha256').update(root).digest('hex').slice(0, 16)}`;
/** On Linux and Windows it is no file: the system frees it with its process, however that ends. */
const door = { linux: `\0${name}`, win32: `\\\\.\\pipe\\${name}` }[process.platform] ?? join(tmpdir(), name);

/** Does the work once nobody else is at any; whoever comes meanwhile waits, and says that it is for `what`. */
export async function inTurn(what, work) {
  const waiting = new Set();
  const server = createServer((socket) => {
    waiting.add(socket);
    socket.on('error', () => {}).write(what);
  });
  while (!(await open(server))) await waitForOther();
  try {
    return await work();
  } finally {
    server.close();
    for (const socket of waiting) socket.destroy();
  }
}

async function open(server) {
  server.listen(door);
  try {
    await once(server, 'listening');
    return true;
  } catch (error) {
    if (error.code === 'EADDRINUSE') return false;
    throw error;
  }
}

async function waitForOther() {
  const other = connect(door).setEncoding('utf8');
  other.on('data', (what) =>
    console.log(`Another start is at work here, and this one waits for it: ${what} …`),
  );
  try {
    await once(other, 'close');
  } catch {
    // It has just ended. Where this is a file, that stays.
    if (!door.startsWith('\0') && process.platform !== 'win32') rmSync(door, { force: true });
  }
}
