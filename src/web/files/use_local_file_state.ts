import { storeToRefs } from 'pinia';
import { ref } from 'vue';
import type { LocalFileStateSnapshot } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { codeOf } from '../failure';
import { useLocalFileMemory } from '../stores/local_file_memory';
import { useNewestAnswer } from '../use_newest_answer';

/** What this device remembers of its folders, and how the person wants to see them. */
export function useLocalFileState() {
  const { state } = storeToRefs(useLocalFileMemory());
  /** The error code of the last call; undefined if it worked. */
  const error = ref<string>();
  const { ask, isWaiting } = useNewestAnswer();

  async function take(call: () => Promise<ServiceResult<LocalFileStateSnapshot>>): Promise<boolean> {
    const answer = await ask(call());
    if (!answer) return false;
    error.value = answer.ok ? undefined : codeOf(answer);
    if (answer.ok) state.value = answer.data;
    return answer.ok;
  }

  return {
    state,
    error,
    isBusy: isWaiting,
    load: () => take(() => window.localFile.getState()),
    /** Reads the settings first, since they may have changed elsewhere. */
    showHidden: (showHidden: boolean) =>
      take(async () => {
        const now = await window.localFile.getState();
        return now.ok ? window.localFile.updatePreferences({ ...now.data.preferences, showHidden }) : now;
      }),
    /** Stores the view of one folder. This does nothing where the person wants one view for all folders. */
    rememberView: (path: string, view: 'list' | 'grid') =>
      take(() => window.localFile.setDirectoryView({ path, view })),
  };
}
