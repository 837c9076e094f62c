import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, request as httpRequest, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { type Duplex, pipeline } from 'node:stream';
import tls, { type SecureContext } from 'node:tls';
import type { Dial } from '../types';

/** What a TLS connection begins with. */
const HANDSHAKE = 0x16;
const NEEDS_LOGIN = { 'Proxy-Authenticate': 'Basic realm="view"' };

export interface ViewLogin {
  username: string;
  password: string;
}

/**
 * Stands between the views and every network. Each view has a login of its own, by which its requests are told from
 * those of other views, and from those of anybody else on this machine.
 */
export class ViewProxy {
  private readonly dials = new Map<string, Dial>();

  private constructor(
    readonly port: number,
    private readonly secrets: SecureContext,
  ) {}

  static async open(): Promise<ViewProxy> {
    const server = createServer();
    const [secrets] = await Promise.all([
      makeSecrets(),
      once(server.listen(0, '127.0.0.1').unref(), 'listening'),
    ]);
    const proxy = new ViewProxy((server.address() as AddressInfo).port, secrets);
    server.on('request', (request, response) => void proxy.forward(request, response));
    server.on('connect', (request, socket, head) => void proxy.tunnel(request, socket, head));
    return proxy;
  }

  /** Gives the view's login, and the way to end it. */
  admit(dial: Dial): { login: ViewLogin; end(): void } {
    const login = { username: 'view', password: randomBytes(32).toString('hex') };
    const header = `Basic ${Buffer.from(`${login.username}:${login.password}`).toString('base64')}`;
    this.dials.set(header, dial);
    return { login, end: () => this.dials.delete(header) };
  }

  private dialOf({ headers }: IncomingMessage): Dial | undefined {
    return this.dials.get(headers['proxy-authorization'] ?? '');
  }

  /** A request without TLS names its whole address. */
  private async forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const dial = this.dialOf(request);
    if (!dial) return void response.writeHead(407, NEEDS_LOGIN).end();
    try {
      const address = new URL(request.url ?? '');
      const socket = await dial({ host: hostOf(address), port: Number(address.port || 80), isSecure: false });
      response.once('close', () => socket.destroy());
      const { 'proxy-authorization': _login, 'proxy-connection': _connection, ...headers } = request.headers;
      const passed = httpRequest({
        method: request.method,
        path: address.pathname + address.search,
        headers: { ...headers, connection: 'close' },
        createConnection: () => socket,
      });
      passed.once('response', (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.rawHeaders);
        pipeline(answer, response, () => {});
      });
      passed.once('error', (error) => tellFailure(response, error));
      pipeline(request, passed, () => {});
    } catch (error) {
      tellFailure(response, error);
    }
  }

  /** Whether what comes through is secured shows only once it comes, which the browser waits to be told. */
  private async tunnel(request: IncomingMessage, browser: Duplex, head: Buffer): Promise<void> {
    browser.on('error', () => {});
    const dial = this.dialOf(request);
    if (!dial) {
      const [[name, value] = []] = Object.entries(NEEDS_LOGIN);
      return void browser.end(`HTTP/1.1 407 Proxy Authentication Required\r\n${name}: ${value}\r\n\r\n`);
    }
    const address = new URL(`http://${request.url}`);
    const target = { host: hostOf(address), port: Number(address.port || 80) };
    browser.write('HTTP/1.1 200 Connection established\r\n\r\n');
    if (head.length > 0) browser.unshift(head);
    try {
      const [first] = (await once(browser, 'readable').then(() => [browser.read()])) as [Buffer | null];
      if (!first) return void browser.destroy();
      browser.unshift(first);
      const isSecure = first[0] === HANDSHAKE;
      const site = await dial({ ...target, isSecure });
      const plain = isSecure ? this.endTls(browser) : browser;
      pipeline(plain, site, plain, () => {});
    } catch {
      browser.destroy();
    }
  }

  /**
   * The site's certificate is checked on the connection that carries the login, which is ours; so the browser's own
   * ends here.
   */
  private endTls(browser: Duplex): Duplex {
    return new tls.TLSSocket(browser as never, {
      isServer: true,
      secureContext: this.secrets,
      ALPNProtocols: ['http/1.1'],
    });
  }
}

async function makeSecrets(): Promise<SecureContext> {
  const { default: selfsigned } = await import('selfsigned');
  const made = await selfsigned.generate([{ name: 'commonName', value: 'view' }], { keyType: 'ec' });
  return tls.createSecureContext({ key: made.private, cert: made.cert });
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');

function tellFailure(response: ServerResponse, error: unknown): void {
  if (response.headersSent) return void response.destroy();
  response.writeHead(502, { 'Content-Type': 'text/plain; charset=utf-8' });
  response.end(error instanceof Error ? error.message : String(error));
}
