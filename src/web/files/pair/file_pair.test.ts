/*
 * Runs copies and pastes between two paired panes against stubbed clipboards, and checks what
 * reaches `upload` and which toast appears. The last copy is held by the module and not by a pair,
 * so it outlasts a test, and each test notes its own before it pastes. For files to be sent, the
 * stub has to give the same token and paths as the noted copy.
 */
import { expect, test, vi } from 'vitest';
import { effectScope, reactive } from 'vue';
import { isLastCopyOurs, noteCopy, pasteAcross, useFilePair } from './file_pair';

/**
 * `vi.mock` is moved above the imports, so the mock that its factory uses has to be made just as
 * early.
 */
const showErrorToast = vi.hoisted(() => vi.fn());
vi.mock('../../widgets/toasts', () => ({ showErrorToast }));
vi.mock('../../locales', () => ({ t: (path: string) => path }));

/** `desktop.files` changes when another program copies files. */
function stubClipboards(data: { token: string; paths: string[] }, desktop = { files: '' }): void {
  vi.stubGlobal('window', {
    localTransfer: { readClipboard: async () => ({ ok: true, data }) },
    common: { clipboardFilesMark: async () => ({ ok: true, data: desktop.files }) },
  });
}

test('what is pasted while the last paste is under way, or the server lists a folder, goes after it', async () => {
  const data = { token: 'token', paths: ['/home/a.txt'] };
  stubClipboards(data);
  const remote = reactive({ directory: '/1', isReady: false });
  const sent: string[] = [];
  // Acts like a pane that reads its folder again after an upload: it isn't ready until the batch
  // is noted, and the next batch waits for that.
  const upload = async (_: string[], directory: string) => {
    remote.isReady = false;
    await Promise.resolve();
    sent.push(directory);
    remote.isReady = true;
  };
  const scope = effectScope();
  await scope.run(async () => {
    const pair = useFilePair(() => true);
    const pane = { sessionId: () => '', selection: () => [{ path: '/home/a.txt', isTransferable: true }] };
    pair.register({ local: { ...pane, directory: () => '/home', isReady: () => true } });
    const { isReady, directory } = { isReady: () => remote.isReady, directory: () => remote.directory };
    pair.register({ remote: { ...pane, directory, isReady, upload, download: vi.fn() } });
    await noteCopy('local', 'copy', pair, async () => data);
    // `paste` reads the target before its first `await`, so the three keep "/1", "/2" and "/3"
    // although the pane shows "/3" by the time anything is sent.
    const pastes = ['/1', '/2', '/3'].map((path) => {
      remote.directory = path;
      return pair.paste('remote');
    });
    remote.isReady = true;
    await Promise.all(pastes);
    expect(sent).toEqual(['/1', '/2', '/3']);
    expect(pair.isBusy.value).toBe(false);
  });
  scope.stop();
});

test.each([
  { copy: 'of whole files', refusal: undefined },
  {
    copy: 'of a file with a text that isn’t saved',
    isTransferable: false,
    refusal: 'sftpFiles.unsavedLocalFiles',
  },
  { copy: 'from a folder that is left since', goTo: '/other', refusal: 'sftp.clipboard.unavailable' },
  { copy: 'that another one has replaced', held: 'newer', refusal: 'sftp.clipboard.unavailable' },
  {
    copy: 'that would take the files away',
    operation: 'cut' as const,
    refusal: 'sftpFiles.crossCutUnsupported',
  },
])('a copy $copy is pasted on the other side, or the person hears why not', async (given) => {
  const { isTransferable = true, goTo, held = 'token', operation = 'copy', refusal } = given;
  const data = { token: held, paths: ['/home/a.txt'] };
  stubClipboards(data);
  showErrorToast.mockClear();
  const upload = vi.fn(async () => {});
  const shown = reactive({ directory: '/home' });
  const pane = { sessionId: () => '', isReady: () => true };
  const scope = effectScope();
  await scope.run(async () => {
    const pair = useFilePair(() => true);
    // An unfit selection blocks the paste, and `holdsUnsaved` then puts the unsaved text in place
    // of the general reason.
    const selection = () => [{ path: '/home/a.txt', isTransferable }];
    pair.register({
      local: { ...pane, directory: () => shown.directory, selection, holdsUnsaved: () => !isTransferable },
    });
    pair.register({
      remote: { ...pane, directory: () => '/srv', selection: () => [], upload, download: vi.fn() },
    });
    // Not awaited, since `paste` waits for a copy under way. The place is taken during this call,
    // so "/home" is noted before the next line can change the directory.
    void noteCopy('local', operation, pair, async () => ({ token: 'token', paths: ['/home/a.txt'] }));
    shown.directory = goTo ?? shown.directory;
    // A refusal gives true as well, which keeps the pane from pasting by its own means.
    expect(await pair.paste('remote')).toBe(true);
  });
  scope.stop();
  expect(showErrorToast.mock.calls).toEqual(refusal ? [[refusal]] : []);
  const sent = [[['/home/a.txt'], '/srv', expect.any(Function)]];
  expect(upload.mock.calls).toEqual(refusal ? [] : sent);
});

test('of files that were copied here and in the desktop’s file manager the later ones are pasted', async () => {
  const data = { token: 'token', paths: ['/home/a.txt'] };
  const desktop = { files: 'old' };
  stubClipboards(data, desktop);
  const isPastedAcross = () => pasteAcross('remote', undefined, isLastCopyOurs());
  const copyHere = () => noteCopy('local', 'copy', undefined, async () => data);
  await copyHere();
  expect(await isPastedAcross()).toBe(true);
  // Another program has copied a text since.
  desktop.files = '';
  // An empty mark means that the desktop holds no files, so the copy made here still counts as the
  // last, although the mark has changed from "old".
  expect(await isPastedAcross()).toBe(true);
  desktop.files = 'new';
  expect(await isPastedAcross()).toBe(false);
  await copyHere();
  expect(await isPastedAcross()).toBe(true);
});
