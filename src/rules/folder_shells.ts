import type { LocalProfile } from '../types/local_profile';

const POSIX_SHELLS = new Set(['sh', 'bash', 'dash', 'zsh', 'ksh', 'ksh93']);
const POWERSHELLS = new Set(['powershell.exe', 'pwsh.exe', 'pwsh']);

export const programOf = (executable: string): string =>
  executable.split(/[\\/]/).at(-1)?.toLowerCase() ?? '';

/** Whether the program knows how to change the folder of a running shell of this kind. */
export function takesFolders({
  platform,
  shell,
  executable,
}: Pick<LocalProfile, 'platform' | 'shell' | 'executable'>): boolean {
  const program = programOf(executable);
  if (shell === 'posix') return platform !== 'win32' && POSIX_SHELLS.has(program);
  if (shell === 'cmd') return platform === 'win32' && program === 'cmd.exe';
  return shell === 'powershell' && POWERSHELLS.has(program);
}
