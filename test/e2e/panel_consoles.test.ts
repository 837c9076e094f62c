/*
 * Opens web consoles of test panels in the running program and checks where their windows lie,
 * what they can reach and what they keep from each other. `openConsole` opens one through the
 * program's page and then talks to the console's own page over the DevTools port, while `xdotool`
 * and `wmctrl` look at the real windows and press real keys. The tests share one program and two
 * panels, so each leaves no console open and resets changed answers. The last test ends the
 * program and has to stay last.
 */
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import WebSocket from 'ws';
import { startPanel, type TestPanel } from '../peers/panel';
import { startSocksProxy, type TestProxy } from '../peers/proxies';
import { label } from './label';
import { type Program, startProgram } from './program';

/**
 * Measured from the corner of the program's window, not of the screen.
 */
const BOUNDS = { x: 60, y: 40, width: 1540, height: 860 };

let program: Program;
let plain: TestPanel;
let secure: TestPanel;
let proxy: TestProxy;

beforeAll(async () => {
  [plain, secure, proxy, program] = await Promise.all([
    startPanel(),
    startPanel({ secure: true }),
    startSocksProxy({
      login: { username: 'me', password: 'secret' },
      names: { 'public.example.com': '127.0.0.1' },
    }),
    startProgram(),
  ]);
  // Not awaited yet: adding the panels brings up a question about trust, and the promise can only
  // settle once the button below has been clicked.
  const adding = program.page.evaluate(
    async ([plainKey, secureKey, port]) => {
      await window.proxy.add('proxy', '127.0.0.1', port, 2, 'me', 'secret', 'proxy');
      await window.panel.add({ title: 'plain', secretKey: plainKey, groupId: '', proxyId: '' }, 'plain');
      await window.panel.add(
        { title: 'secure', secretKey: secureKey, groupId: '', proxyId: 'proxy' },
        'secure',
      );
    },
    [plain.key, secure.key, proxy.port] as const,
  );
  const question = program.page.getByRole('button', { name: label('trust.unknown.trust') });
  await question.click();
  await adding;
  await question.waitFor({ state: 'hidden' });
});
afterAll(async () => {
  await program.stop();
  await Promise.all([plain.close(), secure.close(), proxy.close()]);
});

interface Console {
  key: string;
  /** Runs in the console's page, as if the person had just clicked there. */
  evaluate<T>(expression: string): Promise<T>;
}

const pages = async () => {
  const answer = await fetch(`http://127.0.0.1:${program.inspectPort}/json/list`);
  return (await answer.json()) as { id: string; type: string; webSocketDebuggerUrl: string }[];
};

/**
 * The console's page is found by comparison: it is the one page target that was not listed before
 * the call. Two consoles opened at the same time could therefore be mixed up, so they are opened
 * one after the other.
 */
async function openConsole(id: string): Promise<Console> {
  const before = new Set((await pages()).map((page) => page.id));
  const opened = await program.page.evaluate(([one, bounds]) => window.panel.open(one, bounds), [
    id,
    BOUNDS,
  ] as const);
  if (!opened.ok) throw new Error(opened.error);
  for (const name of ['show', 'focus'] as const) await call(name, opened.data.key);
  const page = (await pages()).find((one) => one.type === 'page' && !before.has(one.id));
  const evaluate: Console['evaluate'] = async (expression) => {
    // Every evaluation has a connection of its own, so the first message on it is the answer and
    // no ids need matching.
    const line = new WebSocket(page?.webSocketDebuggerUrl ?? '');
    await new Promise((ready) => line.once('open', ready));
    const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true };
    line.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }));
    const answer = await new Promise<string>((got) => line.once('message', (data) => got(String(data))));
    line.terminate();
    // An expression that throws yields undefined here, not an error, so a mistake in it shows only
    // in the comparison that follows.
    return JSON.parse(answer).result?.result?.value;
  };
  await expect.poll(() => evaluate('document.body.innerText')).toContain('echo');
  // The system gives it the keys some time after it was asked to.
  await expect.poll(() => evaluate('document.hasFocus()')).toBe(true);
  return { key: opened.data.key, evaluate };
}

const call = (operation: 'show' | 'focus' | 'hide' | 'destroy' | 'reloadIgnoreCache', key: string) =>
  program.page.evaluate(([name, one]) => window.panelWindow[name](one), [operation, key] as const);

