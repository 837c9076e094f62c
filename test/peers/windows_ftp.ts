/** Stands before a real FTP server and makes it behave like one on Windows. */
import { existsSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { createInterface } from 'node:readline';

/**
 * Names that differ only in their case are one, and none that is taken can be had by a rename. `onRename` hears of
 * each, and cuts the line by answering true.
 */
export async function startWindowsFtp(
  { port, home }: { port: number; home: string },
  onRename: (path: string) => boolean = () => false,
): Promise<{ port: number; close(): void }> {
  const sockets = new Set<Socket>();
  const server = createServer((client) => {
    const real = connect(port, '127.0.0.1');
    for (const [one, other] of [
      [client, real],
      [real, client],
    ] as const) {
      sockets.add(one);
      one.on('error', () => {}).on('close', () => other.destroy());
    }
    real.pipe(client);
    createInterface(client).on('line', (line) => {
      const at = line.indexOf(`${home}/`);
      const name = line.slice(at + home.length);
      // The program's own names differ in more than their case.
      const path = at < 0 ? '' : home + (name.startsWith('/.') ? name : name.toUpperCase());
      const isRename = line.startsWith('RNTO');
      if (isRename && existsSync(path)) return void client.write('550 The file exists.\r\n');
      real.write(`${path ? line.slice(0, at) + path : line}\r\n`);
      // Only its answer is lost.
      if (isRename && onRename(path))
        real
          .unpipe(client)
          .once('data', () => client.destroy())
          .resume();
    });
  });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
