/*
 * Drives the tracking of page documents by hand, with an event emitter in place of a window's
 * contents. `showWindow` makes such contents the main window's and prepares them, `open` and
 * `moveTo` then report navigation, and `caller` asks which document is trusted at that moment.
 * Contexts that have ended are collected in `ended`, but they arrive a little later than the
 * event, so tests wait before they look there.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { until } from '../../test/peers/until';
import { assertLocalIpcContext, onLocalIpcInvalidated } from '../class/page_document/caller';
import { common } from '../common/common';
import type { ContentsEvents, ShellContents, ShellWindow } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { getLocalIpcContext, prepareLocalIpcContext } from './local_ipc_context';

const ENTRY = 'http://localhost:3008/';

/** Stands for a window's contents. The test reports its navigation by hand, in the shell's order. */
class Contents extends EventEmitter<ContentsEvents> {
  /**
   * Frames are compared by identity, so a full load puts a new object here, while a move within
   * the document changes the address of the same one.
   */
  mainFrame = { url: '' };

  constructor(readonly id: number) {
    super();
  }

  isDestroyed = () => false;

  open(url: string): void {
    this.emit('navigation-started', { mainFrame: true, sameDocument: false });
    this.mainFrame = { url };
    this.emit('committed', url);
  }

  moveTo(url: string): void {
    this.emit('navigation-started', { mainFrame: true, sameDocument: true });
    this.mainFrame.url = url;
    this.emit('navigated-in-page', url);
  }
}

const asContents = (contents: Contents) => contents as unknown as ShellContents;
/**
 * By default the call comes from the main frame itself. Passing another object or null plays a
 * child frame or a frame that is gone.
 */
const caller = (contents: Contents, senderFrame: { url: string } | null = contents.mainFrame) =>
  getLocalIpcContext({ sender: asContents(contents), senderFrame });
/**
 * Turns the refusal into false, but checks its code and message first, so an unrelated error still
 * fails the test.
 */
const isTrusted = (context: LocalIpcContext | null) => {
  try {
    assertLocalIpcContext(context);
    return true;
  } catch (error) {
    expect(error).toMatchObject({
      code: 'LOCAL_CALLER_FORBIDDEN',
      message: 'Local caller is not authorized.',
    });
    return false;
  }
};

let page: Contents;
let ended: LocalIpcContext[];
let stopListening: () => void;
/**
 * Grows across the tests, because the authority is shared by all of them and keeps documents by
 * the id of their contents.
 */
let lastId = 0;

function showWindow(): Contents {
  lastId += 1;
  const contents = new Contents(lastId);
  common.mainWindow = { contents, isDestroyed: () => false } as unknown as ShellWindow;
  prepareLocalIpcContext(asContents(contents), ENTRY);
  return contents;
}

beforeEach(() => {
  page = showWindow();
  ended = [];
  stopListening = onLocalIpcInvalidated((context) => ended.push(context));
});
afterEach(() => {
  stopListening();
  common.mainWindow = null;
});

test('only the document that was loaded from the entry address is trusted', () => {
  // The address alone gives no trust: no load has been committed yet.
  page.mainFrame.url = ENTRY;
  expect(caller(page)).toBeNull();
  // These differ from the entry in port, host, path, user name or scheme, or can't be parsed at
  // all.
  for (const address of [
    'http://localhost:3009/',
    'http://127.0.0.1:3008/',
    'http://localhost:3008/other',
    'http://user@localhost:3008/',
    'file:///',
    'about:blank',
    'nonsense',
  ]) {
    page.open(address);
    expect(caller(page), address).toBeNull();
  }
  // A query and a fragment don't count as another address, unlike the path `/other` above.
  page.open(`${ENTRY}?a=1#/`);
  page.moveTo(`${ENTRY}#/terminal`);
  const context = caller(page);
  expect(context).toEqual({
    webContentsId: page.id,
    rendererGenerationId: expect.stringMatching(/^[\w-]{36}$/),
  });
  expect(isTrusted(context)).toBe(true);

  // The same address in another frame object, or without a frame, is another caller.
  expect(caller(page, { url: page.mainFrame.url })).toBeNull();
  expect(caller(page, null)).toBeNull();
  for (const malformed of [
    null,
    {},
    { ...context, webContentsId: 99 },
    { ...context, rendererGenerationId: '' },
  ])
    expect(isTrusted(malformed as LocalIpcContext)).toBe(false);
});

test('each life of the document is a caller of its own', async () => {
  page.open(ENTRY);
  const first = caller(page);
  // A child frame's load and a move within the document both leave the first context valid.
  page.emit('navigation-started', { mainFrame: false, sameDocument: false });
  page.moveTo('http://localhost:3008/ftp?x#y');
  expect(isTrusted(first)).toBe(true);

  // A reload may return to the address that the page had reached, but only right away.
  page.open('http://localhost:3008/ftp');
  const second = caller(page);
  expect(second).not.toBeNull();
  expect(isTrusted(first)).toBe(false);
  // `/stranger` was never reached from within the page, so it is refused. That load also uses up
  // the right to return to `/ftp`, which is why the next line fails as well.
  page.open('http://localhost:3008/stranger');
  page.open('http://localhost:3008/ftp');
  expect(caller(page)).toBeNull();

  page.open(ENTRY);
  const third = caller(page);
  page.emit('renderer-gone');
  // After the renderer is gone, a move within the page can't bring trust back. It takes a new load
  // of the entry.
  page.moveTo(`${ENTRY}#/again`);
  expect(caller(page)).toBeNull();
  page.open(ENTRY);
  const fourth = caller(page);
  // Even without a new load, leaving for another origin ends the document's trust.
  page.moveTo('https://elsewhere.invalid/');
  expect(isTrusted(fourth)).toBe(false);

  await Promise.resolve();
  // Each document is reported once and in order, also the third, which had ended before the next
  // load began.
  expect(ended).toEqual([first, second, third, fourth]);
});

test('a new window ends the old one, whose late events change nothing', async () => {
  page.open(ENTRY);
  const old = caller(page);
  const next = showWindow();
  // Preparing the same contents again, as happens before every load, must not attach the listeners
  // twice, or each event would be handled twice.
  prepareLocalIpcContext(asContents(next), ENTRY);
  expect(next.listenerCount('committed')).toBe(1);
  next.open(ENTRY);
  // The old contents report under their own id, so these events can't end the new window's
  // document.
  page.emit('destroyed');
  page.emit('renderer-gone');
  expect(isTrusted(caller(next))).toBe(true);
  expect(caller(page)).toBeNull();
  await Promise.resolve();
  // The old document is reported once, although a new window, `destroyed` and `renderer-gone` each
  // could have ended it.
  expect(ended).toEqual([old]);
});

test('a failing clean-up is logged and keeps no other from running', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const stopFailing = onLocalIpcInvalidated(() => {
    throw new Error('broken');
  });
  const after = vi.fn();
  const stopAfter = onLocalIpcInvalidated(after);
  page.open(ENTRY);
  const context = caller(page);
  page.emit('renderer-gone');
  // Clean-up doesn't run inside the event that ends the document, so nothing has been called yet.
  expect(after).not.toHaveBeenCalled();
  await until(() => expect(after).toHaveBeenCalledExactlyOnceWith(context));
  expect(log).toHaveBeenCalledWith('失效文档的本机资源清理未完成。', expect.any(Error));
  stopFailing();
  stopAfter();
  log.mockRestore();
});
