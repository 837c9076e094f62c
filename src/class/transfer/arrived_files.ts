/**
 * What has arrived of a folder whose transfer isn't done, for as long as the program runs. By it the next attempt moves
 * nothing twice, and leaves alone what somebody has changed since.
 */
import type { TransferTask } from './types';

interface ArrivedFile {
  /** When it had been changed last where it comes from, as its folder was listed there. */
  changed: number;
  /** How it has arrived. */
  size: number;
  /** The time that it has got on this machine; a server tells that of its own only in minutes. */
  modified?: number;
}

/** By their paths where they come from. */
export class ArrivedFiles extends Map<string, ArrivedFile> {
  /** `isWhole` is false where an earlier run of the program may have moved some. */
  constructor(readonly isWhole: boolean) {
    super();
  }
}

const byTask = new Map<string, ArrivedFiles>();

export function arrivedFiles({ taskId, previousAttempts }: TransferTask): ArrivedFiles {
  // After an attempt that was completed, only what that had left out is moved.
  const isWhole =
    previousAttempts.length === 0 || previousAttempts.some(({ state }) => state === 'completed');
  const arrived = byTask.get(taskId) ?? new ArrivedFiles(isWhole);
  byTask.set(taskId, arrived);
  return arrived;
}

/** No attempt follows that would have to know. */
export const forgetArrived = (taskId: string): boolean => byTask.delete(taskId);
