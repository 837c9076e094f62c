/** A command, until nothing that came from it is left. */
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
  /** The command lines of all that runs. */
  running(): string[];
  /**
   * Asks all of it at one moment to end: a shell would go on with its next line. Gives the ids of those asked. Windows
   * has no such question.
   */
  askToEnd?(command: ChildProcess): number[];
  /** The ids of those that are left, each looked for when it is asked for. */
  left(command: ChildProcess): Iterable<number>;
  /** Ends what there is, which may leave others behind. Gives the ids of what it has met; null once there is none. */
  endSome(command: ChildProcess): number[] | null;
}

export interface StartedCommand {
  command: ChildProcess;
  stdout: Readable;
  stderr: Readable;
}

/** Whoever is asked to end may clean up behind itself for so long. */
const ASK_LIMIT_MS = 5000;
const ASK_PAUSE_MS = 10;
/** Who cleans up starts a few. What starts more goes on with its work, and could fill the machine meanwhile. */
const MOST_NEW = 100;
/** More than a thousand processes that start others go in half of it. */
const END_LIMIT_MS = 2000;
/** What is left then belongs to another user, or waits for a disk. */
const LATE_PAUSE_MS = 500;
const LIST_MS = 100;
/** A look at thousands of them takes so long that a stop would have to wait for the next ones. */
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
  // What has outlived its command had its time, and may go on starting others meanwhile.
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

/** At once, and whenever they have changed. Gives the way to end that. */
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

/** Null when it is to be stopped before it has ended by itself. */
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
    // What goes on starting others would use any pause to fill the machine.
    if (isLate && met.join() === before) await setTimeout(LATE_PAUSE_MS);
    else await setImmediate();
    before = met.join();
  }
}
