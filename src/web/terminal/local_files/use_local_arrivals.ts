import { onScopeDispose } from 'vue';

/** Says when a transfer has ended that took something into the folder that is shown, or out of it. */
export function useLocalArrivals(folder: () => string, note: () => void): void {
  const concerns = (path: string) => folder() !== '' && path.startsWith(folder());
  const ends = [
    window.sftp_transfer_callbacks.on((event) => {
      if (event.type !== 'upsert' || event.task.state !== 'completed') return;
      if (event.task.direction === 'download' && concerns(event.task.targetPath)) note();
    }),
    // What has failed or was canceled may have done some of its work.
    window.local_transfer_callbacks.on((event) => {
      if (event.type === 'upsert' && event.task.endedAt !== null) note();
    }),
  ];
  onScopeDispose(() => {
    for (const end of ends) end();
  });
}
