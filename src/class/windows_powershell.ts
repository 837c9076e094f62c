import { win32 } from 'node:path';

export interface WindowsPowerShellLocation {
  systemRoot: string;
  executablePath: string;
}

const RELATIVE_PATH = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe';

/**
 * Finds the system's own PowerShell by the value that names the system's folder. Null if that isn't a plain
 * "Windows" folder on a drive. PowerShell is never looked up by name, since another program may have that
 * name.
 */
export function resolveWindowsPowerShellLocation(
  systemRoot: string | undefined,
): WindowsPowerShellLocation | null {
  if (!systemRoot || systemRoot !== systemRoot.trim() || systemRoot.includes('\0')) return null;
  if (systemRoot.split(/[\\/]/).includes('..')) return null;
  const root = win32.normalize(systemRoot);
  if (!/^[a-z]:\\/i.test(root) || win32.basename(root).toLowerCase() !== 'windows') return null;
  return { systemRoot: root, executablePath: win32.join(root, RELATIVE_PATH) };
}

/** The variables that a program of the system needs, without any of this program's own. */
export const systemProgramEnvironment = (systemRoot: string) => ({
  ...{ SystemRoot: systemRoot, WINDIR: systemRoot },
  PATH: win32.join(systemRoot, 'System32'),
});