/** The search breaks off when a window closes under it, and fails silently when there is none. */
async function seenWindows(): Promise<string[]> {
  // A failed search is turned into its error text. An `X Error` means that a window vanished
  // meanwhile, so the search starts over; other errors hold no line made up of digits alone and
  // give an empty list.
  const search = program.display.run('xdotool', 'search', '--onlyvisible', '--class', 'kv-term');
  const found = await search.catch((error) => String(error));
  return found.includes('X Error') ? seenWindows() : found.split('\n').filter((line) => /^\d+$/.test(line));
}

/** Place and size of each window on the screen, the program's own first. */
async function windows(): Promise<string[]> {
  const describe = async (id: string) => {
    const text = await program.display.run('xdotool', 'getwindowgeometry', '--shell', id);
    // Gives one text per window, such as `60,40,1540,860` for x, y, width and height, which
    // compares easily.
    return ['X', 'Y', 'WIDTH', 'HEIGHT'].map((name) => new RegExp(`${name}=(.*)`).exec(text)?.[1]).join();
  };
  return Promise.all((await seenWindows()).map(describe));
}

test('a console lies over the window, is logged in, and keeps its login to itself', async () => {
  const [main = ''] = await windows();
  const [x = 0, y = 0] = main.split(',').map(Number);
  // With the program's window at 0,0 this is `60,40,1540,860`; at 10,20 it would be
  // `70,60,1540,860`.
  const place = [x + BOUNDS.x, y + BOUNDS.y, BOUNDS.width, BOUNDS.height].join();
  const one = await openConsole('secure');
  await expect.poll(windows).toEqual([main, place]);
  expect(proxy.targets.length).toBeGreaterThan(0);
  // Neither a browser's own calls nor anything else went that way.
  expect([...new Set(proxy.targets)]).toEqual([new URL(secure.url).host]);
  // The page counts visits by cookie, so `visit 2` shows that the reload kept the console's own
  // store.
  await call('reloadIgnoreCache', one.key);
  await expect.poll(() => one.evaluate('document.body.innerText')).toContain('visit 2');

  const two = await openConsole('secure');
  expect(await two.evaluate('document.body.innerText')).toContain('visit 1');
  // Two consoles are open but only one is seen beside the main window, so showing the second has
  // put the first out of sight.
  await expect.poll(windows).toEqual([main, place]);

  await call('hide', two.key);
  await expect.poll(windows).toEqual([main]);
  const [window = ''] = await seenWindows();
  // The window moves while no console is seen. The console shown next must follow to the new
  // place, 50 further right, rather than return to where it was.
  await program.display.run('xdotool', 'windowmove', '--sync', window, `${x + 50}`, `${y}`);
  await call('show', one.key);
  await expect
    .poll(async () => (await windows())[1])
    .toBe([x + 50 + BOUNDS.x, ...place.split(',').slice(1)].join());
  expect(await one.evaluate('document.body.innerText')).toContain('visit 2');

  const login = await one.evaluate<string>('document.cookie');
  // Scripts see the visit counter and nothing else, so the login cookie is out of their reach.
  expect(login).toBe('visits=2');
  // Browsers would rather ask a public site without TLS for one with it.
  await one.evaluate("location.href = 'http://public.example.com'");
  const asked = () => proxy.targets.filter((target) => target.startsWith('public'));
  await expect.poll(() => asked().length).toBeGreaterThan(0);
  // Port 80 in the first request shows that the address was not changed to HTTPS, which would ask
  // for 443.
  expect(asked()[0]).toBe('public.example.com:80');
  await call('destroy', one.key);
  await call('destroy', two.key);
  // The one page left is the program's own.
  await expect.poll(async () => (await pages()).filter(({ type }) => type === 'page').length).toBe(1);
});

