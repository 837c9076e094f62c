import type { ChildProcess } from 'node:child_process';

/**
 * Lets go of a child that nobody waits for any more: it is asked to end, and whether it does or not it
 * can neither keep this process open nor raise an error that nobody hears.
 */
export function retireProcess(child: ChildProcess): void {
  const sources = [child, child.stdout, child.stderr];
  for (const source of sources) source?.on('error', ignore);
  child.once('close', () => {
    for (const source of sources) source?.off('error', ignore);
  });
  try {
    child.kill();
  } catch {
    // It runs on until it ends by itself.
  }
  child.stdout?.destroy();
  child.stderr?.destroy();
  child.unref();
}

function ignore(): void {}
