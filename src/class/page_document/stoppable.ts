/** Work on a server that the person may stop: the page chooses an id for it, which several calls may share. */

import { Refusal } from '../../common/errors';
import { say } from '../../common/say';

interface Running {
  id: string;
  control: AbortController;
}

const running = new Set<Running>();

/** Gives the work a signal, which ends it where that leaves nothing half done. */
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
