/**
 * Tells a shell's folder on Linux from what the kernel knows of the process; what the shell prints is
 * never asked. The answer is null whenever it isn't certain, and a reader never fails.
 */
import { readFileSync, readlinkSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { systemPath, textOfPath } from '../../../common/byte_names';
import { parseProcessStat } from '../../../local/proc_stat';
import { isShellName } from '../../process/shell_names';

export type CwdReader = () => Promise<string | null>;

/** The kernel as a reader asks it. */
export interface ProcessSystem {
  readProcessStat(pid: number): Promise<string>;
  readDirectory(pid: number): Promise<string>;
  hasChildProcesses(pid: number): Promise<boolean>;
  /** Whether the process really is in the folder that goes by this name here. */
  sameDirectory(pid: number, directory: string): Promise<boolean>;
}

const MAX_DIRECTORY_BYTES = 32_768;

/**
 * What the kernel itself answers is read at once: that takes some 20 microseconds, a tenth of what a wait
 * for it costs, and every terminal asks each second. Only a folder may lie on a disk that hangs.
 */
const procFileSystem: ProcessSystem = {
  readProcessStat: async (pid) => readFileSync(`/proc/${pid}/stat`, 'utf8'),
  readDirectory: async (pid) => textOfPath(readlinkSync(`/proc/${pid}/cwd`, 'buffer')),
  hasChildProcesses: async (pid) =>
    readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')
      .split(' ')
      .some((child) => child !== '' && !outlastsTerminal(child)),
  async sameDirectory(pid, directory) {
    const [inside, named] = await Promise.all(
      [`/proc/${pid}/cwd`, systemPath(directory)].map((path) => stat(path, { bigint: true })),
    );
    if (!inside?.isDirectory() || !named?.isDirectory()) return false;
    return inside.dev === named.dev && inside.ino === named.ino;
  },
};

/** One that ignores the hang-up, as under `nohup`, goes on by itself: the last of its signals' bits is set. */
function outlastsTerminal(pid: string): boolean {
  const ignored = /^SigIgn:\s*([\da-f]+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? '0';
  return Number.parseInt(ignored.slice(-1), 16) % 2 === 1;
}

/**
 * Remembers who the process is as soon as it is made. When that fails it answers null for good: the
 * id may by then belong to another process.
 */
export function createLocalProcessCwdReader(
  pid: number,
  isAlive: () => boolean,
  system = procFileSystem,
): CwdReader {
  if (!Number.isSafeInteger(pid) || pid < 1 || pid === process.pid) return async () => null;

  const readStat = async () => parseProcessStat(await system.readProcessStat(pid), pid);
  const captured = readStat().then(
    (stat) => (isAlive() && stat ? stat.startTicks : null),
    () => null,
  );

  let wasShell = false;
  /** A program in the foreground has a folder of its own, and may be about to change the shell's. */
  const isIdleShell = async () => {
    const known = await captured;
    const stat = known === null ? null : await readStat();
    if (!stat || stat.startTicks !== known || /^[ZXx]/.test(stat.state)) return false;
    // By `exec` a program takes the place of the shell.
    const isShell = isShellName(stat.name);
    wasShell ||= isShell;
    if (wasShell && !isShell) return false;
    const leads = stat.session === String(pid) && stat.foreground === stat.session;
    return leads && !(await system.hasChildProcesses(pid));
  };

  return async () => {
    try {
      await captured;
      if (!isAlive() || !(await isIdleShell())) return null;
      const directory = await system.readDirectory(pid);
      const valid = isAbsolute(directory) && !directory.includes('\0');
      if (!valid || Buffer.byteLength(directory) > MAX_DIRECTORY_BYTES) return null;
      if (!(await system.sameDirectory(pid, directory))) return null;
      return (await isIdleShell()) && isAlive() ? directory : null;
    } catch {
      // The process has gone meanwhile, or its kernel doesn't tell.
      return null;
    }
  };
}
