/** The environment variables that a local shell may get. */
import type { LocalPlatform } from '../types/local_profile';

/** Variables that never hold a secret. */
export const PUBLIC_VARIABLE = /^(?:LANG|TZ|COLORTERM|TERM_PROGRAM|LC_[A-Z0-9_]+)$/;

const POSIX_NAMES = ['HOME', 'PATH', 'SHELL', 'TMPDIR'];
const STARTUP_NAMES: Record<LocalPlatform | 'wsl', readonly string[]> = {
  win32: [
    ...['SystemRoot', 'WINDIR', 'COMSPEC', 'USERPROFILE', 'HOMEDRIVE', 'HOMEPATH'],
    ...['TEMP', 'TMP', 'PATH', 'PATHEXT'],
  ],
  darwin: POSIX_NAMES,
  linux: POSIX_NAMES,
  // A WSL distribution has paths of its own. Those of Windows mean nothing in it.
  wsl: [],
};

/** The variables that most people want their shells to have. */
export function suggestedVariables(target: LocalPlatform | 'wsl'): string[] {
  const locale = ['LANG', 'LC_ALL', 'LC_CTYPE', 'LC_MESSAGES'];
  return [...STARTUP_NAMES[target], ...locale, 'TZ', 'COLORTERM', 'TERM_PROGRAM'];
}

/** Names with the same key mean the same variable: Windows ignores their letter case. */
export function variableKey(name: string, target: LocalPlatform | 'wsl'): string {
  return target === 'win32' ? name.toUpperCase() : name;
}

export function mayInherit(name: string, target: LocalPlatform | 'wsl'): boolean {
  const key = variableKey(name, target);
  const isStartup = STARTUP_NAMES[target].some((known) => variableKey(known, target) === key);
  return /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && (isStartup || PUBLIC_VARIABLE.test(key));
}
