import { useDebounceFn } from '@vueuse/core';
import { onScopeDispose, type Ref, ref, watch } from 'vue';
import type { TransferEvent } from '../../../class/transfer/types';

/** Milliseconds: many files may arrive at once. */
const REFRESH_AFTER = 200;
const REFRESH_WITHIN = 2000;

interface ShownDirectory {
  sessionId: Readonly<Ref<string>>;
  directory(): string;
  /** On screen. */
  isActive(): boolean;
  /** Nothing else is going on with the files. */
  isReady(): boolean;
  refresh(): Promise<void>;
}

/** Reads a server's directory again once files have arrived there, or it is shown again, when that disturbs nobody. */
export function useRemoteArrivals({ sessionId, directory, isActive, isReady, refresh }: ShownDirectory) {
  const isStale = ref(false);
  watch(isActive, (active) => {
    if (active && sessionId.value) isStale.value = true;
  });
  watch(
    () => isStale.value && isActive() && isReady(),
    (isTime) => {
      if (!isTime) return;
      isStale.value = false;
      void refresh();
    },
  );
  const noteArrival = useDebounceFn(() => (isStale.value = true), REFRESH_AFTER, { maxWait: REFRESH_WITHIN });

  /** The server, as transfers know it: one that has ended names no session any more. */
  let sourceId = '';

  function hear(event: TransferEvent): void {
    if (event.type !== 'upsert') return;
    const { termId, direction, state, targetPath, ...task } = event.task;
    if (termId && termId === sessionId.value) sourceId = task.sourceId;
    const hasArrived = direction === 'upload' && state === 'completed' && task.sourceId === sourceId;
    const parent = targetPath.slice(0, targetPath.lastIndexOf('/')) || '/';
    if (hasArrived && parent === directory()) void noteArrival();
  }
  onScopeDispose(window.sftp_transfer_callbacks.on(hear));
}
