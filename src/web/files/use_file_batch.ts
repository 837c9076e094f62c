import { ref } from 'vue';
import { whileServerWorks } from '../calls';
import type { OperationResult } from '../widgets/OperationResultDialog.vue';

export type FileBatch = ReturnType<typeof useFileBatch>;

/** Changes many files on a server; `results` is what an `OperationResultDialog` shows afterwards. */
export function useFileBatch() {
  const results = ref<OperationResult[]>();
  const isRunning = ref(false);

  async function run(batch: Promise<OperationResult[]>): Promise<void> {
    isRunning.value = true;
    results.value = await whileServerWorks(batch);
    isRunning.value = false;
  }

  return { results, isRunning, run };
}
