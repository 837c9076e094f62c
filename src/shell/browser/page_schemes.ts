import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { SchemeHooks, SchemeRequest } from '../types';
import type { PausedRequest } from './page_requests';
import type { DevToolsSession } from './pipe';

type Answer = (incoming: IncomingMessage, outgoing: ServerResponse) => void;

/**
 * Answers the page's requests for addresses with the program's own schemes. The browser doesn't know these,
 * but it can send such a request to another address without the page noticing. It goes to a server in this
 * process, which can stream the answer.
 */
export class PageSchemes {
  private readonly hooks = new Map<string, SchemeHooks>();
  /** The answers that wait for their request, by a key that is valid for just one. */
  private readonly answers = new Map<string, Answer>();
  private port: Promise<number> | undefined;

  intercept(scheme: string, hooks: SchemeHooks): void {
    this.hooks.set(scheme, hooks);
  }

  /** Patterns for the requests that the browser has to pause. */
  patterns(): { urlPattern: string }[] {
    return [...this.hooks.keys()].map((scheme) => ({ urlPattern: `${scheme}://*` }));
  }

  async answer(
    page: DevToolsSession,
    contentsId: number,
    { requestId, request, resourceType }: PausedRequest,
  ): Promise<void> {
    const hooks = this.hooks.get(new URL(request.url).protocol.slice(0, -1));
    const asked: SchemeRequest = { ...request, contentsId, resourceType: resourceType.toLowerCase() };
    const headers = hooks?.beforeRequest(asked) ? hooks.beforeHeaders(asked) : null;
    if (!hooks || !headers) {
      await page.attempt('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      return;
    }
    const key = randomBytes(32).toString('hex');
    this.answers.set(
      key,
      (incoming, outgoing) => void respond(hooks, { ...asked, headers }, incoming, outgoing),
    );
    this.port ??= this.listen();
    const url = `http://127.0.0.1:${await this.port}/${key}`;
    await page.attempt('Fetch.continueRequest', { requestId, url });
  }

  private async listen(): Promise<number> {
    const server = createServer((incoming, outgoing) => {
      const key = incoming.url?.slice(1) ?? '';
      const answer = this.answers.get(key);
      this.answers.delete(key);
      if (answer) answer(incoming, outgoing);
      else outgoing.writeHead(404).end();
    });
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    return (server.address() as AddressInfo).port;
  }
}

/**
 * Answers the request that the hooks have approved. `incoming` is the same request, redirected to this
 * server.
 */
async function respond(
  hooks: SchemeHooks,
  { url, method, headers }: SchemeRequest,
  incoming: IncomingMessage,
  outgoing: ServerResponse,
): Promise<void> {
  const abandoned = new AbortController();
  outgoing.once('close', () => abandoned.abort());
  try {
    const response = await hooks.respond(new Request(url, { method, headers, signal: abandoned.signal }));
    outgoing.writeHead(response.status, Object.fromEntries(response.headers));
    if (response.body) await pipeline(Readable.fromWeb(response.body as never), outgoing);
    else outgoing.end();
  } catch {
    // The page no longer waits, or the body broke off. In both cases the closed connection tells the browser.
    outgoing.destroy();
    incoming.destroy();
  }
}
