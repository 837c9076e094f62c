/** Stands for the person who is asked whether a server can be trusted. */
import { setTimeout as wait } from 'node:timers/promises';
import { openNotices, trust } from '../../src/class/trust/notices';

/** Says yes to whatever is asked until the work is done. */
export async function agreeing<T>(work: Promise<T>): Promise<T> {
  let isDone = false;
  const done = () => {
    isDone = true;
  };
  work.then(done, done);
  while (!isDone) {
    for (const { id, kind } of openNotices()) if (kind !== 'changed') trust(id);
    await wait(5);
  }
  return work;
}
