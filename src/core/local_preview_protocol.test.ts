/*
 * Plays the browser's part against the hooks that the preview protocol registers with a recording
 * shell: `beforeHeaders` hands out a ticket in a header, and `respond` accepts it or answers 403.
 * Tickets belong to a trusted page document, so each test starts with a window whose page has been
 * prepared and loaded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RecordingShell, type RecordingWindow } from '../../test/peers/recording_shell';
import { common } from '../common/common';
import type { SchemeHooks, SchemeRequest } from '../shell/types';
import { prepareLocalIpcContext } from './local_ipc_context';
import { PREVIEW_SCHEME, registerLocalPreviewProtocol } from './local_preview_protocol';

const PAGE = 'http://localhost:3008/';
const PICTURE = 'kv-local-preview://resource/1';
const HEADER = 'X-KV-Preview-Request';

const files = {
  authorize: vi.fn(() => true),
  respond: vi.fn(async () => new Response('picture')),
};

let hooks: SchemeHooks;
let window: RecordingWindow;

const picture = (fields: Partial<SchemeRequest> = {}): SchemeRequest => ({
  url: PICTURE,
  method: 'GET',
  headers: { Accept: 'image/*' },
  contentsId: window.contents.id,
  resourceType: 'image',
  ...fields,
});
/**
 * Null headers stand for a request that no hook has seen, and so one without a ticket.
 */
const status = async (headers: Record<string, string> | null, url = PICTURE, method = 'GET') =>
  (await hooks.respond(new Request(url, { headers: headers ?? {}, method }))).status;

beforeEach(() => {
  // Fakes just the timeouts, so that tests can move the tickets' ten seconds by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const shell = new RecordingShell({ userData: '/nowhere' });
  registerLocalPreviewProtocol(shell, files);
  hooks = shell.schemes.get(PREVIEW_SCHEME) as SchemeHooks;
  window = shell.createWindow({} as never);
  common.mainWindow = window;
  // This must come before the navigation, since it attaches the listeners that notice the load.
  prepareLocalIpcContext(window.contents, PAGE);
  window.contents.navigate(PAGE);
});
afterEach(() => {
  common.mainWindow = null;
  vi.useRealTimers();
});

test('a picture is answered once, for the page that asked', async () => {
  // The page's own header is dropped whatever its case, so its value `mine` never reaches the
  // handler.
  const headers = hooks.beforeHeaders(
    picture({ headers: { Accept: 'image/*', 'x-kv-preview-REQUEST': 'mine' } }),
  );
  expect(headers).toEqual({ Accept: 'image/*', [HEADER]: expect.stringMatching(/^[\da-f-]{36}$/) });
  expect(await status(headers)).toBe(200);
  expect(files.respond).toHaveBeenLastCalledWith(expect.any(Request), 'http://localhost:3008');
  expect(await status(headers)).toBe(403);
  expect(await status(null)).toBe(403);

  // A ticket is used up by the first request that shows it, even if that request is refused.
  for (const [url, method] of [
    [`${PICTURE}2`, 'GET'],
    [PICTURE, 'HEAD'],
  ] as const) {
    const ticket = hooks.beforeHeaders(picture());
    expect(await status(ticket, url, method)).toBe(403);
    expect(await status(ticket)).toBe(403);
  }
});

test('a ticket ends with its time and with its document', async () => {
  const late = hooks.beforeHeaders(picture());
  vi.advanceTimersByTime(10_000);
  expect(await status(late)).toBe(403);
  const old = hooks.beforeHeaders(picture());
  // The address stays the same, but a reload makes a new document, and the ticket belongs to the
  // old one.
  window.contents.reload();
  expect(await status(old)).toBe(403);
});

test('a request is cancelled without a right, an owner or room', () => {
  // Two refusals are needed, because `beforeHeaders` asks for the right again instead of relying
  // on the earlier `beforeRequest`.
  files.authorize.mockReturnValueOnce(false).mockReturnValueOnce(false);
  expect(hooks.beforeRequest(picture())).toBe(false);
  expect(hooks.beforeHeaders(picture())).toBeNull();
  // Unused tickets fill the limit of 128, so the 129th request is cancelled. After 10,000 ms their
  // timers have removed them, and there is room again.
  for (let open = 0; open < 128; open++) expect(hooks.beforeHeaders(picture())).not.toBeNull();
  expect(hooks.beforeHeaders(picture())).toBeNull();
  vi.advanceTimersByTime(10_000);
  expect(hooks.beforeHeaders(picture())).not.toBeNull();
  // Another port isn't the prepared address, so no trusted owner is left, although `authorize`
  // would agree.
  window.contents.navigate('http://localhost:3009/');
  expect(hooks.beforeHeaders(picture())).toBeNull();
});
