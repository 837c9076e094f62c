import { ref } from 'vue';
import { whileServerWorks } from '../calls';
import type { OperationResult } from '../widgets/dialogs/OperationResultDialog.vue';
import { showSuccessToast } from '../widgets/toasts';

export type FileBatch = ReturnType<typeof useFileBatch>;

/**
 * Changes many files on a server. Where some could not be changed, `results` is what an `OperationResultDialog`
 * shows afterwards.
 */
export function useFileBatch(changed: () => unknown) {
  const results = ref<OperationResult[]>();
  const isRunning = ref(false);

  /** `done` is said where all could be changed. */
  async function run(batch: Promise<OperationResult[]>, done: string): Promise<void> {
    isRunning.value = true;
    const all = await whileServerWorks(batch);
    isRunning.value = false;
    if (all.some(({ result }) => result === 0)) results.value = all;
    else showSuccessToast(done);
    void changed();
  }

  return { results, isRunning, run };
}
