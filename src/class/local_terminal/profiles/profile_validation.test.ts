/*
 * These tests pin down which profiles, page requests and stored records the validation accepts,
 * and with which error code it refuses the others. Three valid profiles serve as bases, and each
 * table row changes a few fields of one of them, so a refusal can be traced to that change. The
 * remaining tests cover normalization, the shape of records, and the rule that a single fault
 * makes a stored record invalid.
 */
import { expect, test } from 'vitest';
import { requireLocalRecord } from '../../../local/checks';
import { LocalError } from '../../../local/local_error';
import { parseLocalProfile, parseLocalProfileParams, parseLocalTerminalState } from './profile_validation';

const INVALID = 'LOCAL_PROFILE_INVALID';
const PATH_INVALID = 'LOCAL_PATH_INVALID';

const posixProfile = {
  name: 'Shell',
  platform: 'linux',
  shell: 'posix',
  executable: '/bin/bash',
  args: ['-l', '', ' a "b" '],
  directory: null,
  environment: 'allowlist',
  allowlist: ['HOME', 'LANG', 'LC_ALL'],
  enabled: true,
};
/**
 * The forward slashes and upper-case file name are deliberate: the path is normalized to
 * backslashes, and the check for cmd.exe ignores case.
 */
const cmdProfile = {
  ...posixProfile,
  platform: 'win32',
  shell: 'cmd',
  executable: 'C:/Windows/CMD.EXE',
  allowlist: [],
};
const wslProfile = {
  ...cmdProfile,
  shell: 'wsl',
  executable: 'C:\\Windows\\System32\\wsl.exe',
  args: [],
  environment: 'minimal',
  distribution: 'Ubuntu 中文',
};

/**
 * Gives null when the value is accepted and the code when it is refused. Any other error becomes
 * its text, which matches no expected code, so a crash can't pass for a refusal.
 */
function refusal(accept: () => unknown): string | null {
  try {
    accept();
    return null;
  } catch (error) {
    return error instanceof LocalError ? error.code : String(error);
  }
}

const repeated = (text: string, times: number) => Array.from({ length: times }, () => text);

// Rows with two faults fix the order of the checks: an extra field wins over a wrong platform, a
// bad enabled flag over a bad path, and a bad path over bad arguments. The limits are hit exactly:
// 32 emoji pass although they take 64 UTF-16 units, and 5461 characters of three bytes plus one
// byte make 16384, while one more byte is refused.
test.each([
  [posixProfile, { name: `  ${'😀'.repeat(32)}  ` }, null],
  [posixProfile, { name: '😀'.repeat(33) }, INVALID],
  [posixProfile, { name: '  ' }, INVALID],
  [posixProfile, { name: 'a\x7f' }, INVALID],
  [posixProfile, { platform: 'darwin' }, 'LOCAL_PLATFORM_UNSUPPORTED'],
  [posixProfile, { platform: 'darwin', more: 1 }, INVALID],
  [posixProfile, { shell: 'cmd' }, INVALID],
  [posixProfile, { shell: 'wsl', distribution: 'Ubuntu' }, INVALID],
  [posixProfile, { executable: '~/bin/sh', enabled: 'true' }, INVALID],
  [posixProfile, { executable: '~/bin/sh', args: 'x' }, PATH_INVALID],
  [posixProfile, { args: repeated('', 64) }, null],
  [posixProfile, { args: repeated('', 65) }, INVALID],
  [posixProfile, { args: '-l' }, INVALID],
  [posixProfile, { args: ['文'.repeat(5461), 'a'] }, null],
  [posixProfile, { args: ['文'.repeat(5461), 'ab'] }, INVALID],
  [posixProfile, { args: ['a\nb'] }, INVALID],
  [posixProfile, { directory: '/tmp/$HOME' }, PATH_INVALID],
  [posixProfile, { allowlist: ['LD_PRELOAD'] }, INVALID],
  [posixProfile, { allowlist: ['PATHEXT'] }, INVALID],
  [posixProfile, { allowlist: ['LANG=value'] }, INVALID],
  [posixProfile, { environment: 'inherit' }, INVALID],
  [cmdProfile, {}, null],
  [cmdProfile, { executable: 'C:\\Windows\\cmd.bat' }, INVALID],
  [wslProfile, {}, null],
  [wslProfile, { args: ['--shutdown'] }, INVALID],
  [wslProfile, { environment: 'inherit' }, INVALID],
  [wslProfile, { environment: 'allowlist', allowlist: ['PATH'] }, INVALID],
  [wslProfile, { environment: 'allowlist', allowlist: ['LANG', 'LC_ALL'] }, null],
  [wslProfile, { distribution: '-d' }, INVALID],
  [wslProfile, { distribution: '../Ubuntu' }, INVALID],
  [wslProfile, { distribution: 'a\u202eb' }, INVALID],
  [wslProfile, { directory: '/srv/missing' }, null],
  [wslProfile, { directory: 'C:\\Users' }, PATH_INVALID],
  [wslProfile, { directory: '//server/share' }, PATH_INVALID],
])('profile %#: %j gives %s', (base, changes, code) => {
  const platform = base === posixProfile ? 'linux' : 'win32';
  expect(refusal(() => parseLocalProfile({ ...base, ...changes }, platform))).toBe(code);
});

