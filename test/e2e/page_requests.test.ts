/*
 * Runs `watchRequests` on a bare window and checks two paths that a request can take. An address
 * under the `kv-local-preview` scheme goes through the hooks of `Gate`, which can refuse it, add a
 * header and answer it with a streamed body. A request to the page's own origin goes to a server
 * that drops the connection the first time it sees a path. Both tests judge by whether an image
 * loads, and with what size.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { watchRequests } from '../../src/shell/browser/page_requests';
import { PageSchemes } from '../../src/shell/browser/page_schemes';
import type { SchemeHooks, SchemeRequest } from '../../src/shell/types';
import { type BareWindow, openBareWindow } from './bare_window';

let window: BareWindow;
const schemes = new PageSchemes();
const asked: SchemeRequest[] = [];
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30">';
const STREAMED = 64;

class Gate implements SchemeHooks {
  readonly handled: [url: string, ticket: string | null][] = [];

  beforeRequest(request: SchemeRequest): boolean {
    asked.push(request);
    // False refuses the request, which then never reaches `respond`, though `asked` has already
    // noted it.
    return !request.url.endsWith('/refused');
  }

  beforeHeaders({ headers }: SchemeRequest): Record<string, string> {
    return { ...headers, 'X-Ticket': 'one' };
  }

  async respond(request: Request): Promise<Response> {
    this.handled.push([request.url, request.headers.get('X-Ticket')]);
    // Far more than a pipe holds, so that only a body that is streamed can pass.
    const parts = [PICTURE, ...Array<string>(STREAMED).fill(`<!--${'x'.repeat(65_536)}-->`), '</svg>'];
    // `pull` hands over one part at a time. The 64 comments of 65,536 characters make over 4 MB,
    // and the closing tag comes last, so a body cut short is no valid picture.
    const body = new ReadableStream({
      pull(controller) {
        const part = parts.shift();
        if (part === undefined) controller.close();
        else controller.enqueue(new TextEncoder().encode(part));
      },
    });
    return new Response(body, { headers: { 'Content-Type': 'image/svg+xml' } });
  }
}

const gate = new Gate();

/** Breaks off whatever is asked for the first time. */
const known = new Set<string | undefined>();
/**
 * The path is noted after the choice, so its first request loses the connection and every later
 * one gets the picture.
 */
const moody = createServer((request, response) => {
  if (known.has(request.url))
    response.writeHead(200, { 'Content-Type': 'image/svg+xml' }).end(`${PICTURE}</svg>`);
  else request.socket.destroy();
  known.add(request.url);
});

beforeAll(async () => {
  // The server must listen before the window opens, because `moodyOrigin` reads the port that the
  // system has picked.
  await once(moody.listen(0, '127.0.0.1'), 'listening');
  schemes.intercept('kv-local-preview', gate);
  window = await openBareWindow('<!doctype html>', undefined, (_contents, page) =>
    watchRequests(page, { origin: moodyOrigin(), contentsId: 7, schemes }),
  );
});
afterAll(async () => {
  await window.close();
  moody.close();
});

const moodyOrigin = () => `http://localhost:${(moody.address() as AddressInfo).port}`;

const load = (address: string) =>
  window.evaluate<string>(`new Promise((done) => {
    const image = new Image();
    image.onload = () => done(image.naturalWidth + 'x' + image.naturalHeight);
    image.onerror = () => done('failed');
    image.src = ${JSON.stringify(address)};
  })`);

test('an image under our own scheme passes the hooks and is streamed to the page', async () => {
  expect(await load('kv-local-preview://resource/one')).toBe('40x30');
  // The lists must match in length too, so exactly one request has passed the hooks by now.
  expect(asked).toMatchObject([
    { url: 'kv-local-preview://resource/one', method: 'GET', contentsId: 7, resourceType: 'image' },
  ]);
  expect(gate.handled).toEqual([['kv-local-preview://resource/one', 'one']]);
  expect(await load('kv-local-preview://resource/refused')).toBe('failed');
  expect(gate.handled).toHaveLength(1);
});

test("a request to the page's own server that breaks off is answered all the same", async () => {
  // The page asks once and that request is broken off, so the picture can only come from a
  // repeated request.
  expect(await load(`${moodyOrigin()}/picture`)).toBe('40x30');
  expect(await load(`${moodyOrigin()}/picture`)).toBe('40x30');
});
