/** Small proxy servers for tests. Each notes what it was asked for, as "host:port". */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer as createHttpServer, type Server as HttpServer } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { type AddressInfo, connect, createServer, isIP, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';

export interface TestProxy {
  host: string;
  port: number;
  targets: string[];
  /** Also cuts what runs through it. */
  close(): Promise<void>;
}

export interface Login {
  username: string;
  password: string;
}

export interface ProxyOptions {
  /** Asked of every client when given. */
  login?: Login;
  /** Host names that only the proxy can resolve. */
  names?: Record<string, string>;
}

/**
 * These numbers go over the wire as single bytes in the SOCKS5 handshake, so both sides must agree
 * on them exactly.
 */
const SOCKS = 5;
const NO_LOGIN = 0;
const BY_PASSWORD = 2;
const NOTHING_ACCEPTABLE = 0xff;
const ADDRESS_KIND = { ipv4: 1, name: 3, ipv6: 4 };

export async function startSocksProxy(options: ProxyOptions = {}): Promise<TestProxy> {
  const targets: string[] = [];
  const server = createServer((client) => {
    // A socket that emits an error without a listener would throw and take the test process down,
    // so a client that breaks off is simply dropped.
    client.on('error', () => client.destroy());
    serveSocks(client, options, targets).catch(() => client.destroy());
  });
  return listen(server, targets);
}

/**
 * The protocol runs strictly in turns: offered methods, chosen method, login if one is required,
 * request, reply. Each `read` takes just the bytes of its step, so leaving one out would shift
 * everything after it. A client that leaves in the middle makes `read` reject, and the caller then
 * destroys the socket.
 */
async function serveSocks(client: Socket, { login, names }: ProxyOptions, targets: string[]): Promise<void> {
  const read = reader(client);
  const [, count = 0] = await read(2);
  const offered = await read(count);
  const method = login ? BY_PASSWORD : NO_LOGIN;
  if (!offered.includes(method)) return void client.end(Buffer.from([SOCKS, NOTHING_ACCEPTABLE]));
  client.write(Buffer.from([SOCKS, method]));
  if (login) {
    // The first of the two bytes is the version of the login exchange, the second the length of
    // the name. The password has only its length in front. So 1, 4, "root", 2, "pw" is read in
    // portions of 2, 4, 1 and 2 bytes.
    const username = await read((await read(2))[1] ?? 0);
    const password = await read((await read(1))[0] ?? 0);
    const right = String(username) === login.username && String(password) === login.password;
    client.write(Buffer.from([1, right ? 0 : 1]));
    if (!right) return void client.end();
  }
  // Version, command and a reserved byte come before the kind of address, and only the kind
  // matters here.
  const [, , , kind] = await read(4);
  const host = await readAddress(kind, read);
  const port = (await read(2)).readUInt16BE();
  // The zeros after the address kind 1 are four bytes of IPv4 address and two of port. They must
  // be there, because a client reads the reply at its full length of ten bytes.
  const reply = (code: number) => client.write(Buffer.from([SOCKS, code, 0, 1, 0, 0, 0, 0, 0, 0]));
  tunnel(client, host, port, { names, targets, opened: () => reply(0), refused: () => reply(5) });
}

async function readAddress(kind: number | undefined, read: (length: number) => Promise<Buffer>) {
  if (kind === ADDRESS_KIND.ipv4) return (await read(4)).join('.');
  if (kind === ADDRESS_KIND.name) return String(await read((await read(1))[0] ?? 0));
  const bytes = await read(16);
  // Eight groups of two bytes each, in hex and without shortening: the address ::1 is noted as
  // "0:0:0:0:0:0:0:1", and a test has to expect that form.
  return Array.from({ length: 8 }, (_, at) => bytes.readUInt16BE(at * 2).toString(16)).join(':');
}

export async function startHttpProxy(options: ProxyOptions & { answer?: string } = {}): Promise<TestProxy> {
  const targets: string[] = [];
  return listen(serveConnect(createHttpServer(), options, targets), targets);
}

/** Its certificate is for "localhost" and signed by itself. */
export async function startHttpsProxy(
  options: ProxyOptions & { answer?: string } = {},
): Promise<TestProxy & { certificate: string }> {
  const { key, certificate } = makeCertificate();
  const targets: string[] = [];
  // As strict servers do.
  const SNICallback = (name: string, done: (error: Error | null) => void) =>
    done(isIP(name) ? new Error('An address is no name.') : null);
  const server = serveConnect(createHttpsServer({ key, cert: certificate, SNICallback }), options, targets);
  return { ...(await listen(server, targets)), host: 'localhost', certificate };
}

/** For "localhost", and signed by itself. */
export function makeCertificate(): { key: string; certificate: string } {
  const folder = mkdtempSync(join(tmpdir(), 'kv-proxy-'));
  const [keyFile, certificateFile] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  // With `-nodes` the key is written without a passphrase, so the server can load it as it is.
  const request = ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes'];
  const names = ['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost'];
  execFileSync('openssl', [...request, ...names, '-keyout', keyFile, '-out', certificateFile], {
    stdio: 'ignore',
  });
  const made = { key: readFileSync(keyFile, 'utf8'), certificate: readFileSync(certificateFile, 'utf8') };
  rmSync(folder, { recursive: true });
  return made;
}

function serveConnect<S extends HttpServer>(
  server: S,
  {
    login,
    names,
    answer = 'HTTP/1.1 200 Connection established\r\n\r\n',
  }: ProxyOptions & { answer?: string },
  targets: string[],
): S {
  // Stays undefined without a login, and the check below is then skipped.
  const wanted = login && `Basic ${Buffer.from(`${login.username}:${login.password}`).toString('base64')}`;
  server.on('connect', (request, client) => {
    client.on('error', () => client.destroy());
    if (wanted && request.headers['proxy-authorization'] !== wanted) {
      client.end('HTTP/1.1 407 Proxy Authentication Required\r\n\r\n');
      return;
    }
    // A CONNECT request carries only "host:port", which needs a scheme to be parsed as a URL. The
    // parser drops the default port of that scheme: "example.org:80" gives an empty port, and the
    // 80 is put back in the next line.
    const target = new URL(`http://${request.url}`);
    tunnel(client, target.hostname, Number(target.port || 80), {
      names,
      targets,
      opened: () => client.write(answer),
      refused: () => client.write('HTTP/1.1 502 Bad Gateway\r\n\r\n'),
    });
  });
  return server;
}

interface Tunnel {
  names: Record<string, string> | undefined;
  targets: string[];
  opened(): void;
  refused(): void;
}

function tunnel(client: Duplex, host: string, port: number, { names, targets, opened, refused }: Tunnel) {
  // Noted before connecting and under the name the client used, so a refused target is listed too,
  // and a name from `names` appears unresolved.
  targets.push(`${host}:${port}`);
  const target = connect(port, names?.[host] ?? host, () => {
    opened();
    // Piping begins only after `opened` has written the reply, otherwise bytes of the target could
    // reach the client ahead of it. `pipe` returns its destination, so the chain joins both
    // directions.
    client.pipe(target).pipe(client);
  });
  target.once('error', () => {
    refused();
    client.end();
  });
  // What it has sent by then still arrives.
  client.on('close', () => target.destroySoon());
}

/** Takes an exact number of bytes at a time and leaves what follows in the stream. */
function reader(socket: Socket): (length: number) => Promise<Buffer> {
  return async (length) => {
    for (;;) {
      // `read` gives null until that many bytes have arrived, and the loop then waits for more. It
      // gives null for a length of 0 as well, so an empty field is answered here instead of
      // waiting for bytes that may not come.
      const bytes: Buffer | null = length === 0 ? Buffer.alloc(0) : socket.read(length);
      if (bytes) return bytes;
      await new Promise<void>((ready, fail) => {
        socket.once('readable', ready).once('close', () => fail(new Error('closed')));
      });
    }
  };
}

async function listen(server: Server | HttpServer, targets: string[]): Promise<TestProxy> {
  const clients = new Set<Socket>();
  // Keeps the open sockets, because `close` has to end them itself.
  server.on('connection', (client: Socket) => {
    clients.add(client);
    client.once('close', () => clients.delete(client));
  });
  // Port 0 lets the system pick a free one, so several proxies can run side by side; the real
  // number is known only once the server listens.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    targets,
    async close() {
      // The server stops accepting first, but its callback waits until the last connection has
      // ended. Awaiting it before the clients are destroyed would hang on any open tunnel.
      const closed = new Promise((done) => server.close(done));
      for (const client of clients) client.destroy();
      await closed;
    },
  };
}
