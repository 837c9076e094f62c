import { basename } from 'node:path';
import { readProcessStat } from '../../../local/proc_stat';
import { isShellName } from '../../process/shell_names';
import { querySystem } from '../../process/system_query';
import { findChildren } from './cwd';

const LIMITS = { timeoutMs: 400, maxBytes: 4096 };

/**
 * The name of the program that is in the foreground of a shell's terminal; empty if the system doesn't tell.
 */
export async function foregroundName(shell: number, platform: 'linux' | 'darwin'): Promise<string> {
  if (platform === 'linux') return readProcessStat(Number(readProcessStat(shell)?.foreground))?.name ?? '';
  const ask = async (field: string, process: string) =>
    (await querySystem('/bin/ps', ['-o', `${field}=`, '-p', process], LIMITS)).trim();
  try {
    return basename(await ask('comm', await ask('tpgid', String(shell))));
  } catch {
    return '';
  }
}

/**
 * The names of the programs that would end with a shell's terminal, where the system tells them. On macOS only
 * the one in the foreground is found.
 */
export async function findPrograms(shell: number, platform: 'linux' | 'darwin'): Promise<string[]> {
  try {
    const children = platform === 'linux' ? findChildren(shell) : [];
    const names = children.flatMap((child) => readProcessStat(Number(child))?.name ?? []);
    if (names.length > 0) return names;
  } catch {
    // The shell has just ended, or this kernel keeps no list of children.
  }
  // With `exec`, a program takes the place of the shell.
  const name = await foregroundName(shell, platform);
  return name && !isShellName(name.replace(/^-/, '')) ? [name] : [];
}
