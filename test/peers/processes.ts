import { readProcessStat } from '../../src/class/process/proc_stat';

/** Which of the processes still run. One that has ended and is not yet cleared away doesn't. */
export const alive = (pids: number[]) =>
  pids.filter((pid) => /[^ZX]/.test(readProcessStat(pid)?.state ?? ''));
