import type { TransferExecution } from './execution';
import { isActive, isTransferHistory, mayBeRetried } from './state';
import type { TransferCapabilities, TransferTask } from './types';

/** What can be done about a task now. */
export function capabilitiesOf(
  task: TransferTask,
  execution: TransferExecution | undefined,
  /** The task's server has an open session, or its saved host can be connected to. */
  isReachable: boolean,
  isConnected: boolean,
): TransferCapabilities {
  const { state, phase } = task;
  return {
    pause: execution?.mayPause === true && state === 'running' && phase === 'transferring',
    resume: execution !== undefined && state === 'paused',
    cancel: isActive(task),
    // An attempt that hasn't let go of its files would keep the next one from opening them.
    retry: isReachable && mayBeRetried(task) && (!execution || execution.isOver),
    remove: isTransferHistory(task),
    stopTracking: state === 'unknown' && task.tracking,
    openLocal: true,
    openRemote: isConnected,
  };
}
