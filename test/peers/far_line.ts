import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';

export interface FarLine {
  port: number;
  close(): void;
}

/** In which a server of FTP says where it waits for the next data connection. */
const PASSIVE_PORT = /(?<=^229 .*\(\|\|\|)\d+(?=\|\))/m;

/**
 * A way to a port of this machine as if that were far away: all that is sent takes so many milliseconds, and a connection
 * stands after three ways. Data connections of FTP lead over the same distance.
 */
export async function startFarLine(port: number, wayMs: number): Promise<FarLine> {
  const open = new Set<{ close(): void }>();
  const carry = (from: Socket, to: Socket, change = async (block: Buffer) => block) => {
    let sent: Promise<unknown> = Promise.resolve();
    const later = (send: () => void) => {
      const arrived = wait(wayMs);
      const before = sent;
      sent = before.then(() => arrived).then(send);
    };
    from.on('data', (block) => {
      const changed = change(block);
      later(async () => to.write(await changed));
    });
    from.on('end', () => later(() => to.end()));
    from.on('close', () => later(() => to.destroy()));
    from.on('error', () => {});
  };
  const relocate = async (block: Buffer) => {
    const text = block.toString('latin1');
    const passive = PASSIVE_PORT.exec(text);
    if (!passive) return block;
    const line = await startFarLine(Number(passive[0]), wayMs);
    open.add(line);
    return Buffer.from(text.replace(PASSIVE_PORT, String(line.port)), 'latin1');
  };
  const server = createServer({ allowHalfOpen: true, noDelay: true, pauseOnConnect: true }, async (near) => {
    open.add({ close: () => near.destroy() });
    near.on('error', () => {});
    await wait(3 * wayMs);
    const far = connect({ port, host: '127.0.0.1', allowHalfOpen: true, noDelay: true });
    open.add({ close: () => far.destroy() });
    carry(near, far);
    carry(far, near, relocate);
    near.resume();
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      for (const one of open) one.close();
      server.close();
    },
  };
}