test("a console's pages reach their panel, and nothing else of this machine", async () => {
  const console = await openConsole('plain');
  // `typeof` gives `undefined` for a name that does not exist, where reading the name would throw.
  expect(
    await console.evaluate('[typeof settings, typeof panel, typeof utils, typeof __kvBridge].join()'),
  ).toBe('undefined,undefined,undefined,undefined');
  const bystander = await startPanel();
  // Tries a plain request and a WebSocket, and goes on whether they succeed or fail. What got
  // through is read from the servers' own lists, because `no-cors` hides the answer from the page.
  const ask = (address: string) =>
    console.evaluate(`(async () => {
      await fetch('${address}/asked', { mode: 'no-cors' }).catch(() => {});
      const socket = new WebSocket('${address.replace('http', 'ws')}/asked');
      await new Promise((done) => { socket.onopen = socket.onerror = done });
    })()`);
  for (const panel of [plain, bystander]) await ask(panel.url);
  await ask(bystander.url.replace('127.0.0.1', 'localhost'));
  // One for the request and one for the WebSocket. The panel must be reached, or the empty list of
  // the bystander would prove nothing.
  expect(plain.visited.filter((path) => path === '/asked')).toHaveLength(2);
  expect(bystander.visited).toEqual([]);
  await bystander.close();
  // The lines end in a bare line feed where HTTP asks for carriage return and line feed, and the
  // page must get the answer regardless.
  plain.answers['/sloppy'] = ({ socket }) => socket?.end('HTTP/1.1 200 OK\nContent-Length: 2\n\nhi');
  expect(await console.evaluate("fetch('/sloppy').then((answer) => answer.text())")).toBe('hi');
  plain.answers = {};
  const listener = createSocket('udp4').bind(0, '127.0.0.1');
  await once(listener, 'listening');
  let packets = 0;
  listener.on('message', () => packets++);
  // WebRTC sends UDP, which an HTTP proxy does not carry. The data channel gives the call
  // something to gather addresses for, and once gathering is complete any packet to the STUN
  // address would have been sent.
  await console.evaluate(`(async () => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${listener.address().port}' }] });
    call.createDataChannel('any');
    const gathered = new Promise((done) => {
      call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && done();
    });
    await call.setLocalDescription(await call.createOffer());
    await gathered;
  })()`);
  expect(packets).toBe(0);
  listener.close();
  // Somebody else on this machine knows no view's login.
  const preferences = readFileSync(join(program.dataDir, 'browser/view-1/Preferences'), 'utf8');
  const port = /127\.0\.0\.1:(\d+)/.exec(preferences)?.[1];
  // The port is read from the browser profile, as any local program could do; without a login it
  // answers 407, which means that proxy authentication is required.
  const [refusal] = await once(get(`http://127.0.0.1:${port}/`), 'response');
  expect(refusal.statusCode).toBe(407);

  await expect.poll(windows).toHaveLength(2);
  // A video's own window would stay above the program's dialogs, with whatever the site draws in it.
  const opened = await console.evaluate(`(async () => {
    const canvas = document.createElement('canvas');
    canvas.getContext('2d').fillRect(0, 0, 9, 9);
    const video = Object.assign(document.createElement('video'), { muted: true, srcObject: canvas.captureStream() });
    await video.play();
    return video.requestPictureInPicture?.().then(() => 'a window', String) ?? 'nothing';
  })()`);
  // `nothing` comes only from a video element without the method. A call that fails would return
  // its error text and fail here as well.
  expect(opened).toBe('nothing');
  // In an ordinary browser these open or close windows and tabs, or bring up the source, a file
  // dialog, printing or help.
  for (const key of ['ctrl+n', 'ctrl+t', 'ctrl+w', 'ctrl+u', 'ctrl+o', 'ctrl+s', 'ctrl+p', 'F1'])
    await program.display.run('xdotool', 'key', key);
  expect(await windows()).toHaveLength(2);
  await call('destroy', console.key);
});

test('through a proxy on this machine, too, a console reaches its panel alone, whatever names it knows', async () => {
  const useProxy = (proxyId: string) =>
    program.page.evaluate(
      ([secretKey, proxyId]) =>
        window.panel.update('plain', { title: 'plain', secretKey, groupId: '', proxyId }),
      [plain.key, proxyId] as const,
    );
  await useProxy('proxy');
  const console = await openConsole('plain');
  const bystander = await startPanel();
  const { port } = new URL(bystander.url);
  for (const host of ['public.example.com', 'localhost'])
    await console.evaluate(`fetch('http://${host}:${port}/asked', { mode: 'no-cors' }).catch(() => {})`);
  expect(bystander.visited).toEqual([]);
  await bystander.close();
  await call('destroy', console.key);
  // The later tests open this panel without a proxy.
  await useProxy('');
});

test('a console whose keys its page or the browser keeps to itself stays open, and alone', async () => {
  const one = await openConsole('plain');
  const before = await windows();
  const press = (...keys: string[]) => program.display.run('xdotool', 'key', '--delay', '50', ...keys);
  const keys = ['ctrl+n', 'ctrl+t', 'ctrl+shift+n', 'ctrl+w', 'alt+Left'];
  await one.evaluate("document.querySelector('select').focus()");
  // The open list is the browser's, which tells the page of none of its keys.
  await press('alt+Down', ...keys, 'Escape');
  // Listening on the window in the capture phase, this stops a key before listeners that were
  // added later or sit deeper in the page can see it.
  await one.evaluate("addEventListener('keydown', (event) => event.stopImmediatePropagation(), true)");
  await one.evaluate("document.querySelector('#name').focus()");
  await press(...keys, 'x');
  // The `x` was pressed last, so its arrival shows that the earlier keys have been dealt with and
  // that the page neither closed nor went back.
  await expect.poll(() => one.evaluate("document.querySelector('#name').value")).toBe('x');
  expect(await windows()).toEqual(before);
  await call('destroy', one.key);
});

