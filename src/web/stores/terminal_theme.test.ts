/*
 * Checks which saves of the terminal look reach the settings service, and what state a refusal
 * leaves behind. The service is a pair of mocks on a stubbed `window`, which the store looks up at
 * each call. A save needs a successful load first, because its revision is compared with that of
 * the loaded record.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { createDefaults } from '../../rules/terminal_theme';
import { useTerminalThemeStore } from './terminal_theme';

vi.mock('./config', () => ({ useConfigStore: () => ({ themeColor: 'light' }) }));

const getTerminalTheme = vi.fn();
const setTerminalTheme = vi.fn();
vi.stubGlobal('window', { settings: { getTerminalTheme, setTerminalTheme } });

const record = (revision: number) => ({ ...createDefaults(), revision });
const answer = (revision: number) => ({ ok: true, data: { settings: record(revision), recovered: false } });

beforeEach(() => {
  setActivePinia(createPinia());
  // This drops the answers as well as the calls. A mock without an answer returns undefined, which
  // the store reports as a failure.
  vi.resetAllMocks();
});

test('only a record that is whole, and based on the one in force, reaches the service', async () => {
  const store = useTerminalThemeStore();
  // Nothing is loaded yet, so the record isn't even looked at.
  expect(await store.save(record(0))).toBe(false);
  expect(store.errorCode).toBe('TERMINAL_THEME_READ_FAILED');
  getTerminalTheme.mockResolvedValue(answer(3));
  // The second call joins the reading that the first has begun.
  expect(await Promise.all([store.load(), store.load()])).toEqual([true, true]);
  expect(getTerminalTheme).toHaveBeenCalledOnce();

  expect(await store.save(record(2))).toBe(false);
  expect(store.errorCode).toBe('TERMINAL_THEME_CONFLICT');
  // The revision matches the loaded 3, so the font is the reason for this refusal.
  expect(await store.save({ ...record(3), font: { family: '', size: 33 } })).toBe(false);
  expect(store.errorCode).toBe('TERMINAL_THEME_INVALID');
  expect(setTerminalTheme).not.toHaveBeenCalled();

  // The store takes over the record in the answer, so the next save must be based on revision 4.
  setTerminalTheme.mockResolvedValueOnce(answer(4));
  expect(await store.save(record(3))).toBe(true);
  expect([store.settings.revision, store.errorCode]).toEqual([4, '']);
});

test.each([
  ['TERMINAL_THEME_INVALID', true],
  ['TERMINAL_THEME_CONFLICT', false],
])('after a save refused with %s the record may be saved again: %s', async (code, ready) => {
  const store = useTerminalThemeStore();
  getTerminalTheme.mockResolvedValue(answer(0));
  await store.load();
  setTerminalTheme.mockResolvedValueOnce({ ok: false, error: '', code });
  expect(await store.save(record(0))).toBe(false);
  // After a conflict the loaded record no longer counts as the stored one, and another load is
  // needed. A record refused as invalid leaves it in force.
  expect([store.errorCode, store.ready]).toEqual([code, ready]);
});
