/*
 * Runs an open text against a fake `window.localFile` and fake timers. It shows that a draft that
 * failed is tried again without typing, and that closing ends these attempts.
 */
import { expect, test, vi } from 'vitest';
import { openLocalText } from './local_text';

// These modules import style sheets, which only a browser can read.
vi.mock('../../widgets/toasts', () => ({}));
vi.mock('../../files/editor/ask_to_close', () => ({}));

test('what a full disk could not take is stored once there is room, without another key', async () => {
  vi.useFakeTimers();
  const disk = { isFull: true, draft: '' };
  // `edit` ignores text while the document is read-only, so the session needs both `readOnly:
  // false` and `recovery: null`.
  const session = { documentId: 'id', version: 'v', revision: 0, readOnly: false, recovery: null };
  const saveDraft = vi.fn(async ({ text }: { text: string }) => {
    if (disk.isFull) return { ok: false, error: '', code: 'LOCAL_DRAFT_WRITE_FAILED' };
    disk.draft = text;
    return { ok: true, data: {} };
  });
  const readText = async () => ({ ok: true, data: { ...session, text: 'old' } });
  const closeText = async () => ({ ok: true, data: null });
  vi.stubGlobal('window', { localFile: { readText, saveDraft, closeText } });
  const text = openLocalText('/notes', () => {});
  await text.read();
  text.edit('typed');
  await vi.advanceTimersByTimeAsync(1000);
  expect([disk.draft, text.document.draftError]).toEqual(['', 'LOCAL_DRAFT_WRITE_FAILED']);
  disk.isFull = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([disk.draft, text.document.draftError]).toEqual(['typed', '']);

  disk.isFull = true;
  // This differs from the stored "typed", so `storeDraft` calls the full disk again and leaves a
  // retry timer for `close` to clear.
  text.edit('typed on');
  await vi.advanceTimersByTimeAsync(1000);
  await text.close();
  // Forgets the earlier calls, so that the last check counts only those made after closing.
  saveDraft.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(saveDraft).not.toHaveBeenCalled();
});
