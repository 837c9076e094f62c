import type { ChildProcess } from 'node:child_process';

/**
 * Lets go of a child process that nobody waits for any more. It is asked to end. Whether or not it does, it
 * can no longer keep this process open, nor raise an error that nobody handles.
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
    // The child couldn't be ended, so it runs until it ends by itself.
  }
  child.stdout?.destroy();
  child.stderr?.destroy();
  child.unref();
}

function ignore(): void {}
