/*
 * Checks the theme record on two levels: `parseSettings` on plain objects, then
 * `readTerminalTheme` and `writeTerminalTheme` on a real `JsonStore` file in a temporary folder.
 * The builders near the top make valid records, and a case breaks a single rule by overriding a
 * field. `revision` ties the storage tests together: a save must carry the revision that a read
 * would give now, and stores the next one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { COLOR_KEYS, createDefaults, parseSettings } from '../../rules/terminal_theme';
import { JsonStore } from '../storage/json_store';
import { readTerminalTheme, writeTerminalTheme } from './terminal_theme_preferences';

const INVALID = 'TERMINAL_THEME_INVALID';
const UNSUPPORTED = 'TERMINAL_THEME_UNSUPPORTED';
const defaults = createDefaults();
/**
 * The digits are in upper case because parsing turns colors into that form; so these come back
 * unchanged and can be compared directly.
 */
const colors = Object.fromEntries(COLOR_KEYS.map((key) => [key, '#0A0B0C']));
/**
 * Different numbers give different ids and names, so such themes can share a list. `more` replaces
 * fields or adds one that the record doesn't know.
 */
const theme = (at: number, more = {}) => ({
  id: `custom-00000000-0000-0000-0000-${String(at).padStart(12, '0')}`,
  name: `Theme ${at}`,
  baseThemeId: 'nord',
  colors,
  ...more,
});
const withThemes = (...customThemes: unknown[]) => ({ ...defaults, customThemes });
const withFont = (font: unknown) => ({ ...defaults, font });

/**
 * Gives the code of the error, or null if nothing was thrown, so a call that wrongly succeeds
 * fails the comparison.
 */
function refusal(accept: () => unknown): string | null {
  try {
    accept();
    return null;
  } catch (error) {
    return (error as { code: string }).code;
  }
}

test('records that keep every rule', () => {
  // The length of a font name is counted in UTF-16 units: 40 emoji of two units each just reach
  // the limit of 80. Size 8 is the smallest allowed, since 7 is refused below.
  const fonts = ['', 'x'.repeat(80), '😀'.repeat(40), 'A, "b" (c)\\;'].map((family) => ({ family, size: 8 }));
  for (const font of fonts) expect(parseSettings(withFont(font))?.font).toEqual(font);
  for (const selectedThemeId of ['kv-light', 'dracula', 'solarized-light']) {
    expect(parseSettings({ ...defaults, mode: 'fixed', selectedThemeId })).not.toBeNull();
  }
  // Parsing trims the name and puts colors in upper case, but in a copy: the record passed in must
  // stay as it was.
  const given = withThemes(theme(1, { name: ' Mine ', colors: { ...colors, red: '#ffaa00' } }));
  const before = structuredClone(given);
  const parsed = parseSettings(given);
  expect(parsed?.customThemes).toEqual([theme(1, { name: 'Mine', colors: { ...colors, red: '#FFAA00' } })]);
  expect(given).toEqual(before);
  expect(parseSettings(withThemes(...Array.from({ length: 50 }, (_, at) => theme(at))))).not.toBeNull();
});

// The extra brackets make each row a single argument, the list of records. Many values lie just
// past a limit: 2 ** 53 is the first integer that is no longer safe, 81 characters are one too
// many for a font and 41 for a theme name, and 51 themes exceed the 50 accepted above. ` THEME 1`
// clashes with `Theme 1`, since names are compared trimmed and without case. The last record
// selects a custom theme that its list doesn't hold.
test.each([
  [[null, undefined, [], '', 7, {}]],
  [
    [
      { ...defaults, schemaVersion: 1 },
      { ...defaults, more: 1 },
      { ...defaults, mode: 'dark' },
    ],
  ],
  [[-1, 0.5, Number.NaN, 2 ** 53, '0'].map((revision) => ({ ...defaults, revision }))],
  [[null, [], {}, { family: '' }, { family: '', size: 14, more: 1 }].map(withFont)],
  [[' ', 'x'.repeat(81), 'a\n', 'a\u200b', '\ud800', 7].map((family) => withFont({ family, size: 14 }))],
  [[7, 33, 14.5, Number.NaN, '14', null].map((size) => withFont({ family: '', size }))],
  [
    ['#abc', '#00000000', 'red', ' #000000', '#00000g', 0].map((red) =>
      withThemes(theme(1, { colors: { ...colors, red } })),
    ),
  ],
  [[{ ...colors, more: '#000000' }, []].map((wrong) => withThemes(theme(1, { colors: wrong })))],
  [['', '  ', 'x'.repeat(41), 'a\n', 'a\x7f', 7].map((name) => withThemes(theme(1, { name })))],
  [['nord', 'custom-1', 'custom-../x', 7].map((id) => withThemes(theme(1, { id })))],
  [[{ baseThemeId: theme(1).id }, { more: 1 }].map((more) => withThemes(theme(1, more)))],
  [[withThemes(theme(1), theme(2, { name: ' THEME 1' })), withThemes(theme(1), theme(1, { name: 'Other' }))]],
  [
    [
      withThemes(...Array.from({ length: 51 }, (_, at) => theme(at))),
      { ...defaults, selectedThemeId: theme(1).id },
    ],
  ],
])('records %# break a rule', (records: unknown[]) => {
  for (const record of records) expect(parseSettings(record)).toBeNull();
});

