import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import {
  Agent,
  createServer,
  request as httpRequest,
  type IncomingMessage,
  type RequestOptions,
  type ServerResponse,
} from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';
import tls, { type SecureContext } from 'node:tls';
import { reasonOf } from '../../common/tell_failure';
import { startThread } from '../../common/thread';
import { hostOf, portOf } from '../../common/url_target';
import type { Dial } from '../types';
import type { OwnCertificate } from './certificate_thread';

/** What a TLS connection begins with. */
const HANDSHAKE = 0x16;
const NEEDS_LOGIN = { 'Proxy-Authenticate': 'Basic realm="view"' };

const TEXT = 'text/plain; charset=utf-8';

interface Road {
  dial: Dial;
  agent: Agent;
}

export interface ViewLogin {
  username: string;
  password: string;
}

/**
 * Stands between the views and every network. Each view has a login of its own, by which its requests are told from
 * those of other views, and from those of anybody else on this machine.
 */
export class ViewProxy {
  private readonly roads = new Map<string, Road>();

  /** Made while the first view opens. */
  private readonly secrets = makeSecrets();

  private constructor(readonly port: number) {}

  static async open(): Promise<ViewProxy> {
    // A file on its way to a panel takes its time.
    const server = createServer({ requestTimeout: 0 });
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    const proxy = new ViewProxy((server.address() as AddressInfo).port);
    server.on('request', (request, response) => void proxy.forward(request, response));
    server.on('connect', (request, socket, head) => void proxy.tunnel(request, socket, head));
    return proxy;
  }

  /** Gives the view's login, and the way to end it. */
  admit(dial: Dial): { login: ViewLogin; end(): void } {
    const login = { username: 'view', password: randomBytes(32).toString('hex') };
    const header = `Basic ${Buffer.from(`${login.username}:${login.password}`).toString('base64')}`;
    const road = { dial, agent: new DialingAgent(dial) };
    this.roads.set(header, road);
    const end = () => {
      this.roads.delete(header);
      road.agent.destroy();
    };
    return { login, end };
  }

  private roadOf({ headers }: IncomingMessage): Road | undefined {
    return this.roads.get(headers['proxy-authorization'] ?? '');
  }

  /** A request without TLS names its whole address. */
  private forward(request: IncomingMessage, response: ServerResponse): void {
    const road = this.roadOf(request);
    if (!road || !URL.canParse(request.url ?? '')) return void response.writeHead(407, NEEDS_LOGIN).end();
    const { 'proxy-authorization': _login, 'proxy-connection': _connection, ...headers } = request.headers;
    const passed = httpRequest(request.url ?? '', {
      method: request.method,
      headers,
      agent: road.agent,
      // A browser would take answers that are a little wrong, so that nobody has mended them.
      insecureHTTPParser: true,
    });
    // One that has been opened through a further proxy rests, and Node's client waits for it.
    passed.once('socket', (socket) => socket.resume());
    passed.once('response', (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
      pipeline(answer, response, () => {});
    });
    passed.once('error', (error) => {
      // The browser asks again when a connection that was used before has ended, as it does without a proxy.
      if (response.headersSent || passed.reusedSocket) response.destroy();
      else response.writeHead(502, { 'Content-Type': TEXT }).end(reasonOf(error));
    });
    response.once('close', () => passed.destroy());
    pipeline(request, passed, () => {});
  }

  /** Whether what comes through is secured shows only once it comes, which the browser waits to be told. */
  private async tunnel(request: IncomingMessage, browser: Duplex, head: Buffer): Promise<void> {
    browser.on('error', () => {});
    const road = this.roadOf(request);
    if (!road || !URL.canParse(`http://${request.url}`)) {
      const login = Object.entries(NEEDS_LOGIN).map((header) => `${header.join(': ')}\r\n`);
      browser.end(`HTTP/1.1 407 Proxy Authentication Required\r\n${login.join('')}\r\n`);
      return;
    }
    const address = new URL(`http://${request.url}`);
    const target = { host: hostOf(address), port: portOf(address) };
    const secrets = await this.secrets;
    browser.write('HTTP/1.1 200 Connection established\r\n\r\n');
    if (head.length > 0) browser.unshift(head);
    const first = await firstBytes(browser);
    if (!first) return void browser.destroy();
    const isSecure = first[0] === HANDSHAKE;
    const plain = isSecure ? endTls(browser, secrets) : browser;
    try {
      const site = await road.dial({ ...target, isSecure });
      pipeline(plain, site, plain, () => {});
    } catch (error) {
      // Only an answer to a question is shown.
      if (await firstBytes(plain)) plain.end(failurePage(reasonOf(error)));
      else plain.destroy();
    }
  }
}

/**
 * The site's certificate is checked on the connection that carries the login, which is ours; so the browser's own
 * ends here.
 */
function endTls(browser: Duplex, secureContext: SecureContext): Duplex {
  const options = { isServer: true, secureContext, ALPNProtocols: ['http/1.1'] };
  return new tls.TLSSocket(browser as Socket, options).on('error', () => {});
}

async function makeSecrets(): Promise<SecureContext> {
  const thread = startThread('certificate_thread');
  const [secrets] = await once(thread, 'message');
  return tls.createSecureContext(secrets as OwnCertificate);
}

/** Puts them back; nothing for a stream that has ended. */
async function firstBytes(stream: Duplex): Promise<Buffer | null> {
  await Promise.race([once(stream, 'readable'), once(stream, 'close')]).catch(() => {});
  const bytes: Buffer | null = stream.read();
  if (bytes) stream.unshift(bytes);
  return bytes;
}

function failurePage(message: string): string {
  const headers = [
    `Content-Type: ${TEXT}`,
    `Content-Length: ${Buffer.byteLength(message)}`,
    'Connection: close',
  ];
  return ['HTTP/1.1 502 Bad Gateway', ...headers, '', message].join('\r\n');
}

/** Keeps connections for the next request, as the browser would. */
class DialingAgent extends Agent {
  constructor(private readonly dial: Dial) {
    super({ keepAlive: true });
  }

  override createConnection(
    { host, port }: RequestOptions,
    done: (error: Error | null, socket?: Duplex) => void,
  ) {
    const target = { host: String(host).replace(/^\[|\]$/g, ''), port: Number(port), isSecure: false };
    this.dial(target).then((socket) => done(null, socket), done);
    return undefined as never;
  }
}
