/*
 * Checks `PageSchemes` on a browser launched directly, without the program around it. The setup
 * starts a display, registers the hooks, serves a small page and takes control of it over the
 * browser's pipe; only then does `watch` bind the schemes to that page. The test loads images by
 * script through `evaluate` and compares what the page saw with what the hooks noted in `asked`
 * and `handled`.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type Browser, launchBrowser, takePage } from '../../src/shell/browser/launch';
import { PageSchemes } from '../../src/shell/browser/page_schemes';
import type { DevToolsSession } from '../../src/shell/browser/pipe';
import type { SchemeRequest } from '../../src/shell/types';
import { type Display, openDisplay } from './program';

const profile = mkdtempSync(join(tmpdir(), 'kv-schemes-'));
const server = createServer((_request, response) => response.end('<!doctype html><title>page</title>'));
let display: Display;
let browser: Browser;
let page: DevToolsSession;
const schemes = new PageSchemes();
const asked: SchemeRequest[] = [];
const handled: [url: string, ticket: string | null][] = [];

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30">';
const STREAMED = 64;

beforeAll(async () => {
  display = await openDisplay();
  // `launchBrowser` is given no display, so it has to find this one in the environment.
  vi.stubEnv('DISPLAY', display.name);
  schemes.intercept('kv-local-preview', {
    beforeRequest: (request) => {
      asked.push(request);
      return !request.url.endsWith('/refused');
    },
    beforeHeaders: ({ headers }) => ({ ...headers, 'X-Ticket': 'one' }),
    async respond(request) {
      handled.push([request.url, request.headers.get('X-Ticket')]);
      // Far more than a pipe holds, so that only a body that is streamed can pass.
      const parts = [PICTURE, ...Array<string>(STREAMED).fill(`<!--${'x'.repeat(65_536)}-->`), '</svg>'];
      // A part is handed over only when the reader asks for more, so the 4 MB never wait in the
      // stream all at once.
      const body = new ReadableStream({
        pull(controller) {
          const part = parts.shift();
          if (part === undefined) controller.close();
          else controller.enqueue(new TextEncoder().encode(part));
        },
      });
      return new Response(body, { headers: { 'Content-Type': 'image/svg+xml' } });
    },
  });
  await once(server.listen(0, 'localhost'), 'listening');
  const address = `http://localhost:${(server.address() as AddressInfo).port}/`;
  browser = await launchBrowser({ profile, address, width: 800, height: 600 });
  page = await takePage(browser.pipe, () => {});
  // The 7 is an arbitrary id that must come back as `contentsId` in each noted request.
  await schemes.watch(page, 7);
});
afterAll(async () => {
  // The wait for the event begins before the kill, as a pipe that closed earlier would leave it
  // waiting for ever.
  const closed = once(browser.pipe, 'closed');
  process.kill(browser.pid, 'SIGKILL');
  await closed;
  server.close();
  display.close();
  // Files may still be changing just after the kill, so the removal is tried again when the folder
  // is busy or not yet empty.
  rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
});

async function evaluate(expression: string): Promise<unknown> {
  // `awaitPromise` holds the answer back until the promise from `load` is settled; without it the
  // value would describe the promise, not the image. When the attempt gives no answer, the result
  // is undefined.
  const answer = await page.attempt<{ result: { value: unknown } }>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
  });
  return answer?.result.value;
}

const load = (address: string) =>
  evaluate(`new Promise((done) => {
    const image = new Image();
    image.onload = () => done(image.naturalWidth + 'x' + image.naturalHeight);
    image.onerror = () => done('failed');
    image.src = ${JSON.stringify(address)};
  })`);

test('an image under our own scheme passes the hooks and is streamed to the page', async () => {
  // An image asked for before the page has loaded could be lost with the document that the page
  // replaces.
  await expect.poll(() => evaluate('document.title'), { timeout: 10_000 }).toBe('page');
  expect(await load('kv-local-preview://resource/one')).toBe('40x30');
  expect(asked).toMatchObject([
    { url: 'kv-local-preview://resource/one', method: 'GET', contentsId: 7, resourceType: 'image' },
  ]);
  expect(handled).toEqual([['kv-local-preview://resource/one', 'one']]);
  expect(await load('kv-local-preview://resource/refused')).toBe('failed');
  // The refused address was asked about but not answered, so the count stays at one.
  expect(handled).toHaveLength(1);
});
