/** A panel server: it checks who asks, lets in only whom it knows, and has a web console behind a login. */
import { createDecipheriv, createHash, randomBytes, X509Certificate } from 'node:crypto';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { WebSocketServer } from 'ws';
import { buildSettings } from '../../src/common/build_settings';
import { makeCertificate } from './proxies';

export interface PanelOptions {
  secure?: boolean;
  /** One that listened before, to stand in its place. */
  port?: number;
  /**
   * Its first 32 characters serve as the AES key, so a shorter one makes every request fail. The
   * default has 40.
   */
  token?: string;
  /** The console's page, instead of a small one that shows whether it is logged in. */
  page?: string;
}

export interface TestPanel {
  url: string;
  /** What a person enters. */
  key: string;
  token: string;
  /** The fingerprint of its certificate; empty without TLS. */
  certificate: string;
  /** Whether it knows the address that requests come from. */
  isBound: boolean;
  /** Every request of the program: its endpoint and body. */
  asked: [endpoint: string, body: Record<string, unknown>][];
  /** Every path that the console's pages have asked for. */
  visited: string[];
  /** A path that logs in once. */
  enter(): string;
  /** Instead of an endpoint's own answer, where a text goes out as it stands, or instead of a path's. */
  answers: Record<string, (response: ServerResponse) => unknown>;
  close(): Promise<void>;
}

/**
 * 3 of 8 is 37.5 percent, given here rounded to 38; 1536 bytes are 1.5 KiB and 1048576 are 1 MiB.
 */
export const FIGURES = {
  cpu: { usedPct: 12, cores: 4, GHz: 2.5 },
  mem: { used: 3, total: 8, usedPct: 38 },
  disk: { used: 20, total: 100, usedPct: 20 },
  network: { txBytes: 1536, rxBytes: 1048576 },
  loads: [0.1, 0.2, 0.3],
  sys: { platform: 'debian', platformVersion: '12', kernel: '6.1', runtime: 42, publicIp: '203.0.113.7' },
};

/**
 * Starts the server on the loopback address and resolves once it listens, so `url` holds the real
 * port even when `port` is 0 and the system picks one.
 */
