/** Runs a command until nothing that came from it is left. */
import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';
import { setTimeout as startTimer } from 'node:timers';
import { setImmediate, setTimeout } from 'node:timers/promises';
import type { Progress } from '../operations';
import type { CommandEnd, CommandNews, CommandRequest, ListedProcess } from './messages';
import { PrintedText } from './printed_text';

/** How a platform keeps hold of all that a command starts. */
export interface ProcessKeeper {
  /** Throws only when nothing was started. */
  start(request: CommandRequest): StartedCommand;
  list(): ListedProcess[];
  /** The command lines of all processes that run. */
  running(): string[];
  /**
   * Asks all processes to end at one moment, since a shell would else go on with its next line. Gives their
   * ids. Windows has no such request.
   */
  askToEnd?(command: ChildProcess): number[];
  /** The ids of the processes that are left. Each is looked for only when the caller comes to it. */
  left(command: ChildProcess): Iterable<number>;
  /**
   * Ends the processes that there are, which may leave new ones behind. Gives the ids of those that it has
   * met; null once there are none.
   */
  endSome(command: ChildProcess): number[] | null;
}

export interface StartedCommand {
  command: ChildProcess;
  stdout: Readable;
  stderr: Readable;
}

/** How long processes that were asked to end may clean up after themselves. */
const ASK_LIMIT_MS = 5000;
const ASK_PAUSE_MS = 10;
/**
 * A process that cleans up starts a few others. One that starts more goes on with its work, and could fill
 * the machine meanwhile.
 */
const MOST_NEW = 100;
/** Half of this time is enough for more than a thousand processes that start others. */
const END_LIMIT_MS = 2000;
/**
 * Processes that are left after that belong to another user, or wait for a disk. This is the pause between
 * two tries.
 */
const LATE_PAUSE_MS = 500;
const LIST_MS = 100;
/**
 * The pause before the next list is so many times as long as the last list took. With thousands of processes,
 * a stop would else have to wait for the lists.
 */
const LIST_SHARE = 10;

export async function runCommand(
  keeper: ProcessKeeper,
  request: CommandRequest,
  progress: Progress<CommandNews>,
): Promise<CommandEnd> {
  let told: Promise<unknown> = Promise.resolve();
  const tell = (news: CommandNews) => {
    told = told.then(() => progress.tell(news));
    return told;
  };
  const started = startIn(keeper, request);
  if (!started) return { exitCode: null };
  const { command } = started;
  const printed = (['stdout', 'stderr'] as const).map(
    (stream) => new PrintedText(started[stream], (text) => tell({ stream, ...text }), request.keptBytes),
  );
  const stopListing = tellProcesses(keeper, tell);
  const exitCode = await endOf(command, progress.canceled);
  stopListing();
  const left = exitCode === null ? [] : keeper.running();
  if (left.length > 0) void tell({ left });
  // Processes that have outlived their command aren't asked: they had their time, and may go on starting
  // others.
  if (exitCode === null) await askAll(keeper, command);
  await endAll(keeper, command, () => tell({ unfinished: true }));
  await Promise.all(printed.map((text) => text.finish()));
  await told;
  return { exitCode };
}

/** Null when the folder is another one now, or the system has no room for a process. */
function startIn(keeper: ProcessKeeper, request: CommandRequest): StartedCommand | null {
  try {
    return keeper.start(request);
  } catch {
    return null;
  }
}

/** Tells the list of processes at once, and whenever it has changed. Gives the function that ends this. */
function tellProcesses(keeper: ProcessKeeper, tell: (news: CommandNews) => void): () => void {
  let last = '';
  let next: NodeJS.Timeout;
  const list = () => {
    const start = performance.now();
    const processes = keeper.list();
    if (processes.join() !== last) tell({ processes });
    last = processes.join();
    next = startTimer(list, Math.max(LIST_MS, LIST_SHARE * (performance.now() - start)));
  };
  list();
  return () => clearTimeout(next);
}

/** The command's exit code; null when it is to be stopped before it has ended by itself. */
function endOf(command: ChildProcess, canceled: AbortSignal): Promise<number | null> {
  return new Promise((resolve) => {
    command.once('exit', resolve);
    command.once('error', () => resolve(null));
    canceled.addEventListener('abort', () => resolve(null), { once: true });
    if (canceled.aborted) resolve(null);
  });
}

async function askAll(keeper: ProcessKeeper, command: ChildProcess): Promise<void> {
  if (!keeper.askToEnd) return;
  const deadline = performance.now() + ASK_LIMIT_MS;
  const asked = new Set(keeper.askToEnd(command));
  const isEnding = () => {
    let met = 0;
    let started = 0;
    for (const pid of keeper.left(command)) {
      met += 1;
      if (!asked.has(pid)) started += 1;
      if (started > MOST_NEW) return false;
    }
    return met > 0;
  };
  while (isEnding() && performance.now() < deadline) await setTimeout(ASK_PAUSE_MS);
}

async function endAll(keeper: ProcessKeeper, command: ChildProcess, onLate: () => void): Promise<void> {
  const deadline = performance.now() + END_LIMIT_MS;
  let isLate = false;
  let before = '';
  for (let met = keeper.endSome(command); met; met = keeper.endSome(command)) {
    if (!isLate && performance.now() >= deadline) {
      isLate = true;
      onLate();
    }
    // Processes that go on starting others would use any pause to fill the machine.
    if (isLate && met.join() === before) await setTimeout(LATE_PAUSE_MS);
    else await setImmediate();
    before = met.join();
  }
}
