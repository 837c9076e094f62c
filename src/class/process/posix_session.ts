/**
 * Finds and ends all that one session leader has started, and nothing else. A shell's background jobs
 * sit in process groups of their own, and a program can leave the session and outlive the shell, so
 * every process is followed from the leader on and signalled by itself.
 */

import { setTimeout } from 'node:timers/promises';
import { LocalError } from '../../local/local_error';
import { type PosixPlatform, type PosixProcessRecord, readPosixProcesses } from './posix_processes';

/**
 * Process id to start, of all that one leader was ever seen to have started. Whoever follows the leader
 * keeps it, also past failures: a program whose parent has died is known by nothing else.
 */
export type OwnedProcesses = Map<number, string>;

/** The system as these functions see it; a recorded one stands in where the platform is another. */
export interface PosixSystem {
  readProcesses(): Promise<PosixProcessRecord[]>;
  signal(pid: number, signal: 'SIGHUP' | 'SIGKILL'): void;
}

const systemOf = (platform: PosixPlatform): PosixSystem => ({
  readProcesses: () => readPosixProcesses(platform),
  signal: (pid, signal) => process.kill(pid, signal),
});

/** What is left alive belongs to another user: no signal of ours can end it. */
export class UnreachableProcessesError extends LocalError {
  constructor() {
    super('LOCAL_OPERATION_TIMEOUT');
  }
}

/** Less than the 2000 ms that the close of a terminal waits. */
const TIMEOUT_MS = 1400;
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
  requireLeader(listing, pid, session, owned);
  followOwned(listing, session, owned);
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
  const deadline = performance.now() + TIMEOUT_MS;
  let session = previousSession;
  let allRefuse = false;
  // A machine that stood still meanwhile may be past the deadline with everything ended: the last look decides.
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
): PosixProcessRecord[] {
  const found = new Set<PosixProcessRecord>();
  const follow = (listed: PosixProcessRecord) => {
    const known = owned.get(listed.pid) ?? listed.started;
    // The system has given the id to a stranger.
    if (known !== listed.started) return;
    owned.set(listed.pid, known);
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
    throw new LocalError('LOCAL_PTY_START_FAILED');
}

/** Fails ahead of every signal unless the target leads a session that is neither ours nor a stranger's. */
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
