import { computed, ref, shallowRef, watch } from 'vue';
import type { TransferSourceView } from '../../../class/transfer/types';

/** The servers that this device has moved files to or from, of which one is chosen. They load when first shown. */
export function useTransferSources(isShown: () => boolean) {
  const sources = shallowRef<TransferSourceView[]>();
  const chosenId = ref<string>();
  const loading = ref(false);
  const errorCode = ref<string>();
  let shown = AbortSignal.abort();

  async function load(): Promise<void> {
    const signal = shown;
    if (loading.value || signal.aborted) return;
    loading.value = true;
    errorCode.value = undefined;
    const list = await window.sftp.listTransferSources();
    if (signal.aborted) return;
    loading.value = false;
    if (!list.ok) {
      errorCode.value = String(list.code);
      return;
    }
    sources.value = list.data.sources;
    const isThere = list.data.sources.some(({ sourceId }) => sourceId === chosenId.value);
    if (!isThere) chosenId.value = list.data.sources[0]?.sourceId;
  }

  watch(
    isShown,
    (isNow, _, onCleanup) => {
      if (!isNow) return;
      const showing = new AbortController();
      shown = showing.signal;
      onCleanup(() => {
        showing.abort();
        loading.value = false;
      });
      void load();
    },
    { immediate: true },
  );

  return {
    sources: computed(() => sources.value ?? []),
    isEmpty: computed(() => sources.value?.length === 0 && !errorCode.value),
    chosenId,
    loading,
    errorCode,
    load,
  };
}
