/**
 * The variables that programs of the agent start with. They are built anew: what this program was started with can
 * hold keys and tokens, and hooks by which another program would run first.
 */
import { homedir, tmpdir } from 'node:os';
import { win32 } from 'node:path';
import {
  folderKey,
  type HostPlatform,
  hostPlatform,
  isSearchableFolder,
  pathsOf,
} from '../../../../local/host';
import { resolveWindowsPowerShellLocation } from '../../../windows_powershell';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext } from '../calls/call_context';

export type ProcessEnvironment = Record<string, string>;

export interface HostAccount {
  platform: HostPlatform | undefined;
  /** The variables that this program was started with. */
  variables: Readonly<Record<string, string | undefined>>;
  home: string;
  temporary: string;
}

const POSIX_FOLDERS = ['/usr/bin', '/bin', '/usr/sbin', '/sbin', '/usr/local/bin', '/opt/homebrew/bin'];
const MAX_PATH_VARIABLE = 32_768;
/** Most folders in a search path. Looking for a program that is missing goes through all of them. */
export const MAX_SEARCHED_FOLDERS = 256;

const REGIONAL = ['LANG', 'LC_ALL', 'LC_CTYPE', 'LC_MESSAGES', 'TZ'];
const REGIONAL_VALUE = /^[\w.@+/-]{1,128}$/;

export function buildNativeProcessEnvironment(
  context: Pick<LocalNativeCallContext, 'assertCurrent' | 'executable' | 'snapshot'>,
  account = thisAccount(),
): ProcessEnvironment {
  context.assertCurrent();
  const { platform, variables, home, temporary } = account;
  if (![home, temporary].every((folder) => isSearchableFolder(folder, platform))) throw unavailable();
  const { folders, others } =
    platform === 'windows' ? windowsBasis(account) : posixBasis(account, context.executable);
  const regional = REGIONAL.flatMap((name) => {
    const value = variables[name];
    return value && REGIONAL_VALUE.test(value) ? [[name, value]] : [];
  });
  return {
    PATH: searchPath(folders, account, context.snapshot.initialCwd),
    ...others,
    ...Object.fromEntries(regional),
  };
}

function thisAccount(): HostAccount {
  return { platform: hostPlatform(), variables: process.env, home: homedir(), temporary: tmpdir() };
}

interface Basis {
  /** Searched before the folders that the person has set. */
  folders: string[];
  others: ProcessEnvironment;
}

function posixBasis({ home, temporary }: HostAccount, shell: string): Basis {
  const others = {
    HOME: home,
    TMPDIR: temporary,
    TMP: temporary,
    TEMP: temporary,
    SHELL: shell,
    LANG: 'C.UTF-8',
  };
  return { folders: POSIX_FOLDERS, others };
}

function windowsBasis({ variables, home, temporary }: HostAccount): Basis {
  const location = resolveWindowsPowerShellLocation(variables.SystemRoot ?? variables.WINDIR);
  if (!location) throw unavailable();
  const { systemRoot, executablePath } = location;
  const system = win32.join(systemRoot, 'System32');
  const others = {
    SystemRoot: systemRoot,
    WINDIR: systemRoot,
    USERPROFILE: home,
    HOMEDRIVE: home.slice(0, 2),
    HOMEPATH: home.slice(2),
    TEMP: temporary,
    TMP: temporary,
    PATHEXT: '.COM;.EXE;.BAT;.CMD',
    COMSPEC: win32.join(system, 'cmd.exe'),
  };
  const folders = [system, systemRoot, win32.dirname(executablePath), win32.join(system, 'OpenSSH')];
  return { folders, others };
}

/**
 * The search path leaves out the folder that the agent works in: what lies there is no program of the
 * person's.
 */
function searchPath(first: string[], { platform, variables }: HostAccount, workFolder: string): string {
  const { delimiter, resolve } = pathsOf(platform);
  const name =
    platform === 'windows' ? Object.keys(variables).find((key) => key.toUpperCase() === 'PATH') : 'PATH';
  const own = (name && variables[name]) || '';
  const folders = new Map<string, string>();
  const given = [...first, ...own.slice(0, MAX_PATH_VARIABLE).split(delimiter)];
  for (const folder of given.slice(0, MAX_SEARCHED_FOLDERS)) {
    if (!isSearchableFolder(folder, platform)) continue;
    const key = folderKey(folder, platform);
    if (!folders.has(key)) folders.set(key, resolve(folder));
  }
  folders.delete(folderKey(workFolder, platform));
  return [...folders.values()].join(delimiter);
}

const unavailable = () => new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
