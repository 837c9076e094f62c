import { createHash, randomInt } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type RequestListener, type Server } from 'node:http';
import { dirname, extname, join, relative } from 'node:path';

const INDEX = 'index.html';
/**
 * The names of these files contain a digest of their content, so the browser may keep them. It then also
 * keeps them compiled, and the page is ready in two thirds of the time.
 */
const ASSETS = 'assets';
const KEEP = { 'Cache-Control': 'max-age=31536000, immutable' };
/** The media types of the files in the build. */
const TYPES: Partial<Record<string, string>> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
};
/**
 * The page can read every saved password, and shows texts from strangers. So it may only run its own scripts,
 * and load pictures, fonts and frames only from this machine.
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
/**
 * Browsers look up the names behind a page's links before anybody clicks. A text from a stranger could have
 * put into such a name what it has learnt here.
 */
const NO_LOOKUPS = { 'X-DNS-Prefetch-Control': 'off' };
const INLINE_SCRIPT = /(?<=<script>).*?(?=<\/script>)/gs;
/**
 * The range of ports for the page. Browsers refuse lower ones, and the system gives higher ones to
 * connections. Such a connection could hold our port at the next start, and the page would find its storage
 * empty.
 */
const PORTS = { first: 11_000, end: 20_000 };
/** The number of ports that are tried, since some are in use or reserved by the system. */
const ATTEMPTS = 20;

/**
 * Serves the built page to this machine, and gives the port. The wanted port is tried first, since the page's
 * storage belongs to its address.
 */
export async function startPageServer(
  folder: string,
  wantedPort = 0,
  /** Requests are answered only after this has settled. */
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
      // The wanted port is in use, so any other port is taken.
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
 * `localhost` stands for two addresses, and a browser may use either. If another program held our port on the
 * other address, it would be trusted as our page. So both are taken, or neither.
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

/**
 * Reads the file at an address. If there is none in the folder, the address is a route of the page, and gives
 * the page itself.
 */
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
    ...(type === TYPES['.html'] && { 'Content-Security-Policy': policyFor(String(body)), ...NO_LOOKUPS }),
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