test('Ctrl+F finds words in a console, unless its page has a search of its own', async () => {
  const one = await openConsole('plain');
  const press = (...keys: string[]) => program.display.run('xdotool', 'key', '--delay', '50', ...keys);
  // Reads the text of the ranges highlighted as the current find, and gives an empty text when
  // there are none.
  const marked = () => one.evaluate("[...(CSS.highlights.get('kv-found-current') ?? [])].map(String).join()");
  await press('ctrl+f', 'V', 'i', 's', 'i', 't');
  // Typed with a capital, found in small letters: the search ignores case.
  await expect.poll(marked).toBe('visit');
  await press('Escape');
  await expect.poll(marked).toBe('');
  await one.evaluate("onkeydown = (event) => { event.preventDefault(); document.title = 'own search' }; 0");
  await press('ctrl+f');
  await expect.poll(() => one.evaluate('document.title')).toBe('own search');
  expect(await one.evaluate("document.querySelectorAll('[popover]').length")).toBe(0);
  await call('destroy', one.key);
});

test('a console finds nothing that an earlier one has stored', async () => {
  const first = await openConsole('plain');
  const before = await seenWindows();
  // Where to save a file is still asked when the console has gone, and its store stays for that.
  await first.evaluate("document.querySelector('a').click()");
  await expect.poll(seenWindows).toHaveLength(before.length + 1);
  // The new window is the one that was not there before the click.
  const [question = ''] = (await seenWindows()).filter((window) => !before.includes(window));
  await call('destroy', first.key);
  const second = await openConsole('plain');
  // The first console's store still exists for the open question, yet the new one starts again at
  // its first visit.
  expect(await second.evaluate('document.body.innerText')).toContain('visit 1');
  await program.display.run('wmctrl', '-ic', question);
  await call('destroy', second.key);
  await expect.poll(seenWindows).toHaveLength(1);
});

/**
 * Without `--onlyvisible` this also finds a question that exists but is held back, and the tests
 * below rest on that difference. `xdotool` fails when it finds nothing, which becomes an empty
 * text.
 */
const search = (...kind: string[]) =>
  program.display.run('xdotool', 'search', ...kind, '--name', '^Save File$').catch(() => '');

test('a console asks whoever types beside it where to save a file only once they are back in it', async () => {
  const { run } = program.display;
  const console = await openConsole('plain');
  const [main = '', site = ''] = await seenWindows();
  await run('wmctrl', '-ia', main);
  await expect.poll(() => run('xdotool', 'getwindowfocus')).toBe(main);
  await console.evaluate("document.querySelector('a').click()");
  await expect.poll(() => search()).not.toBe('');
  const question = await search();
  // Override redirect tells the window manager to leave a window alone, so the waiting question is
  // neither shown nor given the keys by it.
  await expect.poll(() => run('xwininfo', '-id', question, '-wm', '-stats')).toMatch(/Redirect State: yes/);
  expect([await search('--onlyvisible'), await run('xdotool', 'getwindowfocus')]).toEqual(['', main]);
  // Going back to the console is what brings the question into view.
  await run('wmctrl', '-ia', site);
  await expect.poll(() => search('--onlyvisible')).not.toBe('');
  await run('wmctrl', '-ic', await search('--onlyvisible'));
  await expect.poll(() => search()).toBe('');
  await call('destroy', console.key);
});

test('a console out of sight asks where to save a file only once it is seen again', async () => {
  const hidden = await openConsole('plain');
  await call('hide', hidden.key);
  await hidden.evaluate("document.querySelector('a').click()");
  await expect.poll(() => search()).not.toBe('');
  // Meanwhile it would have appeared.
  const other = await openConsole('plain');
  expect(await search('--onlyvisible')).toBe('');
  await call('show', hidden.key);
  await expect.poll(() => search('--onlyvisible')).not.toBe('');
  await program.display.run('wmctrl', '-ic', await search('--onlyvisible'));
  await expect.poll(() => search()).toBe('');
  await other.evaluate("document.querySelector('a').click()");
  await expect.poll(() => search()).not.toBe('');
  // Here the consoles go while a question is still waiting, and it has to go with them.
  for (const { key } of [other, hidden]) await call('destroy', key);
  await expect.poll(() => search()).toBe('');
});

