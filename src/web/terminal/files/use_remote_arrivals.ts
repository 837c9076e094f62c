import { onScopeDispose, type Ref, ref } from 'vue';
import type { TransferEvent } from '../../../class/transfer/types';
import { remoteParent } from '../../files/remote_path';

/** Counts the uploads to this server that have ended in the directory on screen. */
export function useRemoteArrivals(sessionId: () => string, directory: () => string): Readonly<Ref<number>> {
  const arrivals = ref(0);
  /** The server's id in transfers. A transfer that has ended names no session any more, only this id. */
  let sourceId = '';

  function hear(event: TransferEvent): void {
    if (event.type !== 'upsert') return;
    const { termId, direction, state, targetPath, ...task } = event.task;
    if (termId && termId === sessionId()) sourceId = task.sourceId;
    const hasArrived = direction === 'upload' && state === 'completed' && task.sourceId === sourceId;
    if (hasArrived && remoteParent(targetPath) === directory()) arrivals.value += 1;
  }
  onScopeDispose(window.sftp_transfer_callbacks.on(hear));
  return arrivals;
}
