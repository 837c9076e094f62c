import { onScopeDispose } from 'vue';
import { LocalTransferClient } from '../files/transfers/local_transfers';
import { useHeldClient } from '../files/transfers/use_held_client';

/** Calls `note` when a transfer has ended that may have changed the shown folder. */
export function useLocalArrivals(folder: () => string, note: () => void): void {
  const concerns = (path: string) => folder() !== '' && path.startsWith(folder());
  // The main process reports copies and moves only while somebody holds their list.
  useHeldClient(() => (folder() ? LocalTransferClient : undefined));
  const ends = [
    window.sftp_transfer_callbacks.on((event) => {
      if (event.type !== 'upsert' || event.task.state !== 'completed') return;
      if (event.task.direction === 'download' && concerns(event.task.targetPath)) note();
    }),
    // Transfers that failed or were canceled may have done some of their work.
    window.local_transfer_callbacks.on((event) => {
      if (event.type === 'upsert' && event.task.endedAt !== null && folder()) note();
    }),
  ];
  onScopeDispose(() => {
    for (const end of ends) end();
  });
}
