import { defineStore } from 'pinia';
import { computed, readonly, ref } from 'vue';
import type { LocalFileLayoutPreferences } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { codeOf } from '../failure';
import { useSaveQueue } from './save_queue';

/** Where the files stand beside this machine's terminals, and how much room they have. */
export const useLocalFileLayout = defineStore('localFileLayout', () => {
  /** As this device has it. */
  let kept: LocalFileLayoutPreferences = { position: 'right', sideWidth: 420, bottomHeight: 280 };
  const layout = ref(kept);
  /** The code of why it could not be read or kept. */
  const error = ref<string>();
  const isLoaded = ref(false);
  const saves = useSaveQueue();

  async function take(call: () => Promise<ServiceResult<LocalFileLayoutPreferences>>): Promise<void> {
    const answer = await saves.save(call);
    error.value = answer.ok ? undefined : codeOf(answer);
    if (answer.ok) kept = answer.data;
    // What was moved meanwhile is on its way.
    if (saves.count.value === 0) layout.value = kept;
    isLoaded.value ||= answer.ok;
  }

  return {
    layout,
    error: readonly(error),
    isBusy: computed(() => saves.count.value > 0),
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
