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

/** The first byte of a TLS connection. */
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
 * The proxy between the views and all networks. Each view has a login of its own, which tells its requests
 * from those of other views and of other programs on this machine.
 */
export class ViewProxy {
  private readonly roads = new Map<string, Road>();

  /** The proxy's own certificate, which is created while the first view opens. */
  private readonly secrets = makeSecrets();

  private constructor(readonly port: number) {}

  static async open(): Promise<ViewProxy> {
    // There is no time limit for a request, since a large upload may take long.
    const server = createServer({ requestTimeout: 0 });
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    const proxy = new ViewProxy((server.address() as AddressInfo).port);
    server.on('request', (request, response) => void proxy.forward(request, response));
    server.on('connect', (request, socket, head) => void proxy.tunnel(request, socket, head));
    return proxy;
  }

  /** Creates the login for a view. `end` makes it invalid. */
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

  /** Forwards a request without TLS, which names its whole address. */
  private forward(request: IncomingMessage, response: ServerResponse): void {
    const road = this.roadOf(request);
    if (!road || !URL.canParse(request.url ?? '')) return void response.writeHead(407, NEEDS_LOGIN).end();
    const { 'proxy-authorization': _login, 'proxy-connection': _connection, ...headers } = request.headers;
    const passed = httpRequest(request.url ?? '', {
      method: request.method,
      headers,
      agent: road.agent,
      // Slightly invalid answers are accepted, too: browsers accept them, so nobody has corrected those
      // servers.
      insecureHTTPParser: true,
    });
    // A socket that comes through another proxy is paused, and Node's client doesn't resume it.
    passed.once('socket', (socket) => socket.resume());
    passed.once('response', (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
      pipeline(answer, response, () => {});
    });
    passed.once('error', (error) => {
      // If a reused connection has ended, the browser's own connection is closed, too: the browser then
      // repeats the request, as it does without a proxy.
      if (response.headersSent || passed.reusedSocket) response.destroy();
      else response.writeHead(502, { 'Content-Type': TEXT }).end(reasonOf(error));
    });
    response.once('close', () => passed.destroy());
    pipeline(request, passed, () => {});
  }

  /**
   * Connects the browser to a host and port. Whether the connection uses TLS shows only in its first bytes,
   * which the browser sends after it was told that the connection stands.
   */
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
      // The error page is sent only if the browser has sent a request, since otherwise nobody would see it.
      if (await firstBytes(plain)) plain.end(failurePage(reasonOf(error)));
      else plain.destroy();
    }
  }
}

/**
 * Ends the browser's TLS connection here. The proxy makes its own connection to the site, which carries the
 * login, and checks the site's certificate there.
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

/** Reads the first bytes of a stream and puts them back; null when the stream has ended. */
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

/** An HTTP agent that connects by `dial`, and keeps connections for further requests, as a browser does. */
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
