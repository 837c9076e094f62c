/**
 * Finds and ends all that one session leader has started, and nothing else. A shell's background jobs
 * sit in process groups of their own, and a program can leave the session and outlive the shell, so
 * every process is followed from the leader on and signalled by itself.
 */
import { execFile } from 'node:child_process';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { LocalProfileError } from '../local_terminal_profile_validation';
import { readStartTicks } from './proc_stat';

export type PosixPlatform = 'linux' | 'darwin';

export interface PosixProcessRecord {
  pid: number;
  parent: number;
  /** The session on Linux; the process group on macOS, which doesn't tell the session. */
  session: string;
  zombie: boolean;
  /** Only ever compared. */
  started: string;
}

/**
 * Process id to start, of all that one leader was ever seen to have started. Whoever follows the leader
 * keeps it, also past failures: a program whose parent has died is known by nothing else.
 */
export type OwnedProcesses = Map<number, string>;

/** The system as these functions see it; a recorded one stands in where the platform is another. */
export interface PosixSystem {
  readProcesses(): Promise<PosixProcessRecord[]>;
  /** Tells apart two processes that had the same id; null when this one has gone since the listing. */
  startOf(process: PosixProcessRecord): string | null;
  signal(pid: number, signal: 'SIGHUP' | 'SIGKILL'): void;
}

function systemOf(platform: PosixPlatform): PosixSystem {
  return {
    readProcesses: () => readPosixProcesses(platform),
    // Linux works the listed time out from the clock: set that, and every process looks like another.
    startOf: (listed) => (platform === 'linux' ? readStartTicks(listed.pid) : listed.started),
    signal: (pid, signal) => process.kill(pid, signal),
  };
}

/** What is left alive belongs to another user: no signal of ours can end it. */
export class UnreachableProcessesError extends LocalProfileError {
  constructor() {
    super('LOCAL_OPERATION_TIMEOUT');
  }
}

/** Less than the 2000 ms that the close of a terminal waits. */
const TERMINATION_TIMEOUT_MS = 1400;
const PASS_PAUSE_MS = 20;

/**
 * Records what the leader has started so far, and signals nothing. Gives the session's identifier, to be
 * handed in again as `previousSession`.
 */
export async function captureLocalPosixSession(
  pid: number,
  platform: PosixPlatform,
  owned: OwnedProcesses,
  previousSession: string | null = null,
  system = systemOf(platform),
): Promise<string> {
  requireTarget(pid);
  const listing = await system.readProcesses();
  const session = previousSession ?? findProcess(listing, pid)?.session ?? null;
  requireLeader(listing, pid, session, owned, system);
  followOwned(listing, session, owned, system);
  return session;
}

/**
 * Ends all that the leader has started, itself last, and returns once a fresh listing shows none of it
 * alive. `force` is asked ahead of every signal, so a change of mind counts at once.
 */
export async function terminateLocalPosixSession(
  pid: number,
  platform: PosixPlatform,
  force: () => boolean,
  previousSession: string | null,
  rememberSession: (session: string) => void,
  owned: OwnedProcesses,
  system = systemOf(platform),
): Promise<void> {
  requireTarget(pid);
  const deadline = performance.now() + TERMINATION_TIMEOUT_MS;
  let session = previousSession;
  let allRefuse = false;
  while (performance.now() < deadline) {
    // A busy machine may take too long for one listing, and still show the next one in time.
    const listing = await system.readProcesses().catch(() => null);
    if (!listing || isJustForked(listing, pid)) {
      await setTimeout(PASS_PAUSE_MS);
      continue;
    }
    if (session === null) {
      session = platform === 'linux' ? String(pid) : (findProcess(listing, pid)?.session ?? null);
      if (session !== null) rememberSession(session);
    }
    requireLeader(listing, pid, session, owned, system);
    const alive = followOwned(listing, session, owned, system).filter((process) => !process.zombie);
    if (alive.length === 0) return;
    const leaderLast = alive.sort((a, b) => Number(a.pid === pid) - Number(b.pid === pid));
    allRefuse = signalAll(leaderLast, force, system);
    await setTimeout(PASS_PAUSE_MS);
  }
  throw allRefuse ? new UnreachableProcessesError() : timedOut();
}

/**
 * True when every process refused. A forced end passes over them and goes on to the leader, whose death
 * makes the kernel hang up the foreground program, whoever owns it. A normal one stops instead: the
 * shell would give the terminal back before it ends, and that program would stay for good.
 */