test('a profile is normalized into a record of its own', () => {
  const given = {
    ...cmdProfile,
    name: ' 命令 ',
    environment: 'allowlist',
    allowlist: ['Path', 'PATH', 'lang', 'LANG', 'PathExt'],
  };
  // PATH and LANG repeat earlier names in another case, so they are dropped and the first
  // spellings stay, in their order.
  const parsed = parseLocalProfile(given, 'win32');
  expect(parsed).toEqual({
    ...given,
    name: '命令',
    executable: 'C:\\Windows\\CMD.EXE',
    allowlist: ['Path', 'lang', 'PathExt'],
  });
  // A shared array would let a later change to the request alter a profile that has already been
  // checked.
  expect(parsed.args).not.toBe(given.args);
});

test('the page cannot add to a request or send something else than a plain record', () => {
  // Object.create puts the field on the prototype, where it must not count as sent.
  const values = [
    null,
    [],
    new Map(),
    Object.create({ profile: 1 }),
    { profile: 1, id: 2 },
    { profile: 1, setAsDefault: 'true' },
  ];
  for (const value of values) {
    expect(refusal(() => parseLocalProfileParams(value, 'linux'))).toBe('LOCAL_REQUEST_INVALID');
  }
  // An array has an own key "0", so a check of keys alone would accept it as a record.
  expect(refusal(() => requireLocalRecord(['a'], ['0'], 'LOCAL_STATE_INVALID'))).toBe('LOCAL_STATE_INVALID');
});

test('one bad value makes the whole device node invalid', () => {
  const id = '0F4B2B55-6E0C-4F5C-9C39-0A0B0C0D0E0F';
  const profile = { ...posixProfile, id, source: 'custom' };
  const state = { schemaVersion: 1, deviceId: id, profiles: [profile], defaultProfileId: null };
  // Ids are stored in lower case, whatever case they came in.
  expect(parseLocalTerminalState(state, 'linux')).toEqual({
    ...state,
    deviceId: id.toLowerCase(),
    profiles: [{ ...profile, id: id.toLowerCase() }],
  });
  const broken = [
    null,
    {},
    { ...state, schemaVersion: 2 },
    { ...state, more: 1 },
    { ...state, deviceId: 'device' },
    { ...state, profiles: [profile, { ...profile, id: id.toLowerCase() }] },
    { ...state, profiles: [{ ...profile, available: true }] },
    { ...state, profiles: [{ ...profile, args: ['a\n'] }] },
    { ...state, profiles: [{ ...profile, platform: 'darwin' }] },
  ];
  for (const value of broken) {
    expect(refusal(() => parseLocalTerminalState(value, 'linux'))).toBe('LOCAL_STATE_INVALID');
  }
});
