/*
 * Fetches the server list each time the view becomes shown, and keeps the chosen id in step with
 * the list that arrives.
 */
import { computed, ref, shallowRef, watch } from 'vue';
import type { TransferSourceView } from '../../../class/transfer/types';
import { useNewestAnswer } from '../../use_newest_answer';

/**
 * The servers that this device has moved files to or from, and the chosen one. They are loaded when first
 * shown.
 */
export function useTransferSources(isShown: () => boolean) {
  const sources = shallowRef<TransferSourceView[]>();
  const chosenId = ref<string>();
  const errorCode = ref<string>();
  const { ask, forget, isWaiting } = useNewestAnswer();

  async function load(): Promise<void> {
    errorCode.value = undefined;
    const list = await ask(window.sftp.listTransferSources());
    if (!list) return;
    if (!list.ok) {
      // The earlier list and choice stay in place beside the error.
      errorCode.value = String(list.code);
      return;
    }
    sources.value = list.data.sources;
    // A choice that is still listed survives a reload; otherwise the first server is chosen, or
    // undefined if the list is empty.
    const isThere = list.data.sources.some(({ sourceId }) => sourceId === chosenId.value);
    if (!isThere) chosenId.value = list.data.sources[0]?.sourceId;
  }

  watch(isShown, (isNow) => (isNow ? void load() : forget()), { immediate: true });

  // Until a first list arrives, `sources` gives an empty array but `isEmpty` is false.
  return {
    sources: computed(() => sources.value ?? []),
    isEmpty: computed(() => sources.value?.length === 0 && !errorCode.value),
    chosenId,
    loading: isWaiting,
    errorCode,
    load,
  };
}
