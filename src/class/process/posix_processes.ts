import { readdir } from 'node:fs/promises';
import { setImmediate } from 'node:timers/promises';
import { LocalError } from '../../local/local_error';
import { readProcessStat } from '../../local/proc_stat';
import { querySystem } from './system_query';

export type PosixPlatform = 'linux' | 'darwin';

export interface PosixProcessRecord {
  pid: number;
  parent: number;
  /** The session on Linux; the process group on macOS, which doesn't tell the session. */
  session: string;
  /** True if the process has ended and its parent hasn't cleared it away yet. */
  zombie: boolean;
  /** The start time, which tells apart two processes that had the same id. It is only ever compared. */
  started: string;
}

const queuedPosixReads = new Map<PosixPlatform, Promise<PosixProcessRecord[]>>();

/**
 * Lists every process of the machine. Callers share a listing only before it begins, since it must show the
 * effect of the signals that they have sent.
 */
export function readPosixProcesses(platform: PosixPlatform): Promise<PosixProcessRecord[]> {
  const queued = queuedPosixReads.get(platform);
  if (queued) return queued;
  const read = setImmediate().then(() => {
    queuedPosixReads.delete(platform);
    return platform === 'linux' ? readProcFileSystem() : queryPosixProcesses();
  });
  queuedPosixReads.set(platform, read);
  return read;
}

/** The number of processes that are read without a break, which takes some 2 ms. */
const SLICE = 64;

/**
 * Reads the kernel's own files. On a machine that was busy with builds, `ps` took more than a second, and no
 * terminal could be closed.
 */
async function readProcFileSystem(): Promise<PosixProcessRecord[]> {
  const processes: PosixProcessRecord[] = [];
  const pids = (await readdir('/proc')).map(Number).filter(Number.isInteger);
  for (const [index, pid] of pids.entries()) {
    if (index % SLICE === SLICE - 1) await setImmediate();
    const stat = readProcessStat(pid);
    // The process has ended since it was listed.
    if (!stat || /[Xx]/.test(stat.state)) continue;
    const { parent, session, startTicks: started } = stat;
    processes.push({ pid, parent: Number(parent), session, zombie: stat.state === 'Z', started });
  }
  return processes;
}

const LIMITS = { timeoutMs: 400, maxBytes: 1024 * 1024 };

async function queryPosixProcesses(): Promise<PosixProcessRecord[]> {
  const args = ['-A', '-o', 'pid=,ppid=,pgid=,stat=,lstart='];
  const listing = await querySystem('/bin/ps', args, LIMITS).catch(() => null);
  const processes = listing === null ? null : parseProcesses(listing);
  if (!processes) throw new LocalError('LOCAL_OPERATION_TIMEOUT');
  return processes;
}

const PROCESS_LINE = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(\S.*?)\s*$/;

/** Null if any line has another form, since a process that is left out would never be ended. */
export function parseProcesses(listing: string): PosixProcessRecord[] | null {
  const processes: PosixProcessRecord[] = [];
  for (const line of listing.split('\n')) {
    if (line.trim() === '') continue;
    const [, pid, parent, session, state, started] = PROCESS_LINE.exec(line) ?? [];
    if (!session || !state || !started) return null;
    processes.push({
      pid: Number(pid),
      parent: Number(parent),
      session,
      zombie: state.startsWith('Z'),
      started,
    });
  }
  return processes;
}
