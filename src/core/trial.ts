/**
 * Tries a new build, which may not work on this machine. Until its window has opened, another process watches
 * over it, and starts the former build again if it fails.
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
  // The watcher may end before this process, and writing to it then fails.
  watcher.stdin?.on('error', () => {});
  trial = { entry, watcher };
  // A build that is ended by a signal hasn't failed, however early that is.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.once(signal, () => {
      leaveTrial();
      if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
    });
  }
}

/** Call this when the window has opened. From now on the launcher starts this build. */
export function passTrial(): void {
  if (!trial) return;
  const { entry } = trial;
  try {
    const former = readEntry(dist, 'current');
    // Another instance may have done this already.
    if (former !== entry) {
      writeEntry(dist, 'current', entry);
      // Removes the builds between the two, since nobody knows whether they work.
      tidyBuilds(dist, 1, nameIn(former));
    }
    // `next` may name another build by now.
    if (readEntry(dist, 'next') === entry) dropNext(dist);
  } catch (error) {
    // The program works all the same, and the next start tries this build again.
    console.error(error);
  }
  endTrial(NO_FAILURE);
}

/**
 * Call this when the person ends the program early, or another instance is running already. The next start
 * then tries the build again.
 */
export function leaveTrial(): void {
  endTrial(NO_FAILURE);
}

/** True if the former build is started instead. This process then only has to end. */
export function failTrial(reason: string): boolean {
  const isTried = trial !== undefined;
  endTrial(reason);
  return isTried;
}

function endTrial(result: string): void {
  trial?.watcher.stdin?.end(result);
  trial = undefined;
}
