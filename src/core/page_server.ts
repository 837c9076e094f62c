import { createHash, randomInt } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import { dirname, extname, join, relative } from 'node:path';

const INDEX = 'index.html';
/** The build puts a digest into these files' names. Kept, they are also kept compiled: the page stands a third sooner. */
const ASSETS = 'assets';
const KEEP = { 'Cache-Control': 'max-age=31536000, immutable' };
/** The media types of the files that the build makes. */
const TYPES: Partial<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};
/**
 * The page can read every password that is saved, and shows texts that strangers have written. So it runs nothing
 * but its own scripts, and no address of a picture, font or frame leads out of this machine.
 */
const POLICY = {
  'default-src': "'self'",
  'script-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: blob: kv-local-preview:",
  'font-src': "'self' data:",
  'connect-src': "'self' data: ws://127.0.0.1:*",
  'frame-src': "'none'",
  'object-src': "'none'",
  'base-uri': "'none'",
  'form-action': "'none'",
};
const INLINE_SCRIPT = /(?<=<script>).*?(?=<\/script>)/gs;
/**
 * Above the ports that browsers refuse, and below those that the system gives to connections: a connection could hold
 * ours at the next start, and the page would find its storage empty.
 */
const PORTS = { first: 11_000, end: 20_000 };
/** How many ports are tried: some are taken, and some the system keeps for itself. */
const ATTEMPTS = 20;

/**
 * Serves the built page to this machine and gives the port. The wanted one is tried first, since the
 * page's storage belongs to its address.
 */
export async function startPageServer(
  folder: string,
  wantedPort = 0,
  /** Until then the page waits for its answer. */
  opening = Promise.resolve(),
): Promise<number> {
  const respond: RequestListener = (request, response) => {
    readPage(folder, request.url ?? '/').then(
      async ({ headers, body }) => {
        await opening;
        response.writeHead(200, headers).end(body);
      },
      () => response.writeHead(500).end('Server Error'),
    );
  };
  if (wantedPort !== 0) {
    try {
      return await listenOnLoopback(respond, wantedPort);
    } catch {
      // Taken meanwhile: any other port serves as well.
    }
  }
  for (let attempt = 1; ; attempt++) {
    try {
      return await listenOnLoopback(respond, randomInt(PORTS.first, PORTS.end));
    } catch (error) {
      if (attempt === ATTEMPTS || !hasCode(error, 'EADDRINUSE', 'EACCES')) throw error;
    }
  }
}

/**
 * `localhost` names both loopback addresses, and a browser may take either: whoever held our port on
 * the other one would be trusted as our page. So both are ours, or neither.
 */
async function listenOnLoopback(respond: RequestListener, wantedPort: number): Promise<number> {
  const server = createServer(respond);
  const port = await listen(server, '127.0.0.1', wantedPort);
  try {
    await listen(createServer(respond), '::1', port);
  } catch (error) {
    // A machine without IPv6 has no second address.
    if (!hasCode(error, 'EADDRNOTAVAIL', 'EAFNOSUPPORT')) {
      server.close();
      throw error;
    }
  }
  return port;
}

function listen(server: Server, host: string, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen({ host, port }, () => {
      server.off('error', reject);
      const address = server.address();
      if (typeof address === 'object' && address) resolve(address.port);
      else reject(new Error('无法获取服务器端口'));
    });
  });
}

/** Whatever names no file inside the folder is a route of the page, and gets the page itself. */
async function readPage(folder: string, address: string) {
  const path = join(folder, decodePath(address));
  const inside = !relative(folder, path).startsWith('..');
  const file = inside && (await isFile(path)) ? path : join(folder, INDEX);
  const type = TYPES[extname(file)] ?? 'text/plain';
  const isAsset = dirname(file) === join(folder, ASSETS);
  const body = await readFile(file);
  const headers = {
    'Content-Type': type,
    ...(isAsset && KEEP),
    ...(type === TYPES['.html'] && { 'Content-Security-Policy': policyFor(String(body)) }),
  };
  return { body, headers };
}

function policyFor(html: string): string {
  const digest = (script: string) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
  const scripts = [POLICY['script-src'], ...(html.match(INLINE_SCRIPT) ?? []).map(digest)].join(' ');
  return Object.entries({ ...POLICY, 'script-src': scripts })
    .map((rule) => rule.join(' '))
    .join('; ');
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

function hasCode(error: unknown, ...codes: string[]): boolean {
  return codes.includes((error as NodeJS.ErrnoException).code ?? '');
}
