import { defineStore } from 'pinia';
import { readonly, ref } from 'vue';
import type { LocalFileLayoutPreferences } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { failedResult } from '../failure';
import { useSaveQueue } from './save_queue';

/** Where the files stand beside this machine's terminals, and how much room they have. */
export const useLocalFileLayout = defineStore('localFileLayout', () => {
  const layout = ref<LocalFileLayoutPreferences>({ position: 'right', sideWidth: 420, bottomHeight: 280 });
  /** The code of why it could not be read or kept. */
  const error = ref<string>();
  const isLoaded = ref(false);
  const saves = useSaveQueue();

  async function take(call: () => Promise<ServiceResult<LocalFileLayoutPreferences>>): Promise<void> {
    const answer = await saves.save(call).catch(failedResult);
    error.value = answer.ok ? undefined : String(answer.code ?? 'LOCAL_INTERNAL_ERROR');
    // What was moved meanwhile is on its way.
    if (answer.ok && saves.count.value === 0) layout.value = answer.data;
    isLoaded.value ||= answer.ok;
  }

  return {
    layout,
    error: readonly(error),
    /** Once for the page, and again after a failure. */
    async load(): Promise<void> {
      if (!isLoaded.value || error.value) await take(() => window.localFile.getLayoutPreferences());
    },
    /** Holds at once; this device keeps it. */
    async change(changes: Partial<LocalFileLayoutPreferences>): Promise<void> {
      const next = { ...layout.value, ...changes };
      layout.value = next;
      // What could not be read is left as it is.
      if (isLoaded.value) await take(() => window.localFile.setLayoutPreferences({ ...next }));
    },
  };
});
