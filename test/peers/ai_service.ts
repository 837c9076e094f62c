/** Answers like a vendor of AI models, or like a server that fails; each test says how. */
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';

export class AiService {
  readonly requests: IncomingMessage[] = [];
  answer: RequestListener = (_, response) => response.end('{}');
  private readonly server: Server;

  constructor(certificate?: { key: string; certificate: string }) {
    const listener: RequestListener = (request, response) => {
      this.requests.push(request);
      this.answer(request, response);
    };
    this.server = certificate
      ? createSecureServer({ key: certificate.key, cert: certificate.certificate }, listener)
      : createServer(listener);
  }

  async listen(port = 0): Promise<number> {
    await new Promise<void>((listening) => this.server.listen(port, '127.0.0.1', listening));
    return (this.server.address() as AddressInfo).port;
  }

  /** A status and a JSON value, or text as it stands. */
  say(status: number, body: unknown, headers: Record<string, string> = {}): void {
    const content = typeof body === 'string' ? body : JSON.stringify(body);
    this.answer = (_, response) => response.writeHead(status, headers).end(content);
  }

  close(): void {
    this.server.closeAllConnections();
    this.server.close();
  }
}
