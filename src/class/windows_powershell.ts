import { win32 } from 'node:path';

export interface WindowsPowerShellLocation {
  systemRoot: string;
  executablePath: string;
}

const RELATIVE_PATH = 'System32\\WindowsPowerShell\\v1.0\\powershell.exe';

/**
 * The system's own PowerShell, from the value that names the system's folder; null for anything but a
 * plain "Windows" folder on a drive. It is never looked up by name: another program may have that.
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

/** All that a program of the system needs, and nothing of this program's own. */
export const systemProgramEnvironment = (systemRoot: string) => ({
  ...{ SystemRoot: systemRoot, WINDIR: systemRoot },
  PATH: win32.join(systemRoot, 'System32'),
});
