import type { TransferExecution } from './execution';
import { isActive, isTransferHistory, mayBeRetried } from './state';
import type { TransferCapabilities, TransferTask } from './types';

/** What can be done about a task now. */
export function capabilitiesOf(
  task: TransferTask,
  execution: TransferExecution | undefined,
  /** Over a session that stands, or one that can be opened. */
  isReachable: boolean,
  isConnected: boolean,
): TransferCapabilities {
  const { state, phase } = task;
  return {
    pause: execution?.mayPause === true && state === 'running' && phase === 'transferring',
    resume: execution !== undefined && state === 'paused',
    cancel: isActive(task),
    // What an earlier attempt still holds, the next one could not open.
    retry: isReachable && mayBeRetried(task) && (!execution || execution.isOver),
    remove: isTransferHistory(task),
    stopTracking: state === 'unknown' && task.tracking,
    openLocal: true,
    openRemote: isConnected,
  };
}
