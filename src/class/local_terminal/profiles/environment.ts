/**
 * The environment of a local terminal. It is made anew at each start and never copied from this process, so
 * that none of its secrets, proxies or switches reaches a shell.
 */

import { userInfo } from 'node:os';
import { win32 } from 'node:path';
import { LocalError } from '../../../local/local_error';
import { PUBLIC_VARIABLE } from '../../../rules/shell_environment';
import type { LocalProfile } from '../../../types/local_profile';
import { resolveWindowsPowerShellLocation } from '../../windows_powershell';
import {
  buildWindowsTerminalPath,
  buildWindowsTerminalPathExt,
  readWindowsEnvironment,
  resolveWindowsProgramData,
} from './windows_environment';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Throws `LOCAL_PTY_UNAVAILABLE` if Windows doesn't tell its own folder. */
export function buildLocalTerminalEnvironment(
  profile: LocalProfile,
  homeDirectory: string,
  source: Environment = process.env,
): Record<string, string> {
  const environment: Record<string, string> = {
    TERM: 'xterm-256color',
    ...(profile.platform === 'win32'
      ? windowsVariables(profile, homeDirectory, source)
      : posixVariables(profile, homeDirectory)),
  };
  const copied = publicVariables(profile, source);
  Object.assign(environment, copied);
  if (profile.platform !== 'win32' && !hasLocale(copied)) {
    environment.LC_CTYPE = profile.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8';
  }
  const names = Object.keys(copied);
  // Windows passes only variables to a distribution that are named here; "u" stands for that direction.
  if (profile.shell === 'wsl' && names.length > 0)
    return { ...environment, WSLENV: names.map((name) => `${name}/u`).join(':') };
  return environment;
}

/**
 * Whether a locale is set. Without one, bash takes the bytes of typed Chinese for keys of its own. The
 * locales "C" and "POSIX" don't help, so they don't count.
 */
function hasLocale({ LC_ALL, LC_CTYPE, LANG }: Environment): boolean {
  return !['', 'C', 'POSIX'].includes(LC_ALL || LC_CTYPE || LANG || '');
}

function posixVariables(profile: LocalProfile, homeDirectory: string): Record<string, string> {
  const { platform, shell, executable } = profile;
  const { username } = userInfo();
  const systemBash = shell === 'posix' && (executable === '/bin/sh' || executable === '/bin/bash');
  return {
    HOME: homeDirectory,
    USER: username,
    LOGNAME: username,
    SHELL: executable,
    TMPDIR: '/tmp',
    PATH: '/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin',
    ...(platform === 'darwin' && systemBash ? { PROMPT_COMMAND: MAC_PROMPT } : {}),
  };
}

/**
 * Gives the two prompts that macOS ships for bash the look of its zsh. A prompt that the person has set
 * stays.
 */
const MAC_PROMPT =
  "case $PS1 in '\\s-\\v\\$ '|'\\h:\\W \\u\\$ ') " +
  "if [ \"$EUID\" = 0 ]; then PS1='\\u@\\h \\W # '; else PS1='\\u@\\h \\W % '; fi;; esac";

function windowsVariables(
  profile: LocalProfile,
  homeDirectory: string,
  source: Environment,
): Record<string, string> {
  const root = readWindowsEnvironment(source, 'SystemRoot') ?? readWindowsEnvironment(source, 'WINDIR');
  const location = resolveWindowsPowerShellLocation(root);
  if (!location) throw new LocalError('LOCAL_PTY_UNAVAILABLE');
  const { systemRoot, executablePath } = location;
  const system = (...names: string[]) => win32.join(systemRoot, 'System32', ...names);
  const systemFolders = [
    system(),
    systemRoot,
    win32.dirname(executablePath),
    system('Wbem'),
    system('OpenSSH'),
  ];
  const native = profile.shell !== 'wsl';
  const parent = (name: string) =>
    native && letsIn(profile, name) ? readWindowsEnvironment(source, name) : undefined;
  const temporary = win32.join(homeDirectory, 'AppData\\Local\\Temp');
  return {
    SystemRoot: systemRoot,
    WINDIR: systemRoot,
    COMSPEC: system('cmd.exe'),
    USERPROFILE: homeDirectory,
    HOMEDRIVE: win32.parse(homeDirectory).root.slice(0, 2),
    HOMEPATH: homeDirectory.slice(2),
    TEMP: temporary,
    TMP: temporary,
    PATH: buildWindowsTerminalPath(systemFolders, parent('PATH')),
    PATHEXT: buildWindowsTerminalPathExt(parent('PATHEXT')),
    ...(native ? { ProgramData: resolveWindowsProgramData(source, systemRoot) } : {}),
  };
}

function letsIn({ environment, allowlist }: LocalProfile, name: string): boolean {
  if (environment === 'allowlist') return allowlist.some((allowed) => allowed.toUpperCase() === name);
  return environment === 'inherit';
}

/**
 * The variables for language, time zone and the like that the profile lets through. Those with unusual values
 * are left out.
 */
function publicVariables(profile: LocalProfile, source: Environment): Record<string, string> {
  const ignoresCase = profile.platform === 'win32' && profile.shell !== 'wsl';
  const copied: Record<string, string> = {};
  for (const name of consideredNames(profile, source)) {
    const key = ignoresCase ? name.toUpperCase() : name;
    if (!PUBLIC_VARIABLE.test(key)) continue;
    const value = ignoresCase ? readWindowsEnvironment(source, key) : source[key];
    if (value !== undefined && (key === 'TZ' ? TIME_ZONE : PLAIN_VALUE).test(value)) copied[key] = value;
  }
  return copied;
}

const TIME_ZONE = /^:?[\w+./-]{1,256}$/;
const PLAIN_VALUE = /^[\w.+\-@ ]{1,128}$/;

function consideredNames({ environment, allowlist }: LocalProfile, source: Environment): readonly string[] {
  if (environment === 'minimal') return [];
  return environment === 'allowlist' ? allowlist : Object.keys(source);
}
