import { onScopeDispose } from 'vue';
import type { TransferEvent } from '../../../class/transfer/types';
import { remoteParent } from '../../files/remote_path';

/** Says when an upload through a session's server has ended in the directory that is shown. */
export function useRemoteArrivals(sessionId: () => string, directory: () => string, note: () => void): void {
  /** The server, as transfers know it: one that has ended names no session any more. */
  let sourceId = '';

  function hear(event: TransferEvent): void {
    if (event.type !== 'upsert') return;
    const { termId, direction, state, targetPath, ...task } = event.task;
    if (termId && termId === sessionId()) sourceId = task.sourceId;
    const hasArrived = direction === 'upload' && state === 'completed' && task.sourceId === sourceId;
    if (hasArrived && remoteParent(targetPath) === directory()) note();
  }
  onScopeDispose(window.sftp_transfer_callbacks.on(hear));
}
