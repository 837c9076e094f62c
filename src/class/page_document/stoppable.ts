/**
 * Lets a person stop work on a server. The page chooses an id for the work, which several calls may share.
 */

import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

interface Running {
  id: string;
  control: AbortController;
}

const running = new Set<Running>();

/**
 * Runs the work with a signal that fires when the person stops it. The work itself has to stop at a point
 * where nothing is left half done.
 */
export async function stoppable<T>(
  id: string | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const one = { id: id ?? '', control: new AbortController() };
  running.add(one);
  try {
    return await work(one.control.signal);
  } finally {
    running.delete(one);
  }
}

export function stopWork(id: string): void {
  if (!id) return;
  for (const one of running) if (one.id === id) one.control.abort(new Refusal(say('WORK_STOPPED')));
}
