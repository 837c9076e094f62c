import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { RecordingContents } from '../../../test/peers/recording_shell';
import { Connection } from '../../bridge/connection';
import { PageSocket } from './page_socket';

beforeEach(() => {
  vi.stubGlobal('WebSocket', QuietWebSocket);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** As a browser's: a failure that nobody listens for is no error. */
class QuietWebSocket extends WebSocket {
  constructor(address: string) {
    super(address);
    this.on('error', () => {});
  }
}

async function openPage() {
  const socket = new PageSocket();
  const contents = new RecordingContents();
  const address = await socket.admit({ contents, frame: contents.mainFrame });
  const page = new Connection();
  await page.open(address);
  return { socket, contents, page, address };
}

test('arguments arrive as they were, and failures with their own words', async () => {
  const { socket, contents, page } = await openPage();
  socket.handle('Settings:set', (event, ...args) => [event.sender === contents, args.length, ...args]);
  socket.handle('Settings:fail', () => {
    throw new Error('磁盘已满');
  });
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
    queueMicrotask(() => queueMicrotask(() => socket.send(contents.mainFrame, 'ssh', 'after')));
    return 'session';
  });
  await page.call('Ssh:connection', []);
  // A page has some layers of its own between the answer and what is done with it.
  for (let layer = 0; layer < 10; layer++) await null;
  seen.push('answered');
  await expect.poll(() => seen).toEqual(['before', 'answered', 'after']);
});

test('a document that could not reach its address gets another, and what was sent meanwhile', async () => {
  const socket = new PageSocket();
  const contents = new RecordingContents();
  const document = { contents, frame: contents.mainFrame };
  const page = new Connection();
  const seen: unknown[] = [];
  page.listen('ssh', (text) => seen.push(text));
  await socket.admit(document);
  socket.send(contents.mainFrame, 'ssh', 'early');
  expect(await page.open('ws://127.0.0.1:1/')).toBe(false);
  expect(await page.open(await socket.admit(document))).toBe(true);
  await expect.poll(() => seen).toEqual(['early']);
});

test('a key lets one document in, once', async () => {
  const { page, address } = await openPage();
  await page.call('none', []);
  for (const wrong of [address, address.replace(/\w{9}$/, ''), `${new URL(address).origin}/`]) {
    const stranger = new WebSocket(wrong);
    const opened: unknown[] = [];
    stranger.on('message', (data) => opened.push(data));
    stranger.on('open', () => stranger.send('0[["call",1,"none",[]]]'));
    await new Promise((closed) => stranger.once('close', closed).on('error', closed));
    expect(opened).toEqual([]);
  }
});
