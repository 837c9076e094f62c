/*
 * Checks the environment that a local terminal starts with on Linux, macOS, Windows and in a
 * distribution. Each case hands in a made-up source in place of `process.env`, so the results
 * don't hang on the machine's own variables. Small factories fill in a valid profile, and a case
 * names just what differs. Comparisons with `toEqual` also fail on an extra variable, which is
 * what shows a leak; `toMatchObject` looks at the named ones alone.
 */
import { execFileSync } from 'node:child_process';
import { userInfo } from 'node:os';
import { expect, test } from 'vitest';
import type { LocalProfile } from '../../../types/local_profile';
import { buildLocalTerminalEnvironment } from './environment';

const profile = (change: Partial<LocalProfile>): LocalProfile => ({
  name: 'a',
  platform: 'linux',
  shell: 'posix',
  executable: '/bin/bash',
  args: [],
  directory: null,
  environment: 'inherit',
  allowlist: [],
  enabled: true,
  ...change,
});
const windows = (change: Partial<LocalProfile> = {}) =>
  profile({ platform: 'win32', shell: 'cmd', executable: 'C:\\Windows\\System32\\cmd.exe', ...change });
const HOME = 'C:\\Users\\test';
/**
 * The order counts, since it is compared as one string: a program in a system folder is found
 * ahead of one with the same name elsewhere.
 */
const SYSTEM_PATH = [
  'C:\\Windows\\System32',
  'C:\\Windows',
  'C:\\Windows\\System32\\WindowsPowerShell\\v1.0',
  'C:\\Windows\\System32\\Wbem',
  'C:\\Windows\\System32\\OpenSSH',
].join(';');

test('a shell gets nothing of this process but plain public values', () => {
  const source = {
    PATH: '/hostile',
    HOME: '/other',
    LANG: 'zh_CN.UTF-8',
    TZ: ':Asia/Shanghai',
    LC_ALL: 'x'.repeat(129),
    TERM_PROGRAM: 'a\nb',
    LD_PRELOAD: '/a.so',
    API_KEY: 'secret',
    lang: 'C',
  };
  const fixed = {
    TERM: 'xterm-256color',
    HOME: '/home/me',
    USER: userInfo().username,
    LOGNAME: userInfo().username,
    SHELL: '/bin/bash',
    TMPDIR: '/tmp',
    PATH: '/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin',
  };
  const build = (change: Partial<LocalProfile>) =>
    buildLocalTerminalEnvironment(profile(change), '/home/me', source);
  // `LC_ALL` has 129 characters, one more than a value may have, and is dropped. `LANG` then
  // counts as the locale, so no `LC_CTYPE` is added.
  expect(build({})).toEqual({ ...fixed, LANG: 'zh_CN.UTF-8', TZ: ':Asia/Shanghai' });
  // Chinese can only be typed with a locale, so one is set even if everything else is left out.
  expect(build({ environment: 'minimal' })).toEqual({ ...fixed, LC_CTYPE: 'C.UTF-8' });
  // Listing `PATH` doesn't let the parent's value in; the fixed one stays. `TZ` is missing because
  // it isn't listed.
  expect(build({ environment: 'allowlist', allowlist: ['PATH', 'LANG'] })).toEqual({
    ...fixed,
    LANG: 'zh_CN.UTF-8',
  });
});

test('on macOS a shell from the Dock gets a locale, and the prompt gives way only where it is the system one', () => {
  const mac = buildLocalTerminalEnvironment(profile({ platform: 'darwin' }), '/Users/me', {});
  expect(mac.LC_CTYPE).toBe('UTF-8');
  // Runs the command in a real bash and prints the prompt unexpanded. The prompt goes in as `$1`,
  // after `bash` for `$0`, so its backslashes and dollar signs need no quoting.
  const promptAfter = (prompt: string) =>
    execFileSync(
      '/bin/bash',
      ['--norc', '-c', `PS1=$1; ${mac.PROMPT_COMMAND}; printf %s "$PS1"`, 'bash', prompt],
      { encoding: 'utf8' },
    );
  // The command asks for bash's `EUID`, so the expected sign depends on who runs the tests.
  const sign = process.getuid?.() === 0 ? '#' : '%';
  expect(promptAfter('\\h:\\W \\u\\$ ')).toBe(`\\u@\\h \\W ${sign} `);
  expect(promptAfter('\\s-\\v\\$ ')).toBe(`\\u@\\h \\W ${sign} `);
  expect(promptAfter('mine> ')).toBe('mine> ');
});

