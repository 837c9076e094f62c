/*
 * Opens texts with `openRemoteText` on a server held in memory, and checks what becomes of typed
 * text when its file is renamed, rewritten by others or reached through a session that leads
 * elsewhere. The fake server reads `files`, `isConnected` and `place` anew at each call, so a test
 * changes the server's state by assigning them between two calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { TEXT_CHANGED, TEXT_GONE } from '../../../types/remote_text';
import type { ServiceResult } from '../../../types/service_result';
import { openRemoteText } from './remote_text';
import type { RemoteTexts } from './remote_texts';

// These modules import style sheets, which only a browser can read.
vi.mock('../../widgets/toasts', () => ({ showErrorToast() {}, showSuccessToast() {} }));
// An empty module will do: `askToReload` is needed only by `reload` and `readIn`, which no test
// calls.
vi.mock('./ask_to_close', () => ({}));

const ok = async <T>(data: T) => ({ ok: true as const, data });
const refused = (code: string) => ({ ok: false as const, error: code, code });

/** The texts on a server that knows no other files. */
let files: Map<string, string>;
let isConnected = true;
/** The server that the session leads to. */
let place: string;
const server: RemoteTexts = {
  async read(_, path) {
    const text = files.get(path);
    return text === undefined ? refused(TEXT_GONE) : ok({ text, encoding: 'utf-8', readOnly: false });
  },
  async write(_, path, text, __, loaded): Promise<ServiceResult<unknown>> {
    const current = files.get(path);
    if (!isConnected) return refused('LOST');
    if (current === undefined) return refused(TEXT_GONE);
    // `loaded` lists each text the file may hold. After a lost save that is both 'loaded' and
    // 'asked', so either one lets the next save through.
    if (!loaded?.includes(current)) return refused(TEXT_CHANGED);
    files.set(path, text);
    return ok(null);
  },
  writeNew: () => ok(null),
  serverOf: () => ok(place),
};

async function open(path: string) {
  const text = openRemoteText(path, { texts: server, sessionId: () => '1', written() {} });
  await text.load();
  return text;
}

beforeEach(() => {
  files = new Map([['/old', 'loaded']]);
  isConnected = true;
  place = 'web';
  const done = () => ok(null);
  vi.stubGlobal('document', { activeElement: null });
  // With no drafts listed, `recovery` stays null. Otherwise the text would be read-only and `save`
  // would return without writing.
  vi.stubGlobal('window', { serverText: { listDrafts: () => ok([]), saveDraft: done, discardDraft: done } });
});

test.each<[when: string, isLost: boolean, typed: string, saved: string]>([
  ['whose save knew only the old name holds what was to be saved', false, '', 'asked'],
  ['into which more was typed since keeps its text', false, ' half', 'loaded'],
  ['whose save met a lost connection keeps its text', true, '', 'loaded'],
])('a renamed file %s', async (_, isLost, typed, saved) => {
  const text = await open('/old');
  const rename = () => {
    files = new Map([['/new', 'loaded']]);
  };
  if (!isLost) rename();
  isConnected = !isLost;
  text.edit('asked');
  await text.save();
  isConnected = true;
  text.edit(`asked${typed}`);
  rename();
  // After a save that met TEXT_GONE, this saves again only if the content still equals what was
  // tried: 'asked' does, 'asked half' doesn't. A lost connection leaves no conflict, so nothing is
  // saved.
  text.follow({ place: 'web', from: '/old', to: '/new' });
  // `follow` doesn't return the save it starts, but `saving` is already true by then, so this
  // can't pass too early.
  await vi.waitFor(() => expect(text.document.saving).toBe(false));
  expect(files.get('/new')).toBe(saved);
  expect([text.document.conflict, text.document.dirty]).toEqual(['', saved !== 'asked']);
});

test('what is typed while a renamed file is being saved waits for the next save', async () => {
  const text = await open('/old');
  text.edit('asked');
  files = new Map([['/new', 'loaded']]);
  // Not awaited, so that the typing and the move happen after 'asked' and '/old' were taken for
  // the save but before the server answers. The refusal then leads to a second write of 'asked' to
  // '/new'.
  const saving = text.save();
  text.edit('asked half');
  text.follow({ place: 'web', from: '/old', to: '/new' });
  await saving;
  expect([files.get('/new'), text.document.dirty]).toEqual(['asked', true]);
});

test('a text keeps up with its file, unless something is typed into it', async () => {
  const text = await open('/old');
  files.set('/old', 'theirs');
  await text.catchUp();
  expect(text.document.content).toBe('theirs');
  text.edit('mine');
  files.set('/old', 'theirs again');
  await text.catchUp();
  expect(text.document.content).toBe('mine');
  await text.save();
  expect(text.document.conflict).toBe('changed');
});

test('a text that is opened again through a session that leads elsewhere now is the file there', async () => {
  const text = await open('/old');
  place = 'db';
  files.set('/old', 'another file');
  // The place 'db' differs from 'web', so the file is loaded anew. With the old place, the save
  // below would end in the conflict 'otherServer'.
  await text.catchUp();
  expect(text.document).toMatchObject({ content: 'another file', place: 'db' });
  text.edit('mine');
  await text.save();
  expect(text.document.conflict).toBe('');
});
