/*
 * Checks which theme the config store shows and stores when saves overlap or are refused. Each row
 * gives the themes, the answers to their saves in order, and the theme expected at the end.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { useConfigStore } from './config';

const setTheme = vi.fn();
const stored = new Map<string, string>();

beforeEach(() => {
  setActivePinia(createPinia());
  setTheme.mockReset();
  stored.clear();
  vi.stubGlobal('window', { settings: { setTheme } });
  vi.stubGlobal('document', { documentElement: { dataset: {} } });
  vi.stubGlobal('localStorage', {
    // Null for a missing key, as in a browser; the store then begins with "light", which the
    // refused row expects.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

const ok = { ok: true, data: null };
const refused = { ok: false, error: 'no' };

test.each([
  ['the last of two wins', ['dark', 'system'], [ok, ok], 'system'],
  ['a refused one changes nothing', ['dark'], [refused], 'light'],
  ['an earlier one stays when the later is refused', ['dark', 'system'], [ok, refused], 'dark'],
] as const)('theme saves: %s', async (_, themes, answers, shown) => {
  for (const answer of answers) setTheme.mockResolvedValueOnce(answer);
  const config = useConfigStore();
  // All saves begin before one is answered. In the last row "dark" is confirmed but held back,
  // then shown once "system" is refused.
  const results = await Promise.all(themes.map((theme) => config.saveTheme(theme)));
  expect(config.theme).toBe(shown);
  expect(stored.get('THEME')).toBe(shown);
  expect(config.themeSaving).toBe(false);
  expect(results.map((result) => result.ok)).toEqual(answers.map(({ ok }) => ok));
});
