import type { TransferRequest } from '../../native/transfer/messages';
import type { LocalTransferRequest, LocalTransferTaskView } from '../../types/local_transfer';
import type { Stored } from './history';
import type { LocalTransferRun } from './run';
import { isLocalTransferHistory } from './state';

/** Adds to a task what can be done about it. `run` is given while it is running. */
export function viewTask(
  { task, request }: Stored,
  run: LocalTransferRun | undefined,
): LocalTransferTaskView {
  const { state, tracking } = task;
  const isOurs = canRun(request);
  const isUnknown = state === 'unknown' && tracking;
  return {
    ...task,
    resumeQueued: false,
    capabilities: {
      pause: false,
      resume: false,
      cancel: state === 'queued' || (state === 'running' && run !== undefined && !run.isSealed),
      retry: !run && isOurs && (state === 'failed' || state === 'canceled' || isUnknown),
      probe: !run && isOurs && isUnknown,
      stopTracking: isUnknown,
      clear: !run && isLocalTransferHistory(task),
      revealSource: isOurs,
      revealTarget: isOurs,
    },
  };
}

/** Whether the request can be carried out. The history may hold other kinds, from other versions. */
export function canRun(request: LocalTransferRequest): request is LocalTransferRequest & TransferRequest {
  const { operation, source, target, conflictPolicy } = request;
  const isLocal = source.kind === 'local' && target.kind === 'local';
  return isLocal && (operation === 'copy' || operation === 'move') && conflictPolicy !== null;
}
