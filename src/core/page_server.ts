import { readFile, stat } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import { extname, join, relative } from 'node:path';
import { lookup } from 'mime-types';

const INDEX = 'index.html';

export interface PageServer {
  port: number;
  close(): void;
}

/**
 * Serves the built page on loopback. The port of last time is asked for first, since the page's
 * storage belongs to its address.
 */
export async function startPageServer(folder: string, lastPort: number): Promise<PageServer> {
  const server = createServer((request, response) => {
    readPage(folder, request.url ?? '/').then(
      ({ type, body }) => response.writeHead(200, { 'Content-Type': type }).end(body),
      () => response.writeHead(500).end('Server Error'),
    );
  });
  const port = await listen(server, lastPort).catch(() => listen(server, 0));
  return { port, close: () => server.close() };
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, 'localhost', () => {
      server.off('error', reject);
      const address = server.address();
      if (typeof address === 'object' && address) resolve(address.port);
      else reject(new Error('无法获取服务器端口'));
    });
  });
}

/** Whatever names no file inside the folder is a route of the page, and gets the page itself. */
async function readPage(folder: string, address: string): Promise<{ type: string; body: Buffer }> {
  const path = join(folder, decodePath(address));
  const inside = !relative(folder, path).startsWith('..');
  const file = inside && (await isFile(path)) ? path : join(folder, INDEX);
  return { type: lookup(extname(file)) || 'text/plain', body: await readFile(file) };
}

function decodePath(address: string): string {
  try {
    return decodeURI(new URL(address, 'http://localhost').pathname);
  } catch {
    return INDEX;
  }
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}
