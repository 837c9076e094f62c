/*
 * Checks what `answerLocal` tells a page and what it keeps back, using the real
 * `localIpcAuthority` with a simple window. Each test gets a fresh `context`, which `answer`
 * passes on. `reload` makes that context outdated, so calls can be caught before, during and after
 * their work.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { localIpcAuthority } from '../class/page_document/caller';
import { common } from '../common/common';
import { LocalError, localProfileErrorCode } from '../local/local_error';
import type { ShellWindow } from '../shell/types';
import type { LocalIpcContext } from '../types/local_ipc_context';
import { answerLocal } from './answer_local';

const PAGE = 'http://localhost:3008/';
let context: LocalIpcContext;
/**
 * The id and the address stay the same, so only the navigation itself tells the new document from
 * the old one.
 */
const reload = () => {
  localIpcAuthority.beginNavigation(1);
  localIpcAuthority.commit(1, PAGE);
};

beforeEach(() => {
  const contents = { id: 1, mainFrame: { url: PAGE }, isDestroyed: () => false };
  common.mainWindow = { contents, isDestroyed: () => false } as unknown as ShellWindow;
  localIpcAuthority.prepare(1, PAGE);
  localIpcAuthority.commit(1, PAGE);
  context = localIpcAuthority.getContext(1, PAGE) as LocalIpcContext;
});
afterEach(() => {
  common.mainWindow = null;
});

const log = vi.fn();
const answer = (work: (signal: AbortSignal) => unknown, surplus: unknown[] = []) =>
  answerLocal(context, surplus, { failed: 'failed', gone: 'gone', codeOf: localProfileErrorCode, log }, work);

test('the page gets a value, or one text and a code of the domain', async () => {
  expect(await answer(() => undefined)).toEqual({ ok: true, data: null });
  const work = vi.fn();
  const refused = { ok: false, error: 'failed', code: 'LOCAL_REQUEST_INVALID' };
  // The surplus argument is refused before the work is called, and the page gets the general text
  // with the exact code.
  expect(await answer(work, [{}])).toEqual(refused);
  expect(work).not.toHaveBeenCalled();
  // The message holds a path and the code comes from the system. Neither may reach the page, but
  // the log gets the error itself.
  const secret = Object.assign(new Error('/home/me'), { code: 'ENOENT' });
  const failing = () => Promise.reject(secret);
  expect(await answer(failing)).toEqual({ ok: false, error: 'failed', code: 'LOCAL_INTERNAL_ERROR' });
  expect(log).toHaveBeenLastCalledWith(secret, 'LOCAL_INTERNAL_ERROR');
  // The page document is still there, but what it asked for belongs to another one.
  const foreign = () => Promise.reject(new LocalError('LOCAL_CALLER_FORBIDDEN'));
  expect(await answer(foreign)).toEqual({ ok: false, error: 'failed', code: 'LOCAL_CALLER_FORBIDDEN' });
});

test('a reload ends what the old document asked for at once, and hands its outcome to nobody', async () => {
  const gone = { ok: false, error: 'gone', code: 'LOCAL_CALLER_FORBIDDEN' };
  // This work ends only through the signal. If the reload didn't abort it, the test would hang
  // here.
  const hanging = answer(
    (signal) => new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason))),
  );
  let finish = (_: string) => {};
  // The work is called before `answerLocal` first waits, so `finish` is already set when the page
  // reloads. This work ignores the signal, and its value is dropped by the check after it.
  const late = answer(() => new Promise((resolve) => (finish = resolve)));
  reload();
  expect(await hanging).toEqual(gone);
  finish('secret');
  expect(await late).toEqual(gone);
  const work = vi.fn();
  // Here the context is outdated from the start, so no signal is obtained and the work isn't
  // called.
  expect(await answer(work)).toEqual(gone);
  expect(work).not.toHaveBeenCalled();
});