function signalAll(processes: PosixProcessRecord[], force: () => boolean, system: PosixSystem): boolean {
  let refused = 0;
  for (const { pid } of processes) {
    const forced = force();
    try {
      system.signal(pid, forced ? 'SIGKILL' : 'SIGHUP');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ESRCH') continue;
      if (!forced) throw timedOut();
      refused += 1;
    }
  }
  return refused === processes.length;
}

/** Adds to `owned` what the leader has started since the last look; gives all of it that is listed. */
function followOwned(
  listing: PosixProcessRecord[],
  session: string,
  owned: OwnedProcesses,
  system: PosixSystem,
): PosixProcessRecord[] {
  const found = new Set<PosixProcessRecord>();
  const follow = (listed: PosixProcessRecord) => {
    const start = system.startOf(listed);
    const known = owned.get(listed.pid);
    // The system has given the id to a stranger.
    if (start !== null && known !== undefined && known !== start) return;
    if (start !== null) owned.set(listed.pid, start);
    found.add(listed);
  };
  for (const listed of listing) if (listed.session === session || owned.has(listed.pid)) follow(listed);
  // The set grows while it is walked.
  for (const { pid } of found) {
    for (const listed of listing) if (listed.parent === pid && !found.has(listed)) follow(listed);
  }
  return [...found];
}

function requireTarget(pid: number): void {
  if (!Number.isInteger(pid) || pid <= 1 || pid === process.pid)
    throw new LocalProfileError('LOCAL_PTY_START_FAILED');
}

/** A new terminal's process leaves our own session as its first step, which may take a moment to come. */
function isJustForked(listing: PosixProcessRecord[], pid: number): boolean {
  const target = findProcess(listing, pid);
  return target?.parent === process.pid && target.session === findProcess(listing, process.pid)?.session;
}

/** Fails ahead of every signal unless the target leads a session that is neither ours nor a stranger's. */
function requireLeader(
  listing: PosixProcessRecord[],
  pid: number,
  session: string | null,
  owned: OwnedProcesses,
  system: PosixSystem,
): asserts session is string {
  const leader = findProcess(listing, pid);
  const known = owned.get(pid);
  const start = leader && known !== undefined ? system.startOf(leader) : null;
  const sound =
    session === String(pid) &&
    session !== findProcess(listing, process.pid)?.session &&
    (!leader || leader.session === session) &&
    (start === null || start === known);
  if (!sound) throw timedOut();
}

const findProcess = (listing: PosixProcessRecord[], pid: number) =>
  listing.find((process) => process.pid === pid);

const queuedPosixReads = new Map<PosixPlatform, Promise<PosixProcessRecord[]>>();

/**
 * Requests share a listing only until it begins: it must show what a request's own signals have done.
 */
export function readPosixProcesses(platform: PosixPlatform): Promise<PosixProcessRecord[]> {
  const queued = queuedPosixReads.get(platform);
  if (queued) return queued;
  const read = setImmediate().then(() => {
    queuedPosixReads.delete(platform);
    return queryPosixProcesses(platform);
  });
  queuedPosixReads.set(platform, read);
  return read;
}

const LISTING = { timeout: 400, maxBuffer: 1024 * 1024, env: { PATH: '/usr/bin:/bin', LC_ALL: 'C' } };

export function queryPosixProcesses(platform: PosixPlatform): Promise<PosixProcessRecord[]> {
  const session = platform === 'darwin' ? 'pgid' : 'sid';
  return new Promise((resolve, reject) => {
    execFile('/bin/ps', ['-A', '-o', `pid=,ppid=,${session}=,stat=,lstart=`], LISTING, (error, output) => {
      const processes = error ? null : parseProcesses(output);
      if (processes) resolve(processes);
      else reject(timedOut());
    });
  });
}

const PROCESS_LINE = /^\s*(\d+)\s+(\d+)\s+([\da-fx]+)\s+(\S+)\s+(\S.*?)\s*$/i;

/** Null when any line has another form: a process that is left out would live on. */
export function parseProcesses(listing: string): PosixProcessRecord[] | null {
  const processes: PosixProcessRecord[] = [];
  for (const line of listing.split('\n')) {
    if (line.trim() === '') continue;
    const [, pid, parent, session, state, started] = PROCESS_LINE.exec(line) ?? [];
    if (!session || !state || !started) return null;
    const zombie = state.startsWith('Z');
    processes.push({ pid: Number(pid), parent: Number(parent), session, zombie, started });
  }
  return processes;
}

const timedOut = () => new LocalProfileError('LOCAL_OPERATION_TIMEOUT');
