/**
 * Finds and ends all processes that a session leader has started, and no others. A shell's background jobs
 * are in process groups of their own, and a program can leave the session and outlive the shell. So every
 * process is followed from the leader on, and gets its own signal.
 */

import { setTimeout } from 'node:timers/promises';
import { LocalError } from '../../local/local_error';
import { type PosixPlatform, type PosixProcessRecord, readPosixProcesses } from './posix_processes';

/**
 * For each process that a leader was ever seen to have started, its start time by process id. Keep this as
 * long as the leader is followed, even after errors: nothing else leads to a program whose parent has died.
 */
export type OwnedProcesses = Map<number, string>;

/** The system that these functions ask. On other platforms, tests use a recorded one. */
export interface PosixSystem {
  readProcesses(): Promise<PosixProcessRecord[]>;
  signal(pid: number, signal: 'SIGHUP' | 'SIGKILL'): void;
}

const systemOf = (platform: PosixPlatform): PosixSystem => ({
  readProcesses: () => readPosixProcesses(platform),
  signal: (pid, signal) => process.kill(pid, signal),
});

/** The processes that are left belong to another user, so our signals can't end them. */
export class UnreachableProcessesError extends LocalError {
  constructor() {
    super('LOCAL_OPERATION_TIMEOUT');
  }
}

/** Less than the 2000 ms that the close of a terminal waits. */
const TIMEOUT_MS = 1400;
const PASS_PAUSE_MS = 20;

/**
 * Notes what the leader has started so far, without sending a signal. Gives the session's id, to be passed as
 * `previousSession` the next time.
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
  requireLeader(listing, pid, session, owned);
  followOwned(listing, session, owned);
  return session;
}

/**
 * Ends everything that the leader has started, and then the leader. Settles when a new listing shows none of
 * it alive. `force` is asked before every signal, so a change takes effect at once.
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
  const deadline = performance.now() + TIMEOUT_MS;
  let session = previousSession;
  let allRefuse = false;
  // If the machine stood still meanwhile, the deadline may have passed though everything has ended. So there
  // is always one more look.
  for (let isLate = false; ; isLate = performance.now() >= deadline) {
    const listing = await system.readProcesses();
    if (session === null) {
      session = platform === 'linux' ? String(pid) : (findProcess(listing, pid)?.session ?? null);
      if (session !== null) rememberSession(session);
    }
    requireLeader(listing, pid, session, owned);
    const alive = followOwned(listing, session, owned).filter((process) => !process.zombie);
    if (alive.length === 0) return;
    if (isLate) throw allRefuse ? new UnreachableProcessesError() : timedOut();
    const leaderLast = alive.sort((a, b) => Number(a.pid === pid) - Number(b.pid === pid));
    allRefuse = signalAll(leaderLast, force, system);
    await setTimeout(PASS_PAUSE_MS);
  }
}

/**
 * True if every process refused. A forced end then goes on to the leader: its death makes the kernel hang up
 * the foreground program, whoever owns it. A normal end stops instead, since the shell would give the
 * terminal back before it ends, and that program would stay for good.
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

/**
 * Adds to `owned` what the leader has started since the last look, and gives all owned processes that are
 * listed.
 */
function followOwned(
  listing: PosixProcessRecord[],
  session: string,
  owned: OwnedProcesses,
): PosixProcessRecord[] {
  const found = new Set<PosixProcessRecord>();
  const follow = (listed: PosixProcessRecord) => {
    const known = owned.get(listed.pid) ?? listed.started;
    // The id belongs to another process by now.
    if (known !== listed.started) return;
    owned.set(listed.pid, known);
    found.add(listed);
  };
  for (const listed of listing) if (listed.session === session || owned.has(listed.pid)) follow(listed);
  // `found` grows during this loop, so that children of children are found too.
  for (const { pid } of found) {
    for (const listed of listing) if (listed.parent === pid && !found.has(listed)) follow(listed);
  }
  return [...found];
}

function requireTarget(pid: number): void {
  if (!Number.isInteger(pid) || pid <= 1 || pid === process.pid)
    throw new LocalError('LOCAL_PTY_START_FAILED');
}

/**
 * Throws unless the process leads a session that is neither this program's nor a stranger's. This runs before
 * any signal is sent.
 */
function requireLeader(
  listing: PosixProcessRecord[],
  pid: number,
  session: string | null,
  owned: OwnedProcesses,
): asserts session is string {
  const leader = findProcess(listing, pid);
  const sound =
    session === String(pid) &&
    session !== findProcess(listing, process.pid)?.session &&
    (!leader || (leader.session === session && leader.started === (owned.get(pid) ?? leader.started)));
  if (!sound) throw timedOut();
}

const findProcess = (listing: PosixProcessRecord[], pid: number) =>
  listing.find((process) => process.pid === pid);

const timedOut = () => new LocalError('LOCAL_OPERATION_TIMEOUT');