let folder = '';
let file = '';
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'kv-theme-'));
  file = join(folder, 'device-state.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Writes the document directly to the file, so that a test can start from records that
 * `writeTerminalTheme` would refuse.
 */
function openStore(document: object) {
  writeFileSync(file, JSON.stringify(document));
  return new JsonStore({ file, defaults: {} });
}

test('each save is based on the one before, and touches nothing else', () => {
  const store = openStore({ later: { a: 1 } });
  const first = readTerminalTheme(store);
  expect(first).toEqual({ settings: defaults, recovered: false });
  const saved = writeTerminalTheme(store, { ...first.settings, mode: 'fixed', selectedThemeId: 'nord' });
  expect(saved.settings.revision).toBe(1);
  // Changing the returned object must reach neither the file nor `defaults`; otherwise the
  // comparison with the file below would fail.
  saved.settings.font.size = 30;
  // `first` still has revision 0 while the store is at 1, so saving it again would undo the newer
  // save.
  expect(refusal(() => writeTerminalTheme(store, first.settings))).toBe('TERMINAL_THEME_CONFLICT');
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    later: { a: 1 },
    terminalTheme: { ...defaults, revision: 1, mode: 'fixed', selectedThemeId: 'nord' },
  });
});

/**
 * Taking `font` out leaves exactly the keys of the first version. With the font put back, the
 * record no longer counts as that version and is recovered as damaged.
 */
const { font, ...versionOne } = { ...defaults, schemaVersion: 1, revision: 4, selectedThemeId: 'nord' };
const lost = { ...defaults, revision: 7, mode: 'fixed', selectedThemeId: 'gone' };
const fromFirst = { ...defaults, revision: 4, selectedThemeId: 'nord' };

// Recovery keeps what is valid, part by part. Where themes repeat, the first stays, and `lost`
// selects a theme that doesn't exist, so its mode and selection both fall back to the defaults. In
// the row with one theme too many, the broken entry doesn't count towards the limit: themes 0 to
// 49 stay, and with them the selection of theme 0. Its revision of -1 becomes 0.
test.each([
  ['the first version', versionOne, fromFirst, false],
  ['the first version with a font', { ...versionOne, font }, fromFirst, true],
  ['null', null, defaults, true],
  ['an empty record', {}, defaults, true],
  [
    'themes that repeat or break',
    {
      ...lost,
      customThemes: [
        null,
        theme(1),
        theme(1, { name: 'x' }),
        theme(2, { name: 'theme 1' }),
        theme(3, { colors: null }),
      ],
    },
    { ...defaults, revision: 7, customThemes: [theme(1)] },
    true,
  ],
  [
    'one theme too many',
    {
      ...defaults,
      revision: -1,
      mode: 'fixed',
      selectedThemeId: theme(0).id,
      customThemes: [null, ...Array.from({ length: 51 }, (_, at) => theme(at))],
    },
    {
      ...defaults,
      mode: 'fixed',
      selectedThemeId: theme(0).id,
      customThemes: Array.from({ length: 50 }, (_, at) => theme(at)),
    },
    true,
  ],
  ['half a font', withFont({ family: ' Mono ', size: 100 }), withFont({ family: 'Mono', size: 14 }), true],
  [
    'the other half',
    withFont({ family: 'a\u200b', size: 18, more: 1 }),
    withFont({ family: '', size: 18 }),
    true,
  ],
])('%s is read for what it holds, and only a save replaces it', (_, terminalTheme, settings, recovered) => {
  const store = openStore({ terminalTheme });
  const text = readFileSync(file, 'utf8');
  const snapshot = readTerminalTheme(store);
  expect(snapshot).toEqual({ settings, recovered });
  expect(readFileSync(file, 'utf8')).toBe(text);
  // The recovered snapshot can be saved as it is, because the save recovers the same revision from
  // the damaged record and finds no conflict: 7 is stored as 8.
  const saved = writeTerminalTheme(store, snapshot.settings);
  expect(saved).toEqual({ settings: { ...settings, revision: settings.revision + 1 }, recovered: false });
  expect(readTerminalTheme(store)).toEqual(saved);
});

test('what cannot be saved leaves the stored record alone', () => {
  const later = openStore({ terminalTheme: { schemaVersion: 3, mine: 1 } });
  expect(refusal(() => readTerminalTheme(later))).toBe(UNSUPPORTED);
  // The submitted record is valid here; the save stops because it reads the stored one first.
  expect(refusal(() => writeTerminalTheme(later, defaults))).toBe(UNSUPPORTED);
  expect(later.get('terminalTheme')).toEqual({ schemaVersion: 3, mine: 1 });

  // The revisions match, so this isn't a conflict, but adding 1 would leave the range of safe
  // integers.
  const last = { ...defaults, revision: Number.MAX_SAFE_INTEGER };
  expect(refusal(() => writeTerminalTheme(openStore({ terminalTheme: last }), last))).toBe(INVALID);

  expect(refusal(() => readTerminalTheme(null))).toBe('TERMINAL_THEME_READ_FAILED');
  expect(refusal(() => writeTerminalTheme(null, defaults))).toBe('TERMINAL_THEME_READ_FAILED');

  const full = openStore({});
  // Only the first `set` fails. Its message contains the file's path, which must not appear in the
  // error that the caller gets.
  vi.spyOn(full, 'set').mockImplementationOnce(() => {
    throw new Error(file);
  });
  expect(() => writeTerminalTheme(full, defaults)).toThrow('Terminal theme preferences are unavailable.');
  // The failed save used up no revision, so the same record can be sent again and becomes revision
  // 1.
  expect(writeTerminalTheme(full, defaults).settings.revision).toBe(1);
});
