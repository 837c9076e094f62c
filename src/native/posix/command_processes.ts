import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process';
import { closeSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { Socket } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import { readProcessStat } from '../../local/proc_stat';
import type { CommandRequest, ListedProcess } from '../command/messages';
import type { ProcessKeeper, StartedCommand } from '../command/run_command';
import { changed } from '../identity';
import { PosixFolder } from './folder';
import { clearAway, hasChildren, openPipe, takeOverOrphans } from './process_calls';

/**
 * On Linux this process takes over whatever loses its parent, so that nothing of a command gets away. The command
 * stays in our session and process group: by these the program finds it, should we be killed.
 */
export const orphanKeeper: ProcessKeeper = {
  start(request) {
    takeOverOrphans();
    return start(request);
  },
  list: () => withDescendants(process.pid),
  running: () => [...descendants()].flatMap((pid) => lineOf(pid) || []),
  askToEnd() {
    const all = standStill();
    for (const signal of ['SIGTERM', 'SIGCONT'] as const) for (const pid of all) send(pid, signal);
    return all;
  },
  left(command) {
    for (const pid of lookForChildren()(process.pid)) clearAwayEnded(pid, command);
    return descendants();
  },
  endSome(command) {
    if (!hasChildren()) return null;
    const all = standStill();
    for (const pid of all) send(pid, 'SIGKILL');
    for (const pid of lookForChildren()(process.pid)) clearAwayEnded(pid, command);
    return all;
  },
};

/** On macOS the program ends the whole session, this process included, when the command has ended. */
export const sessionKeeper: ProcessKeeper = {
  start,
  list: () => [],
  running: () => [],
  askToEnd({ pid }) {
    return pid !== undefined && send(pid, 'SIGTERM') ? [pid] : [];
  },
  left: (command) => (command.pid !== undefined && isRunning(command) ? [command.pid] : []),
  endSome(command) {
    if (command.pid === undefined || !isRunning(command)) return null;
    send(command.pid, 'SIGKILL');
    return [command.pid];
  },
};

/**
 * Suspends all processes of the command. Each stands still before its children are looked for, so that it
 * can't start others later. Killing them at once would make room in a full process table for those that start
 * the next ones.
 */
function standStill(): number[] {
  const stopped = new Set<number>();
  // Children of a process that has ended meanwhile are this process's own now, so they are looked for again.
  for (let before = -1; before < stopped.size; ) {
    before = stopped.size;
    for (const pid of descendants()) if (send(pid, 'SIGSTOP')) stopped.add(pid);
  }
  return [...stopped];
}

function* descendants(of = process.pid, childrenOf = lookForChildren()): Generator<number> {
  for (const pid of childrenOf(of)) {
    yield pid;
    yield* descendants(pid, childrenOf);
  }
}

/**
 * Clears away a process that has ended. For the command itself Node does that, after which its id can be
 * another process's.
 */
function clearAwayEnded(pid: number, command: ChildProcess): void {
  if (pid !== command.pid || !isRunning(command)) clearAway(pid);
}

/** The command line of a process; empty when it has ended. */
const lineOf = (pid: number): string =>
  (unlessGone(() => readFileSync(`/proc/${pid}/cmdline`, 'utf8')) ?? '').replaceAll('\0', ' ').trim();

const isRunning = ({ exitCode, signalCode }: ChildProcess) => exitCode === null && signalCode === null;

function start({ executable, args, script, environment, folder: expected }: CommandRequest): StartedCommand {
  using folder = PosixFolder.reach(expected.path);
  if (!folder.isIdentity(expected)) throw changed();
  folder.enter();
  const [stdout, stderr] = [new Pipe(), new Pipe()];
  try {
    const stdio: StdioOptions = ['ignore', stdout.writing, stderr.writing];
    if (script !== undefined) stdio.push('pipe');
    const command = spawn(executable, args, { env: environment, stdio });
    const input = command.stdio[3] as Writable | undefined;
    // The command may end before it has read all of it.
    input?.on('error', () => undefined).end(script);
    return { command, stdout: stdout.source, stderr: stderr.source };
  } finally {
    // This process's own ends would keep the pipes open when everybody else has gone.
    for (const { writing } of [stdout, stderr]) closeSync(writing);
  }
}

class Pipe {
  readonly writing: number;
  readonly source: Readable;

  constructor() {
    const { reading, writing } = openPipe();
    this.writing = writing;
    this.source = new Socket({ fd: reading, readable: true, writable: false });
  }
}

/** False when the process has gone already, or is another user's. Then it is waited for. */
function send(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}

type FindChildren = (pid: number) => number[];

/** Some kernels are built without the lists of a process's children. */
const lookForChildren: () => FindChildren = existsSync(`/proc/self/task/${process.pid}/children`)
  ? () => listedChildren
  : scanForChildren;

function withDescendants(pid: number, childrenOf = lookForChildren()): ListedProcess[] {
  const stat = readProcessStat(pid);
  if (!stat) return [];
  return [[pid, stat.startTicks], ...childrenOf(pid).flatMap((child) => withDescendants(child, childrenOf))];
}

function listedChildren(pid: number): number[] {
  const threads = unlessGone(() => readdirSync(`/proc/${pid}/task`)) ?? [];
  return threads.flatMap((thread) => {
    const list = unlessGone(() => readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8')) ?? '';
    return list.split(' ').filter(Boolean).map(Number);
  });
}

/** Looks at every process of the machine, once for all questions. */
function scanForChildren(): FindChildren {
  const children = new Map<string, number[]>();
  for (const pid of readdirSync('/proc').map(Number).filter(Number.isInteger)) {
    const parent = readProcessStat(pid)?.parent ?? '';
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  return (pid) => children.get(String(pid)) ?? [];
}

/** Null when the process or its thread has ended meanwhile. */
function unlessGone<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
