/**
 * Finds a shell's current folder on Linux from what the kernel knows of the process, never from what the
 * shell prints. The answer is null whenever it isn't certain; no error is thrown.
 */
import { readFileSync, readlinkSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { systemPath, textOfPath } from '../../../common/byte_names';
import { parseProcessStat } from '../../../local/proc_stat';
import { isShellName } from '../../process/shell_names';

export type CwdReader = () => Promise<string | null>;

/** The questions that a reader asks the kernel. */
export interface ProcessSystem {
  readProcessStat(pid: number): Promise<string>;
  readDirectory(pid: number): Promise<string>;
  hasChildProcesses(pid: number): Promise<boolean>;
  /** Whether the process really is in the folder that has this path here. */
  sameDirectory(pid: number, directory: string): Promise<boolean>;
}

const MAX_DIRECTORY_BYTES = 32_768;

/**
 * The kernel's own files are read synchronously: that takes some 20 microseconds, a tenth of what an
 * asynchronous read costs, and every terminal asks each second. Only the folder itself may be on a disk that
 * hangs.
 */
const procFileSystem: ProcessSystem = {
  readProcessStat: async (pid) => readFileSync(`/proc/${pid}/stat`, 'utf8'),
  readDirectory: async (pid) => textOfPath(readlinkSync(`/proc/${pid}/cwd`, 'buffer')),
  hasChildProcesses: async (pid) => findChildren(pid).length > 0,
  async sameDirectory(pid, directory) {
    const [inside, named] = await Promise.all(
      [`/proc/${pid}/cwd`, systemPath(directory)].map((path) => stat(path, { bigint: true })),
    );
    if (!inside?.isDirectory() || !named?.isDirectory()) return false;
    return inside.dev === named.dev && inside.ino === named.ino;
  },
};

/** The ids of the processes that the shell has started and that end with its terminal. */
export function findChildren(shell: number): string[] {
  return readFileSync(`/proc/${shell}/task/${shell}/children`, 'utf8')
    .split(' ')
    .filter((child) => child !== '' && !outlastsTerminal(child));
}

/**
 * Whether a process ignores the hang-up, as under `nohup`, and so goes on when its terminal closes. The last
 * bit of the mask stands for that signal.
 */
function outlastsTerminal(pid: string): boolean {
  const ignored = /^SigIgn:\s*([\da-f]+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? '0';
  return Number.parseInt(ignored.slice(-1), 16) % 2 === 1;
}

/**
 * The start time of the process is noted right away. If that fails, the answer is always null, since the id
 * may belong to another process by then.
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
  /**
   * False while a program runs in the foreground: it has a folder of its own, and may be about to change the
   * shell's.
   */
  const isIdleShell = async () => {
    const known = await captured;
    const stat = known === null ? null : await readStat();
    if (!stat || stat.startTicks !== known || /^[ZXx]/.test(stat.state)) return false;
    // With `exec`, a program takes the place of the shell.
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
      // The process has gone, or the kernel doesn't give the answer.
      return null;
    }
  };
}
