import { basename } from 'node:path';
import { readProcessStat } from '../../../local/proc_stat';
import { querySystem } from '../../process/system_query';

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
