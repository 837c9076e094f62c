import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { PageSocket } from '../../src/shell/browser/page_socket';
import type { ShellFrame } from '../../src/shell/types';
import { type BareWindow, openBareWindow } from './bare_window';

let window: BareWindow;
/** What the program hears, in order. */
const heard: string[] = [];
let caller: ShellFrame | null = null;

beforeAll(async () => {
  const socket = new PageSocket();
  socket.handle('Test:call', ({ senderFrame }, word) => {
    caller = senderFrame;
    heard.push(`call ${word}`);
  });
  window = await openBareWindow("<!doctype html><script>test.call('first')</script>", socket, (contents) => {
    contents.on('navigation-started', ({ sameDocument }) => sameDocument || heard.push('started'));
    contents.on('committed', () => heard.push('committed'));
    contents.on('navigated-in-page', () => heard.push('moved'));
    contents.on('renderer-gone', () => heard.push('gone'));
    contents.on('unload-vetoed', () => heard.push('vetoed'));
    contents.on('destroyed', () => heard.push('destroyed'));
  });
});
afterAll(() => window.close());
beforeEach(async () => {
  // The page's own call may still be on its way after a load.
  await window.evaluate("test.call('ready')");
  heard.length = 0;
});

test('a document is announced once the last one has let go, and speaks once it is in place', async () => {
  const { contents, evaluate } = window;
  const first = contents.mainFrame;
  expect(caller).toBe(first);
  await evaluate('guard = (event) => event.preventDefault(); addEventListener("beforeunload", guard); 0');
  contents.reload();
  await expect.poll(() => heard).toEqual(['vetoed']);
  await evaluate('removeEventListener("beforeunload", guard); history.pushState(null, "", "#/terminal"); 0');
  await expect.poll(() => heard).toEqual(['vetoed', 'moved']);
  expect(contents.mainFrame).toBe(first);
  expect(first.url).toMatch(/#\/terminal$/);
  contents.reload();
  await expect.poll(() => heard.slice(2)).toEqual(['started', 'committed', 'call first']);
  expect(caller).toBe(contents.mainFrame);
  expect(caller).not.toBe(first);
});

test('a frame inside the page gets nothing, and its requests go unheard', async () => {
  const inside = await window.evaluate(`new Promise((done) => {
    const frame = document.createElement('iframe');
    frame.onload = () => {
      const { __kvBridge: ask, ...globals } = frame.contentWindow;
      ask?.('connect');
      ask?.('close-held');
      done(['test', 'utils', 'ssh_callbacks', '__kvConnect'].filter((name) => name in frame.contentWindow));
    };
    frame.src = '/frame';
    document.body.append(frame);
  })`);
  expect(inside).toEqual([]);
  await window.evaluate("test.call('still here')");
  expect(heard).toContain('call still here');
});

test('a page that crashes comes back by itself, and one that hangs can still be closed', async () => {
  void window.page.attempt('Page.crash');
  await expect.poll(() => heard, { timeout: 10_000 }).toEqual(['gone', 'started', 'committed', 'call first']);
  void window.page.attempt('Runtime.evaluate', { expression: 'for (;;);' });
  expect(await window.contents.close()).toBe(true);
  expect(heard.at(-1)).toBe('destroyed');
});
