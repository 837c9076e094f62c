/*
 * Opens settings files of many shapes through `loadStore`, as version 3.2.0 on a given platform,
 * and checks what the upgrade makes of them. A test has a document written and opened, then reads
 * either the returned store or the file itself. The tables of cases pair a stored document with
 * the values expected after the upgrade; the choice of the first language is tested on its own.
 */
import { mkdtempSync, readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DEFAULT_SETTINGS } from './defaults';
import { firstLanguage } from './saved_language';
import { loadStore } from './settings_file';

let userData = '';
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-config-'));
});
afterEach(() => rmSync(userData, { recursive: true }));

const file = () => join(userData, 'config.json');

/** Opens a settings file, and gives what it holds at the given paths. */
function open(document: object | null, platform = 'linux') {
  // With null the file is left as it is, so a second call stands for the next start.
  if (document) writeFileSync(file(), JSON.stringify(document));
  return loadStore(userData, '3.2.0', platform);
}

test('a new file holds every default, and the next start writes nothing', () => {
  open(null);
  const { migratedVersion, ...settings } = JSON.parse(readFileSync(file(), 'utf8'));
  expect(migratedVersion).toBe('3.2.0');
  const expected = structuredClone(DEFAULT_SETTINGS);
  // The default is false, but the upgrade also runs on a new file and sets the mark.
  expected.app.system.closeActionMigrated = true;
  expect(settings).toEqual(expected);

  // These line breaks would be gone if the file were written again.
  writeFileSync(file(), `${readFileSync(file(), 'utf8')}\n\n`);
  open(null);
  expect(readFileSync(file(), 'utf8')).toMatch(/\n\n$/);
});

// `LC_ALL` outranks `LANG`, and what follows a dot is cut off: `zh_TW.UTF-8` becomes `zh_TW`,
// whose `tw` leads to zh-HK, while `C.UTF-8` becomes `C`, which names no language. The platform is
// linux, so an empty environment isn't filled from `Intl`.
test.each([
  ['en-US', { LANG: 'de_DE.UTF-8' }],
  ['en-US', { LANG: 'zh_CN.UTF-8', LC_ALL: 'en_GB.UTF-8' }],
  ['zh-CN', { LANG: 'zh_SG' }],
  ['zh-HK', { LANG: 'zh_TW.UTF-8' }],
  ['zh-CN', { LANG: 'C.UTF-8' }],
  ['zh-CN', {}],
] as const)('a new installation speaks %s where the system says %o', (language, environment) => {
  expect(firstLanguage(environment, 'linux')).toBe(language);
});

test('a linked file stays a link, and so does one whose target is still to come', () => {
  const shared = join(userData, 'shared.json');
  // The target doesn't exist at the first open, so the first write must create it through the
  // link. The second open must keep the theme from the first.
  symlinkSync('shared.json', file());
  open(null).set('app.ui.theme', 'dark');
  open(null).set('app.ui.language', 'en-US');
  expect(readlinkSync(file())).toBe('shared.json');
  expect(JSON.parse(readFileSync(shared, 'utf8')).app.ui).toEqual({ theme: 'dark', language: 'en-US' });
});

/**
 * The patch table lacks `explorer-bottom`, so the move of the explorer is still due for these
 * documents.
 */
const installed = { installId: 'a', patch: { '2-0-0': true } };
const explorer = (position: string, more = {}) => ({
  ...installed,
  app: { terminal: { explorerPosition: position, ...more } },
});
const POSITION = 'app.terminal.explorerPosition';
const CLOSE = 'app.system.closeActionByPlatform';

// An expected undefined means that the store has nothing at that path. A stored 0 is no gap:
// `maxConversations` stays 0. In the last case `migratedVersion` already equals the running
// version, and `mainMenu` isn't added, but `rememberLastDir` is.
test.each([
  ['the explorer moves down once', explorer('left'), { [POSITION]: 'bottom', 'patch.explorer-bottom': true }],
  ['a chosen place stays', explorer('right'), { [POSITION]: 'right', 'patch.explorer-bottom': true }],
  ['also the old default', explorer('left', { explorerPositionCustomized: true }), { [POSITION]: 'left' }],
  [
    'and whatever was set after the move',
    { ...explorer('left'), patch: { 'explorer-bottom': true } },
    { [POSITION]: 'left', 'app.terminal.explorerPositionCustomized': false },
  ],
  ['without patch flags it stays where it was', { installId: 'a', app: {} }, { [POSITION]: 'left' }],
  [
    'the switch of the monitor moves',
    { ...installed, app: { terminal: { monitor: { enabled: 1, more: 2 } } } },
    { 'app.terminal.rightMenu.autoExpand.enabled': 1, 'app.terminal.monitor': undefined },
  ],
  [
    'sync without its record of time starts over, switched off',
    {
      ...installed,
      cloud: { token: 't', sync: { enabled: 1, cron: { expr: '* * * * *' }, lastServerSeq: 9 } },
    },
    { cloud: { ...DEFAULT_SETTINGS.cloud, token: 't' } },
  ],
  [
    'a history rule keeps what it has',
    { ...installed, app: { agent: { history: { retentionMode: 'forever', maxConversations: 0 } } } },
    {
      'app.agent.history': {
        ...DEFAULT_SETTINGS.app.agent.history,
        retentionMode: 'forever',
        maxConversations: 0,
      },
    },
  ],
  [
    'a list that came in the place of settings is not in their way',
    { ...installed, app: { agent: { history: [] }, shortcuts: { overrides: { linux: [] } } } },
    { 'app.agent.history': DEFAULT_SETTINGS.app.agent.history, 'app.shortcuts.overrides': { linux: [] } },
  ],
  [
    'a document past the version gets the key all the same',
    { migratedVersion: '3.2.0', app: { terminal: { sftp: { viewMode: 1 } } } },
    { 'app.terminal.sftp': { viewMode: 1, rememberLastDir: 1 }, 'app.mainMenu': undefined },
  ],
])('%s', (_, document, expected) => {
  const store = open(document);
  for (const [path, value] of Object.entries(expected)) expect(store.get(path)).toEqual(value);
});

// With an `installId`, the old single `exitAction` goes to the entry of the running platform
// alone: on darwin, 0 replaces the default 1, and on win32, 1 replaces 0. Without the id, or with
// the mark already set, the defaults stay.
test.each([
  ['darwin', { installId: 'a', app: { system: { exitAction: 0 } } }, { win32: 0, darwin: 0, linux: 0 }],
  ['darwin', { app: { system: { exitAction: 0 } } }, { win32: 0, darwin: 1, linux: 0 }],
  ['win32', { installId: 'a', app: { system: { exitAction: 1 } } }, { win32: 1, darwin: 1, linux: 0 }],
  [
    'win32',
    { installId: 'a', app: { system: { exitAction: 1, closeActionMigrated: true } } },
    { win32: 0, darwin: 1, linux: 0 },
  ],
])('closing on %s does what it did before: %j', (platform, document, expected) => {
  expect(open(document, platform).get(CLOSE)).toEqual(expected);
});
