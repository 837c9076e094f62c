/*
 * Runs the program's end of the socket and the page's end against each other in one process, over
 * a real local connection. `openPage` admits a recorded document and hands the address to a
 * `Connection`; unless told otherwise, it admits the same document again whenever that connection
 * ends. The tests register handlers and send events at one end, and call and listen at the other.
 * `breakOff` cuts the socket created last, which the stubbed global `WebSocket` remembers in a
 * static field.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { RecordingContents } from '../../../test/peers/recording_shell';
import { until } from '../../../test/peers/until';
import { Connection } from '../../bridge/connection';
import { PageSocket } from './page_socket';

beforeEach(() => {
  vi.stubGlobal('WebSocket', PageWebSocket);
  vi.stubGlobal('document', { documentElement: { lang: 'zh-CN' } });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/** A WebSocket like a browser's, where a failure that nobody listens for is no error. */
class PageWebSocket extends WebSocket {
  static newest: PageWebSocket | undefined;

  constructor(address: string) {
    super(address);
    PageWebSocket.newest = this;
    // An emitter throws an 'error' that has no listener, and terminating a socket that is still
    // connecting emits one.
    this.on('error', () => {});
  }
}

async function breakOff(): Promise<void> {
  const { newest } = PageWebSocket;
  // A closed socket emits no second 'close', so waiting for one would never end.
  if (!newest || newest.readyState === newest.CLOSED) return;
  const closed = new Promise((close) => newest.once('close', close));
  // Cuts the connection without a closing handshake, so frames may be lost on their way.
  newest.terminate();
  await closed;
}

/**
 * Opens a page. With `reopens`, it gets a new connection whenever the last one has ended, as the bridge does
 * it.
 */
async function openPage({ reopens } = { reopens: true }) {
  const socket = new PageSocket();
  const contents = new RecordingContents();
  const document = { contents, frame: contents.mainFrame };
  const page = new Connection();
  const address = await socket.admit(document);
  const open = async (at: string) => {
    await page.open(at);
    if (reopens) void reopen();
  };
  // A key is deleted at its first use, so each connection needs a new address. The same document
  // keeps its stream, and with it what hasn't arrived yet.
  const reopen = async () => open(await socket.admit(document));
  // Not awaited, because `page.open` lasts as long as the connection.
  void open(address);
  return { socket, contents, page, address, reopen };
}

test('arguments arrive as they were, and failures with their own words', async () => {
  const { socket, contents, page } = await openPage();
  socket.handle('Settings:set', (event, ...args) => [event.sender === contents, args.length, ...args]);
  socket.handle('Settings:fail', () => {
    throw new Error('磁盘已满');
  });
  // The length of 2 shows that a trailing `undefined` is neither dropped nor turned into null, as
  // plain JSON would do in an array.
  expect(await page.call('Settings:set', [null, undefined])).toEqual([true, 2, null, undefined]);
  expect(await page.call('Settings:fail', [])).toEqual({ ok: false, error: '磁盘已满' });
  expect(await page.call('LocalTerminal:changeDirectory', [])).toEqual({
    ok: false,
    error:
      "Error invoking remote method 'LocalTerminal:changeDirectory': Error: No handler registered for 'LocalTerminal:changeDirectory'",
  });
});

test('a value that cannot travel fails its own call and no other', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { socket, page } = await openPage();
  const circle: unknown[] = [];
  circle.push(circle);
  socket.handle('Test:echo', (_event, value) => value);
  socket.handle('Test:circle', () => circle);
  // The second call fails on its way out and the third on its way back. All four start together,
  // so the good ones travel beside the bad ones.
  const answers = await Promise.all([
    page.call('Test:echo', [1]),
    page.call('Test:echo', [circle]),
    page.call('Test:circle', []),
    page.call('Test:echo', [2]),
  ]);
  expect(answers).toMatchObject([
    1,
    { ok: false, error: expect.stringContaining('cannot be sent') },
    { ok: false, error: expect.stringContaining('cannot be sent') },
    2,
  ]);
});

test('whoever waits for an answer goes on before the events that follow it', async () => {
  const { socket, contents, page } = await openPage();
  const seen: string[] = [];
  page.listen('ssh', (text) => seen.push(text as string));
  socket.handle('Ssh:connection', () => {
    socket.send(contents.mainFrame, 'ssh', 'before');
    // The first microtask is queued before `answer` awaits the result, the second after it. So
    // 'after' is sent right behind the answer, in the same turn, and all three messages share one
    // frame.
    queueMicrotask(() => queueMicrotask(() => socket.send(contents.mainFrame, 'ssh', 'after')));
    return 'session';
  });
  await page.call('Ssh:connection', []);
  // In a real page, an answer passes through several promises before it is used.
  for (let layer = 0; layer < 10; layer++) await null;
  seen.push('answered');
  await expect.poll(() => seen).toEqual(['before', 'answered', 'after']);
});

