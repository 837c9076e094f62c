/**
 * Remembers, for as long as the program runs, what has arrived of a folder whose transfer isn't done. So the
 * next attempt moves nothing twice, and leaves alone what somebody has changed since.
 */
import type { TransferTask } from './types';

interface ArrivedFile {
  /** When the file had been changed last at its source, as its folder was listed there. */
  changed: number;
  /** The size of the file that has arrived. */
  size: number;
  /** The time that the file has got on this machine; a server tells such a time only in minutes. */
  modified?: number;
}

/** The files by their paths at the source. */
export class ArrivedFiles extends Map<string, ArrivedFile> {
  /** `isWhole` is false where an earlier run of the program may have moved some. */
  constructor(readonly isWhole: boolean) {
    super();
  }
}

const byTask = new Map<string, ArrivedFiles>();

export function arrivedFiles({ taskId, previousAttempts }: TransferTask): ArrivedFiles {
  // After an attempt that was completed, only the files that it had left out are moved.
  const isWhole =
    previousAttempts.length === 0 || previousAttempts.some(({ state }) => state === 'completed');
  const arrived = byTask.get(taskId) ?? new ArrivedFiles(isWhole);
  byTask.set(taskId, arrived);
  return arrived;
}

/** Forgets the files of a task when no attempt follows that would have to know them. */
export const forgetArrived = (taskId: string): boolean => byTask.delete(taskId);