test('a further window that a link to a file has opened goes once the file is there', async () => {
  const console = await openConsole('plain');
  // The listener is set up before the click, or the event could pass unheard. It takes itself off
  // after the first opened console.
  const opened = program.page.evaluate(
    () =>
      new Promise<string>((tell) => {
        const stop = window.panel_console_callbacks.on((event) => {
          if (event.type !== 'opened') return;
          stop();
          tell(event.key);
        });
      }),
  );
  const count = async () => (await pages()).filter(({ type }) => type === 'page').length;
  const before = await count();
  await console.evaluate("Object.assign(document.querySelector('a'), { target: '_blank' }).click()");
  const further = await opened;
  expect(await count()).toBe(before + 1);
  // The question appears only for a console that is in view, so the further window is shown first.
  for (const name of ['show', 'focus'] as const) await call(name, further);
  await expect.poll(() => search('--onlyvisible')).not.toBe('');
  await program.display.run('wmctrl', '-a', 'Save File');
  // The key is pressed again on each try, because the dialog may not yet take keys when it first
  // appears.
  const isSaved = async () => {
    await program.display.run('xdotool', 'key', 'alt+s');
    return existsSync(join(program.home, 'Downloads/file.txt'));
  };
  await expect.poll(isSaved).toBe(true);
  // Nobody closes the further window here; the count falls because it goes by itself.
  await expect.poll(count).toBe(before);
  await call('destroy', console.key);
});

test('a console comes back to its place from all over the screen, and is closed when it never stays there', async () => {
  const console = await openConsole('plain');
  const places = await windows();
  // A resize event alone proves little, so the promise waits until the width has first grown past
  // its old value and then come back to it. The position is compared afterwards.
  await console.evaluate(`new Promise((back) => {
    const { innerWidth: own } = window;
    let hasGrown = false;
    onresize = () => {
      hasGrown ||= innerWidth > own;
      if (hasGrown && innerWidth === own) back();
    };
    resizeTo(1920, 1080);
    moveTo(0, 0);
  })`);
  await expect.poll(windows).toEqual(places);
  // Moving again every millisecond never lets the window settle, so the console is closed and only
  // the program's window is left.
  await console.evaluate('void setInterval(() => { resizeTo(1920, 1080); moveTo(0, 0) }, 1)');
  await expect.poll(windows).toEqual(places.slice(0, 1));
});

test('a panel whose web server asks for a login gets none of ours', async () => {
  const logins: unknown[] = [];
  plain.answers['/'] = (response) => {
    logins.push(response.req.headers.authorization);
    response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="panel"' }).end();
  };
  // `openConsole` would wait for the text of a logged-in page, which never comes behind a 401, so
  // the panel is opened directly.
  const opened = await program.page.evaluate(() => window.panel.open('plain'));
  await expect.poll(() => logins.length).toBeGreaterThan(0);
  await call('destroy', opened.ok ? opened.data.key : '');
  plain.answers = {};
  // One request without an `Authorization` header, and no second one: a login on offer would have
  // been sent in a repeat.
  expect(logins).toEqual([undefined]);
});

test('a console stays out of sight while the window is minimised, though it opens or is shown only then', async () => {
  const [window = ''] = await seenWindows();
  // The window is minimised while the panel answers a request made during opening, so the console
  // first appears when there is nothing to lie over.
  plain.answers.tmpUrl = () =>
    program.display.run('xdotool', 'windowminimize', '--sync', window).then(() => {});
  const console = await openConsole('plain');
  plain.answers = {};
  await expect.poll(seenWindows).toEqual([]);
  await program.display.run('wmctrl', '-ia', window);
  await expect.poll(seenWindows).toHaveLength(2);
  await call('hide', console.key);
  await program.display.run('xdotool', 'windowminimize', '--sync', window);
  // Shown while the window is minimised, the console must wait and come back together with it.
  await call('show', console.key);
  await expect.poll(seenWindows).toEqual([]);
  await program.display.run('wmctrl', '-ia', window);
  await expect.poll(seenWindows).toHaveLength(2);
  await call('destroy', console.key);
});

test('consoles go with the page that has their tabs, and hold up no end of the program', async () => {
  await openConsole('plain');
  await program.page.reload();
  await expect.poll(windows).toHaveLength(1);
  await openConsole('plain');
  // A console is open on purpose, as it must not keep the program from ending with exit code 0.
  program.process.kill('SIGTERM');
  expect(await program.ended).toBe(0);
});
