/**
 * A build that nobody has used yet may not work here. Until its window stands, a process of its own looks after it,
 * and starts the former build again when it fails.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { basename, dirname, join } from 'node:path';
import {
  buildFolder,
  dropNext,
  NO_FAILURE,
  nameIn,
  readEntry,
  tidyBuilds,
  writeEntry,
} from '../common/builds';

const dist = dirname(buildFolder);
let trial: { entry: string; watcher: ChildProcess } | undefined;

export function beginTrial(args: string[]): void {
  const entry = readEntry(dist, 'next');
  if (nameIn(entry) !== basename(buildFolder)) return;
  const script = join(import.meta.dirname, 'build_watcher.cjs');
  const watcher = spawn(process.execPath, [script, String(process.pid), ...args], {
    stdio: ['pipe', 'inherit', 'inherit'],
    detached: true,
  });
  watcher.on('error', (error) => console.error(error));
  watcher.unref();
  // The watcher ends once it has heard enough, and what is then written to it fails.
  watcher.stdin?.on('error', () => {});
  trial = { entry, watcher };
  // A build that a signal ends has not failed, however early that is.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.once(signal, () => {
      leaveTrial();
      if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
    });
  }
}

/** The window stands: from now on the launcher starts this build. */
export function passTrial(): void {
  if (!trial) return;
  const { entry } = trial;
  try {
    const former = readEntry(dist, 'current');
    // Another window may have been quicker.
    if (former !== entry) {
      writeEntry(dist, 'current', entry);
      // Of the builds between the two nobody knows whether they work.
      tidyBuilds(dist, 1, nameIn(former));
    }
    // Another build may be waiting in `next` by now.
    if (readEntry(dist, 'next') === entry) dropNext(dist);
  } catch (error) {
    // The program runs, and the next start tries this build once more.
    console.error(error);
  }
  endTrial(NO_FAILURE);
}

/** The person has ended the program, or another one runs already: the next start tries again. */
export function leaveTrial(): void {
  endTrial(NO_FAILURE);
}

/** True when the former build starts in place of this one, which then has only to end. */
export function failTrial(reason: string): boolean {
  const isTried = trial !== undefined;
  endTrial(reason);
  return isTried;
}

function endTrial(result: string): void {
  trial?.watcher.stdin?.end(result);
  trial = undefined;
}