test('an event reaches all who listen when it comes', async () => {
  const { socket, contents, page } = await openPage();
  const heard: string[] = [];
  const listen = (name: string, channel = 'ssh') =>
    page.listen(channel, (payload) => heard.push(`${name} ${payload}`));
  const same = (payload: unknown) => heard.push(`same ${payload}`);
  // Changes the listeners while 'a' is being delivered: 'late' must miss 'a' and hear 'b'.
  const stopOnce = page.listen('ssh', () => {
    stopOnce();
    listen('late');
  });
  const stopFirst = listen('first');
  page.listen('ssh', same);
  // The same function registered twice is heard twice. Stopping one registration, even repeatedly,
  // must leave the other.
  const stopSame = page.listen('ssh', same);
  listen('elsewhere', 'sync');

  const send = async (payload: string) => {
    socket.send(contents.mainFrame, 'ssh', payload);
    await until(() => expect(heard.at(-1)).toContain(payload));
    return heard.splice(0).join(', ');
  };
  expect(await send('a')).toBe('first a, same a, same a');
  stopFirst();
  stopSame();
  stopSame();
  expect(await send('b')).toBe('same b, late b');
});

test('however often the connection breaks, everything arrives once and in order', async () => {
  const { socket, contents, page } = await openPage();
  const [called, heard]: unknown[][] = [[], []];
  socket.handle('Test:note', (_event, number) => called?.push(number));
  page.listen('ssh', (payload) => heard?.push((payload as unknown[])[0]));
  // 4000 events of 5000 characters make 20 million, well below `MOST_KEPT`, so none may be dropped
  // even if the page stays away throughout.
  const text = '字'.repeat(5000);
  const answers: Promise<unknown>[] = [];
  for (let number = 0; number < 4000; number++) {
    answers.push(page.call('Test:note', [number, text]));
    socket.send(contents.mainFrame, 'ssh', [number, text]);
    // Gives the sockets a turn, so that breaks fall between frames already under way. Every
    // multiple of 130 is also one of 10, so each break follows such a turn.
    if (number % 10 === 0) await nextTurn();
    if (number % 130 === 0) void breakOff();
  }
  const all = answers.map((_, at) => at);
  // The handler returns the new length of `called`, so call 0 must get 1. A call that ran twice
  // would shift all later answers.
  expect(await Promise.all(answers)).toEqual(all.map((at) => at + 1));
  await until(() => expect(heard).toHaveLength(all.length));
  expect([called, heard]).toEqual([all, all]);
});

test('a call that a break leaves without an answer fails with a code of its own', async () => {
  // `setImmediate` stays real, since `PageStream` flushes with it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { socket, page } = await openPage({ reopens: false });
  const begun = new Promise<void>((begin) => {
    // The promise never settles, so only the break can end the call. `begun` makes sure that the
    // call has reached the handler first.
    socket.handle('Hosts:remove', () => new Promise(() => begin()));
  });
  const answer = page.call('Hosts:remove', ['web']);
  await begun;
  await breakOff();
  vi.runOnlyPendingTimers();
  expect(await answer).toEqual({ ok: false, code: 'NO_ANSWER', error: expect.any(String) });
});

test('what is sent to a page that stays away is kept up to a limit, beyond which it starts afresh', async () => {
  const { socket, contents, page, reopen } = await openPage({ reopens: false });
  const reload = vi.spyOn(contents, 'reload');
  await page.call('none', []);
  await breakOff();
  let count = 0;
  page.listen('sync', () => (count += 1));
  for (let sent = 0; sent < 100; sent++) {
    socket.send(contents.mainFrame, 'sync', 'x'.repeat(1024 * 1024));
    // Lets the flush move each event into the stream. The limit counts only what is kept there, so
    // without this turn all 100 would pass the check.
    await nextTurn();
  }
  void reopen();
  // The answer comes behind the kept events, so `count` is final once it is here. Of 100 events of
  // 1 MiB, about 64 fit.
  await page.call('none', []);
  expect(reload).toHaveBeenCalledOnce();
  expect(count).toBeLessThan(70);
});

test('a key lets one document in, once', async () => {
  const { page, address } = await openPage();
  await page.call('none', []);
  // An address already used, one with a shortened key, and one without a key.
  for (const wrong of [address, address.replace(/\w{9}$/, ''), `${new URL(address).origin}/`]) {
    const stranger = new WebSocket(wrong);
    const opened: unknown[] = [];
    stranger.on('message', (data) => opened.push(data));
    // If the stranger were let in, this call would bring a failure message, as 'none' has no
    // handler.
    stranger.on('open', () => stranger.send('0[["call",1,"none",[]]]'));
    await new Promise((closed) => stranger.once('close', closed).on('error', closed));
    expect(opened).toEqual([]);
  }
});
