import type { TransferExecution } from './execution';
import { isActive, isTransferHistory } from './state';
import type { TransferCapabilities, TransferTask } from './types';

const MAX_RETRIES = 8;

/** What can be done about a task now. */
export function capabilitiesOf(
  task: TransferTask,
  execution: TransferExecution | undefined,
  isConnected: boolean,
): TransferCapabilities {
  const { state, phase } = task;
  const mayRetry = (state === 'failed' || state === 'canceled') && task.previousAttempts.length < MAX_RETRIES;
  return {
    pause: execution !== undefined && state === 'running' && phase === 'transferring',
    resume: execution !== undefined && state === 'paused',
    cancel: isActive(task),
    // What an earlier attempt still holds, the next one could not open.
    retry: isConnected && mayRetry && (!execution || execution.holds === 'nothing'),
    remove: isTransferHistory(task),
    stopTracking: state === 'unknown' && task.tracking,
    openLocal: true,
    openRemote: isConnected,
  };
}