test('a Windows terminal finds the programs of the system first', () => {
  const source = {
    systemroot: 'C:\\Windows',
    Path: [
      'C:\\Tools\\sub\\..',
      'c:\\TOOLS',
      '"D:\\工具 a"',
      '\\\\server\\share\\bin',
      'D:\\',
      'c:/windows/system32/',
      '',
      '.',
      'tools',
      'C:tools',
      '%LOCALAPPDATA%\\bin',
      '"C:\\open',
      '\tC:\\tab',
      'C:\\bad*path',
      'C:\\bad:stream',
      '\\\\?\\C:\\device',
      '\\\\.\\pipe\\device',
    ].join(';'),
    pAtHeXt: ' .py ;.CMD;.PY;EXE;.;.BAD PATH;.custom-2;\t.tab',
    programdata: '%UNKNOWN%\\Data',
    lAnG: 'C',
  };
  // Four of the 17 entries remain. `C:\Tools\sub\..` becomes `C:\Tools`, which makes `c:\TOOLS` a
  // repetition; `c:/windows/system32/` is there already as a system folder. Relative, unexpanded,
  // malformed and device paths are dropped.
  const own = ';C:\\Tools;D:\\工具 a;\\\\server\\share\\bin;D:\\';
  expect(buildLocalTerminalEnvironment(windows(), HOME, source)).toEqual({
    TERM: 'xterm-256color',
    SystemRoot: 'C:\\Windows',
    WINDIR: 'C:\\Windows',
    COMSPEC: 'C:\\Windows\\System32\\cmd.exe',
    USERPROFILE: HOME,
    HOMEDRIVE: 'C:',
    HOMEPATH: '\\Users\\test',
    TEMP: 'C:\\Users\\test\\AppData\\Local\\Temp',
    TMP: 'C:\\Users\\test\\AppData\\Local\\Temp',
    ProgramData: 'C:\\ProgramData',
    PATH: SYSTEM_PATH + own,
    PATHEXT: '.py;.CMD;.custom-2',
    LANG: 'C',
  });
  // The allowlist is compared without regard to case. `PATHEXT` isn't on it, so the default
  // extensions take the place of the parent's.
  const listed = windows({ environment: 'allowlist', allowlist: ['pAtH'] });
  expect(buildLocalTerminalEnvironment(listed, HOME, source)).toMatchObject({
    PATH: SYSTEM_PATH + own,
    PATHEXT: '.COM;.EXE;.BAT;.CMD',
  });
});

test('a distribution gets what is named for it, and no folder of Windows but the system ones', () => {
  const wsl = windows({
    shell: 'wsl',
    distribution: 'U',
    environment: 'allowlist',
    allowlist: ['LANG', 'LC_TIME'],
  });
  const source = {
    SystemRoot: 'C:\\Windows',
    PATH: 'C:\\Tools',
    LANG: 'C',
    LC_TIME: 'C',
    WSLENV: 'SECRET/u',
  };
  // `WSLENV` is built from the copied names alone, so the parent's `SECRET/u` is gone.
  const built = buildLocalTerminalEnvironment(wsl, HOME, source);
  expect(built).toMatchObject({ PATH: SYSTEM_PATH, LANG: 'C', WSLENV: 'LANG/u:LC_TIME/u' });
  expect(built.ProgramData).toBeUndefined();
  // For a distribution names keep their case: `lang` doesn't answer to `LANG`, nothing is copied,
  // and `WSLENV` is left out altogether.
  const other = buildLocalTerminalEnvironment(wsl, HOME, { SystemRoot: 'C:\\Windows', lang: 'C' });
  expect(other.WSLENV).toBeUndefined();
});

// The second row shows that an empty `SystemRoot` isn't made good by a valid `WINDIR`.
test.each([
  {},
  { SystemRoot: '', WINDIR: 'C:\\Windows' },
  { SystemRoot: 'C:\\Users' },
  { SystemRoot: 'C:\\a\\..\\Windows' },
])('no Windows terminal starts from %o', (source) => {
  expect(() => buildLocalTerminalEnvironment(windows(), HOME, source)).toThrow('LOCAL_PTY_UNAVAILABLE');
});