export async function startPanel({
  secure = false,
  port = 0,
  token = randomBytes(20).toString('hex'),
  page = PAGE,
}: PanelOptions = {}): Promise<TestPanel> {
  // Tickets are good for one visit, while a login lasts as long as this panel does. Both are kept
  // in memory, so a panel started later on the same port knows neither.
  const tickets = new Set<string>();
  const logins = new Set<string>();
  const isLoggedIn = ({ headers }: IncomingMessage) =>
    [...logins].some((login) => headers.cookie?.includes(`login=${login}`));

  // `bind` returns nothing, so its reply has a code but no `data`. An endpoint that isn't listed
  // gets the same bare success.
  const endpoints: Record<string, () => unknown> = {
    bind: () => {
      panel.isBound = true;
    },
    tmpUrl: () => panel.enter(),
    sysloads: () => FIGURES,
  };

  // The request is noted before it is judged, so refused ones are in `asked` too. A test's own
  // answer goes ahead of the refusal: a text is sent as it is, any other value as JSON, and
  // `undefined` leads on to the usual reply.
  async function answer(endpoint: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = JSON.parse(await text(request));
    panel.asked.push([endpoint, body]);
    const own = await panel.answers[endpoint]?.(response);
    // A test's answer may have finished or broken off the response by itself, and then nothing
    // more may be written.
    if (response.writableEnded || response.destroyed) return;
    if (typeof own === 'string') return void response.end(own);
    const refusal = refuse(endpoint, body);
    const reply =
      own ?? (refusal ? { code: 1001, message: refusal } : { code: 1000, data: endpoints[endpoint]?.() });
    response.end(JSON.stringify(reply));
  }

  // Returns the message of a refusal, or `undefined` when the request may pass. `bind` needs the
  // panel's key but no earlier binding, since it is what sets `isBound`; every other endpoint
  // needs the binding.
  function refuse(endpoint: string, { tokenCrypt, secretKey }: Record<string, unknown>): string | undefined {
    if (!isFrom(token, String(tokenCrypt)) || (endpoint === 'bind' && secretKey !== panel.key))
      return '密钥无效';
    return endpoint === 'bind' || panel.isBound ? undefined : 'IP 地址未绑定';
  }

  const serve: RequestListener = (request, response) => {
    const path = request.url ?? '/';
    if (path.startsWith('/kvTerm/')) return void answer(path.slice('/kvTerm/'.length), request, response);
    panel.visited.push(path);
    // What the function returns is ignored for a path, so it has to end the response itself.
    if (panel.answers[path]) return void panel.answers[path](response);
    const ticket = path.match(/^\/enter\/(.+)$/)?.[1];
    // `delete` is true only for a ticket that was still there, so checking it also uses it up. A
    // second visit with the same ticket ends in the 404 below.
    if (ticket && tickets.delete(ticket)) {
      const login = randomBytes(8).toString('hex');
      logins.add(login);
      response.writeHead(302, { Location: '/', 'Set-Cookie': `login=${login}; HttpOnly; Path=/` }).end();
    } else if (path === '/') {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
      response.end(isLoggedIn(request) ? page : '<title>Login</title>Please log in');
    } else if (path.startsWith('/script/')) {
      response.writeHead(200, { 'Content-Type': 'text/javascript', 'Cache-Control': 'no-store' }).end(SCRIPT);
    } else if (path === '/file.txt') {
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename="file.txt"' }).end('content');
    } else response.writeHead(404).end('Nothing here');
  };

  const { key, certificate } = secure ? makeCertificate() : { key: '', certificate: '' };
  const server = secure ? createSecureServer({ key, cert: certificate }, serve) : createServer(serve);
  // It has no port of its own: the HTTP server hands over its upgrades, which lets the login be
  // checked before the handshake.
  const echo = new WebSocketServer({ noServer: true });
  server.on('upgrade', (request, socket, head) => {
    panel.visited.push(request.url ?? '/');
    if (!isLoggedIn(request)) return void socket.destroy();
    echo.handleUpgrade(request, socket, head, (stream) =>
      stream.on('message', (data) => stream.send(String(data))),
    );
  });
  // Kept by hand because upgraded sockets are no longer the HTTP server's to close.
  const connections = new Set<Socket>();
  server.on('connection', (socket: Socket) => {
    connections.add(socket);
    socket.once('close', () => connections.delete(socket));
  });
  await new Promise<void>((listening) => server.listen(port, '127.0.0.1', listening));
  const url = `http${secure ? 's' : ''}://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // The handlers above use `panel` before it is declared, which works because they run only when a
  // request comes in.
  const panel: TestPanel = {
    url,
    key: Buffer.from(`${url}|${token}`).toString('base64'),
    token,
    certificate: certificate && new X509Certificate(certificate).fingerprint256,
    isBound: false,
    asked: [],
    visited: [],
    answers: {},
    enter() {
      const ticket = randomBytes(8).toString('hex');
      tickets.add(ticket);
      return `/enter/${ticket}`;
    },
    // `close` stops new connections first but waits for the open ones, so these are destroyed
    // before its end is awaited; an open WebSocket would hold it up otherwise.
    async close() {
      const closed = new Promise((done) => server.close(done));
      for (const connection of connections) connection.destroy();
      await closed;
    },
  };
  return panel;
}

/** Whether the request was made by whoever holds the token. */
function isFrom(token: string, tokenCrypt: string): boolean {
  // Laid out as 12 bytes of nonce, 32 of ciphertext and, from byte 44 on, the tag. GCM keeps the
  // length of the text, and an MD5 digest in hex has 32 characters.
  const bytes = Buffer.from(tokenCrypt, 'base64');
  const digest = createHash('md5')
    .update(token + buildSettings.panelSharedWord)
    .digest('hex');
  try {
    const decipher = createDecipheriv('aes-256-gcm', token.slice(0, 32), bytes.subarray(0, 12));
    decipher.setAuthTag(bytes.subarray(44));
    return (
      `${decipher.update(bytes.subarray(12, 44), undefined, 'utf8')}${decipher.final('utf8')}` === digest
    );
  } catch {
    // `final` throws when the tag doesn't fit, and a malformed or missing text ends here too, so
    // each of these counts as a wrong token.
    return false;
  }
}

/**
 * Nothing but a comment of 10,006 characters: it does nothing when run, yet has a body of some
 * size to load.
 */
const SCRIPT = `/* ${'x'.repeat(10_000)} */`;

/** Says so when it is logged in, and what its script's cookie and its socket have brought. */
const PAGE = `<!doctype html><title>Console</title>
<style>body { font: 16px sans-serif; background: #e8f0ff }</style>
<h1>Logged in</h1>
<p id="visits"></p><p id="socket"></p>
<input id="name" placeholder="name"> <select><option>one<option>two<option>three</select>
<a href="/file.txt">Download</a> <a href="https://example.com/help" target="_blank">Help</a>
<script>
const visits = Number(document.cookie.match(/visits=(\\d+)/)?.[1] ?? 0) + 1;
document.cookie = 'visits=' + visits;
document.querySelector('#visits').textContent = 'visit ' + visits;
const socket = new WebSocket(location.origin.replace('http', 'ws') + '/echo');
socket.onopen = () => socket.send('echo');
socket.onmessage = ({ data }) => { document.querySelector('#socket').textContent = data; };
</script>`;
