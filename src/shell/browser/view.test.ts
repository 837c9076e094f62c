/*
 * Checks that a view reports the newest address when a navigation event follows right behind the
 * browser's answer. In-memory streams take the place of the debugging pipe, so the test sets the
 * order of the messages.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import type { SystemView } from '../system/window';
import { DevToolsPipe } from './pipe';
import { BrowserView } from './view';

test.each([
  ['goes on', 'Page.frameNavigated'],
  ['is written by another', 'Page.documentOpened'],
])('a page that %s while it is asked for its address has the new one', async (_, method) => {
  const [output, input] = [new PassThrough(), new PassThrough()];
  const page = new DevToolsPipe(output, input, () => {}).openSession('session', 'frame');
  const view = new BrowserView(page, {} as SystemView, { x: 0, y: 0, width: 800, height: 600 });
  const addresses: string[] = [];
  view.on('moved', (address) => addresses.push(address));
  const telling = view.tellAddress();
  // Only the `Page.getFrameTree` request has been written so far, so the buffer holds a single
  // JSON message, whose id the answer below must repeat.
  const { id } = JSON.parse(String(output.read()).replace('\0', ''));
  const told = [
    { id, result: { frameTree: { frame: { url: 'about:blank' } } } },
    { method, params: { frame: { url: 'https://panel.test/link' } } },
  ];
  // A busy program reads both messages at once.
  input.write(told.map((message) => `${JSON.stringify({ ...message, sessionId: 'session' })}\0`).join(''));
  await telling;
  // If the answer were noted after the event, `about:blank` would come last here.
  expect(addresses.at(-1)).toBe('https://panel.test/link');
});
