import { defineStore } from 'pinia';
import { computed, readonly, ref } from 'vue';
import type { LocalFileLayoutPreferences } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { codeOf } from '../failure';
import { useSaveQueue } from './save_queue';

/** Where the files of this machine stand beside its terminals, and how much room they have. */
export const useLocalFileLayout = defineStore('localFileLayout', () => {
  /** The layout that this device has stored. */
  let kept: LocalFileLayoutPreferences = { position: 'right', sideWidth: 420, bottomHeight: 280 };
  const layout = ref(kept);
  /** The error code if the layout could not be read or stored. */
  const error = ref<string>();
  const isLoaded = ref(false);
  const saves = useSaveQueue();

  async function take(call: () => Promise<ServiceResult<LocalFileLayoutPreferences>>): Promise<void> {
    const answer = await saves.save(call);
    error.value = answer.ok ? undefined : codeOf(answer);
    if (answer.ok) kept = answer.data;
    // If another change has been made meanwhile, its own save is on the way.
    if (saves.count.value === 0) layout.value = kept;
    isLoaded.value ||= answer.ok;
  }

  return {
    layout,
    error: readonly(error),
    isBusy: computed(() => saves.count.value > 0),
    /** Reads the layout once for the page, and again after a failure. */
    async load(): Promise<void> {
      if (!isLoaded.value || error.value) await take(() => window.localFile.getLayoutPreferences());
    },
    /** Changes the layout at once, and stores it. */
    async change(changes: Partial<LocalFileLayoutPreferences>): Promise<void> {
      const next = { ...layout.value, ...changes };
      layout.value = next;
      // A layout that could not be read is not overwritten.
      if (isLoaded.value) await take(() => window.localFile.setLayoutPreferences({ ...next }));
    },
  };
});
