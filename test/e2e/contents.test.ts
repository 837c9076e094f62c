/*
 * Drives one bare window and checks what the program hears when documents load, refuse to leave,
 * crash or are replaced by foreign ones. Events of the contents and calls from the page go into
 * one list, whose order the tests compare. The window is shared and the tests build on each
 * other's leavings: the list is emptied before each one, frames are removed after use, and the
 * test that destroys the page has to come last.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { PageSocket } from '../../src/shell/browser/page_socket';
import type { ShellFrame } from '../../src/shell/types';
import { type BareWindow, openBareWindow } from './bare_window';

let window: BareWindow;
/** What the program hears, in order. */
const heard: string[] = [];
/**
 * The frame that the latest call came from, to be compared with the main frame of the moment.
 */
let caller: ShellFrame | null = null;

beforeAll(async () => {
  const socket = new PageSocket();
  socket.handle('Test:call', ({ senderFrame }, word) => {
    caller = senderFrame;
    heard.push(`call ${word}`);
  });
  // The script calls as soon as it runs, so each load of this page ends in `call first`.
  window = await openBareWindow("<!doctype html><script>test.call('first')</script>", socket, (contents) => {
    // Moves within a document are left out here, since they are recorded as `moved`.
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
  // `guard` is undeclared and so becomes a global, which lets a later `evaluate` remove the same
  // function.
  await evaluate('guard = (event) => event.preventDefault(); addEventListener("beforeunload", guard); 0');
  contents.reload();
  // No `started` may appear: a refused reload is not announced at all.
  await expect.poll(() => heard).toEqual(['vetoed']);
  await evaluate('removeEventListener("beforeunload", guard); history.pushState(null, "", "#/terminal"); 0');
  await expect.poll(() => heard).toEqual(['vetoed', 'moved']);
  // `pushState` changes the address but not the document, so the frame object must stay the same
  // with a new `url`. The reload further down must bring a different object.
  expect(contents.mainFrame).toBe(first);
  expect(first.url).toMatch(/#\/terminal$/);
  contents.reload();
  // The first two entries are the veto and the move from above.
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
  // The frame has asked for `close-held` if it could. The page's own connection must have outlived
  // that.
  await window.evaluate("test.call('still here')");
  expect(heard).toContain('call still here');
});

test('what leads the window past its page is no close, and the page has its say', async () => {
  const { contents, page, evaluate, display, opened } = window;
  await evaluate('guard = (event) => event.preventDefault(); addEventListener("beforeunload", guard); 0');
  // This reload comes through the developer tools and not from `contents`, yet it must be heard in
  // the same way. Its result shows in the list, so the answer is not awaited.
  void page.attempt('Page.reload');
  await expect.poll(() => heard).toEqual(['vetoed']);
  await evaluate('removeEventListener("beforeunload", guard); 0');
  void page.attempt('Page.reload');
  await expect.poll(() => heard.slice(1)).toEqual(['started', 'committed', 'call first']);

  // A page of another origin that is about to fill the window as a frame. It tells the top page
  // when the pointer moves over it, and on a click tries to lead the whole window to its own
  // address.
  const site = createServer((_request, response) => {
    response
      .writeHead(200, { 'Content-Type': 'text/html' })
      .end('<body onclick="top.location = location" onmousemove="top.postMessage(0, \'*\')">');
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  await evaluate(`new Promise((done) => {
    isReached = false;
    onmessage = () => { isReached = true; };
    const frame = document.createElement('iframe');
    frame.onload = done;
    frame.src = '${url}';
    frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%';
    document.body.append(frame);
  })`);
  const [id = ''] = (await display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term')).split(
    '\n',
  );
  // A frame that has loaded hears of the pointer only once it is drawn.
  let x = 300;
  const reach = async () => {
    // A pointer that is sent to where it already stands causes no movement, so each try goes one
    // pixel further.
    x += 1;
    await display.run('xdotool', 'mousemove', '--window', id, `${x}`, '300');
    return evaluate('isReached');
  };
  await expect.poll(reach).toBe(true);
  await display.run('xdotool', 'click', '1');
  // The click asked for the top window to be led away. The address has to turn up among the opened
  // ones instead, with the page left in place.
  await expect.poll(() => opened).toEqual([url]);
  // A new window must not freeze the page that it comes from.
  await evaluate(
    `document.body.appendChild(document.createElement('iframe')).contentWindow.open('${url}new'); 0`,
  );
  // An answer to this call shows that the page still runs after the frame has opened a window.
  await evaluate("test.call('still here')");
  expect(contents.isDestroyed()).toBe(false);
  await evaluate("for (const frame of document.querySelectorAll('iframe')) frame.remove()");
  site.close();
});

/** Asks for the program's connection as the bridge does, and for leave to stay. */
const GREEDY = `<!doctype html><script>
  __kvConnect = (address) => fetch('/got-it');
  __kvBridge('connect');
  addEventListener('beforeunload', (event) => event.preventDefault());
  onload = () => fetch('/loaded');
</script>`;

test('a foreign page gets nothing, and the window comes back from it', async () => {
  const requests: (string | undefined)[] = [];
  const site = createServer((request, response) => {
    requests.push(request.url);
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(GREEDY);
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  await window.evaluate('__kvLetClose()');
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  await window.page.send('Page.navigate', { url });
  // The first pair is the foreign page, the second the window's return to its own. No `vetoed`
  // stands between them, although the foreign page asks to stay.
  await expect.poll(() => heard).toEqual(['started', 'committed', 'started', 'committed', 'call first']);
  expect(requests).toContain('/');
  // The foreign page would fetch this path if its request for a connection were granted.
  expect(requests).not.toContain('/got-it');
  expect(window.contents.mainFrame.url).toMatch(/^http:\/\/localhost/);
  site.close();
});

test('a page that dies before it has started waits for the person to try again', async () => {
  const { contents, page, display } = window;
  const die = (address: string) => {
    if (address.startsWith('http')) void page.attempt('Page.crash');
  };
  // Each document that comes over http is crashed as soon as it is committed, so no reload gets as
  // far as starting.
  contents.on('committed', die);
  // The page already shown was committed before the listener was added, so it is crashed by hand.
  die(contents.mainFrame.url);
  await expect.poll(() => contents.mainFrame.url).toMatch(/^data:/);
  // The listener has to go before the key is pressed, or the new try would be crashed as well.
  contents.off('committed', die);
  heard.length = 0;
  // What is pressed before the page is drawn is lost, and a person presses again.
  const press = async () => {
    // Once a load has started, no further Return is sent, since it would reach the page that is
    // coming.
    if (!heard.includes('started')) await display.run('xdotool', 'key', 'Return');
    return heard;
  };
  await expect.poll(press, { interval: 1000 }).toContain('call first');
});

test('a page that crashes comes back by itself, and one that hangs can still be closed', async () => {
  void window.page.attempt('Page.crash');
  await expect.poll(() => heard).toEqual(['gone', 'started', 'committed', 'call first']);
  // The loop never ends, so the call has no answer to wait for.
  void window.page.attempt('Runtime.evaluate', { expression: 'for (;;);' });
  // The page cannot answer any more, so closing must not depend on its consent.
  expect(await window.contents.close()).toBe(true);
  expect(heard.at(-1)).toBe('destroyed');
});
