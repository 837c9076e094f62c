import { expect, test } from 'vitest';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import { buildNativeProcessEnvironment, type HostAccount } from './process_environment';

const build = (account: HostAccount, initialCwd: string, assertCurrent = () => {}) =>
  buildNativeProcessEnvironment(
    { assertCurrent, executable: '/bin/zsh', snapshot: { initialCwd } as LocalExecutionSnapshot },
    account,
  );
const secrets = {
  API_TOKEN: 'secret',
  SSH_AUTH_SOCK: '/run/agent',
  NODE_OPTIONS: '--require /tmp/x.js',
  PYTHONPATH: '/tmp',
  BASH_ENV: '/tmp/x',
  ENV: '/tmp/x',
  LD_PRELOAD: '/tmp/x.so',
};

test('a program gets the way to others and the language, and nothing that this program holds', () => {
  const variables = {
    ...secrets,
    PATH: '/opt/tools/:/usr/bin::.:relative:/work:/work/:/opt/a\\b:/opt/tools',
    LANG: 'zh_CN.UTF-8',
    LC_ALL: '$(id)',
    TZ: 'Asia/Shanghai',
  };
  const account: HostAccount = { platform: 'linux', variables, home: '/home/me', temporary: '/tmp' };
  expect(build(account, '/work')).toEqual({
    PATH: '/usr/bin:/bin:/usr/sbin:/sbin:/usr/local/bin:/opt/homebrew/bin:/opt/tools',
    HOME: '/home/me',
    TMPDIR: '/tmp',
    TMP: '/tmp',
    TEMP: '/tmp',
    SHELL: '/bin/zsh',
    LANG: 'zh_CN.UTF-8',
    TZ: 'Asia/Shanghai',
  });
  expect(build({ ...account, variables: {} }, '/usr/bin')).toMatchObject({
    PATH: '/bin:/usr/sbin:/sbin:/usr/local/bin:/opt/homebrew/bin',
    LANG: 'C.UTF-8',
  });
  for (const wrong of [{ home: '' }, { temporary: 'tmp' }])
    expect(() => build({ ...account, ...wrong }, '/work')).toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
});

test('so it does on Windows', () => {
  const variables = {
    ...secrets,
    SystemRoot: 'C:\\Windows',
    Path: 'C:\\WINDOWS;D:\\Work;%TOOLS%\\bin;D:\\Tools\\',
  };
  const account: HostAccount = {
    platform: 'windows',
    variables,
    home: 'C:\\Users\\me',
    temporary: 'C:\\Temp',
  };
  expect(build(account, 'd:\\work')).toEqual({
    PATH: [
      'C:\\Windows\\System32',
      'C:\\Windows',
      'C:\\Windows\\System32\\WindowsPowerShell\\v1.0',
      'C:\\Windows\\System32\\OpenSSH',
      'D:\\Tools',
    ].join(';'),
    SystemRoot: 'C:\\Windows',
    WINDIR: 'C:\\Windows',
    USERPROFILE: 'C:\\Users\\me',
    HOMEDRIVE: 'C:',
    HOMEPATH: '\\Users\\me',
    TEMP: 'C:\\Temp',
    TMP: 'C:\\Temp',
    PATHEXT: '.COM;.EXE;.BAT;.CMD',
    COMSPEC: 'C:\\Windows\\System32\\cmd.exe',
  });
  expect(() => build({ ...account, variables: {} }, 'D:\\')).toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
});
