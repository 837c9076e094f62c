/** The places where this machine's shells are looked for. They are fixed; the search path isn't used. */
import { userInfo } from 'node:os';
import { posix, win32 } from 'node:path';
import type { LocalPlatform, LocalShell } from '../../../types/local_profile';
import { resolveWindowsPowerShellLocation } from '../../windows_powershell';
import type { Environment } from './environment';

export interface ShellCandidate {
  name: string;
  shell: LocalShell;
  executable: string;
  /** On Windows, the folder that the real program must be in. */
  trustedRoot?: string;
}

const MAX_NAME_LENGTH = 32;

/** Shortens what a system calls a shell to the length that a profile's name may have. */
export const profileName = (text: string) => [...text].slice(0, MAX_NAME_LENGTH).join('');

/** Sorted so that the first shell that can be used becomes the default. */
export function platformCandidates(
  platform: LocalPlatform,
  environment: Environment = process.env,
): ShellCandidate[] {
  if (platform === 'win32') return windowsCandidates(environment);
  const fixed =
    platform === 'darwin' ? ['/bin/zsh', '/bin/bash', '/bin/sh'] : ['/bin/bash', '/bin/zsh', '/bin/sh'];
  const login = platform === 'darwin' ? macLoginShell() : environment.SHELL;
  return [...new Set([login, ...fixed])].filter(isText).map((executable) => {
    const name = executable.slice(executable.lastIndexOf('/') + 1);
    return { name: profileName(name), shell: name === 'pwsh' ? 'powershell' : 'posix', executable };
  });
}

const isText = (value: string | null | undefined): value is string => !!value;

/**
 * The account's shell is asked for, since programs started from the desktop of macOS get no SHELL variable.
 */
function macLoginShell(): string | null {
  try {
    return userInfo().shell;
  } catch {
    return null;
  }
}

function windowsCandidates(environment: Environment): ShellCandidate[] {
  const roots = [environment.ProgramW6432, environment.ProgramFiles].filter(isProgramRoot);
  const candidates: ShellCandidate[] = [...new Set(roots)].map((trustedRoot) => ({
    name: 'PowerShell',
    shell: 'powershell',
    executable: win32.join(trustedRoot, 'PowerShell\\7\\pwsh.exe'),
    trustedRoot,
  }));
  const system = resolveWindowsPowerShellLocation(environment.SystemRoot ?? environment.WINDIR);
  if (!system) return candidates;
  const { systemRoot: trustedRoot, executablePath } = system;
  const cmd = win32.join(trustedRoot, 'System32\\cmd.exe');
  return [
    ...candidates,
    { name: 'Windows PowerShell', shell: 'powershell', executable: executablePath, trustedRoot },
    { name: 'CMD', shell: 'cmd', executable: cmd, trustedRoot },
  ];
}

function isProgramRoot(value: string | undefined): value is string {
  if (value === undefined || value !== value.trim() || !/^[a-z]:[\\/]/i.test(value)) return false;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
  if (/[\0-\x1f]/.test(value) || value.split(/[\\/]/).includes('..')) return false;
  return /^program files(?: \(x86\))?$/i.test(win32.basename(value));
}

export function detectedArguments({ shell, executable }: ShellCandidate, platform: LocalPlatform): string[] {
  if (shell === 'powershell') return ['-NoLogo'];
  // On macOS, terminals start shells as login shells, since only those read the person's settings there.
  const login = platform === 'darwin' && ['zsh', 'bash', 'sh'].includes(posix.basename(executable));
  return login ? ['-l'] : [];
}
