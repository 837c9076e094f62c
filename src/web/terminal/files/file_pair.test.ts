/*
 * Copies a file on the local side, pastes it on the remote side, and checks that either the upload
 * starts or one toast gives the reason. Each row changes one condition of a copy that would
 * otherwise succeed.
 */
import { expect, test, vi } from 'vitest';
import { effectScope, reactive } from 'vue';
import { noteCopy, useFilePair } from './file_pair';

const showErrorToast = vi.hoisted(() => vi.fn());
vi.mock('../../widgets/toasts', () => ({ showErrorToast }));
vi.mock('../../locales', () => ({ t: (path: string) => path }));

test.each([
  { copy: 'of whole files', refusal: undefined },
  { copy: 'of a file with a text that isn’t saved', isTransferable: false, refusal: 'clipboardUnavailable' },
  { copy: 'from a folder that is left since', goTo: '/other', refusal: 'clipboardUnavailable' },
  { copy: 'that another one has replaced', held: 'newer', refusal: 'clipboardUnavailable' },
  { copy: 'that would take the files away', operation: 'cut' as const, refusal: 'crossCutUnsupported' },
])('a copy $copy is pasted on the other side, or the person hears why not', async (given) => {
  const { isTransferable = true, goTo, held = 'token', operation = 'copy', refusal } = given;
  const data = { token: held, paths: ['/home/a.txt'] };
  // The clipboard answers with the row's token; `newer` differs from the `token` that the copy
  // below reports, so the paste is refused.
  vi.stubGlobal('window', { localTransfer: { readClipboard: async () => ({ ok: true, data }) } });
  showErrorToast.mockClear();
  const upload = vi.fn(async () => {});
  const shown = reactive({ directory: '/home' });
  const pane = { sessionId: () => '', isReady: () => true };
  // Outside a component, this scope owns the effects made inside it, and stopping it ends them
  // before the next row.
  const scope = effectScope();
  await scope.run(async () => {
    const pair = useFilePair(() => true);
    const selection = () => [{ path: '/home/a.txt', isTransferable }];
    pair.register({ local: { ...pane, directory: () => shown.directory, selection } });
    pair.register({
      remote: { ...pane, directory: () => '/srv', selection: () => [], upload, download: vi.fn() },
    });
    // Not awaited, so the folder changes and the paste begins while the copy may still be
    // finishing.
    void noteCopy('local', operation, pair, async () => ({ token: 'token', paths: ['/home/a.txt'] }));
    shown.directory = goTo ?? shown.directory;
    // True for refused pastes as well: it doesn't mean that files were sent.
    expect(await pair.paste('remote')).toBe(true);
  });
  scope.stop();
  expect(showErrorToast.mock.calls).toEqual(refusal ? [[`sftpFiles.${refusal}`]] : []);
  // `upload` in use_file_transfers.ts takes these as the paths, the target directory and
  // `isWanted`.
  const sent = [[['/home/a.txt'], '/srv', expect.any(Function)]];
  expect(upload.mock.calls).toEqual(refusal ? [] : sent);
});
