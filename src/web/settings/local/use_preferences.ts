import { computed, ref, shallowRef } from 'vue';
import type { ServiceResult } from '../../../types/service_result';
import { codeOf } from '../../failure';
import { showSuccessToast } from '../../widgets/toasts';

interface Options<Values> {
  read(): Promise<ServiceResult<Values>>;
  /** Saves the values, and answers with what is stored then. */
  write(values: Values): Promise<ServiceResult<Values>>;
  saved: string;
}

/**
 * Preferences that take effect as soon as they are changed. If saving fails, they go back to what is stored.
 */
export function usePreferences<Values extends object>({ read, write, saved }: Options<Values>) {
  const kept = shallowRef<Values>();
  const values = shallowRef<Values>();
  /** The error code of the last call, or empty. */
  const errorCode = ref('');
  const work = ref<'read' | 'write'>();
  /** Whether the stored preferences may have changed since they were read. */
  const isStale = ref(false);

  async function load(): Promise<void> {
    work.value = 'read';
    const answer = await read();
    work.value = undefined;
    isStale.value = !answer.ok;
    if (answer.ok) kept.value = values.value = answer.data;
    else errorCode.value = codeOf(answer);
  }

  const keys = () => Object.keys(kept.value ?? {}) as (keyof Values)[];
  const isChanged = () => keys().some((key) => values.value?.[key] !== kept.value?.[key]);

  /** Saves the changes. What is changed meanwhile is saved right afterwards. */
  async function save(): Promise<void> {
    if (work.value || !values.value) return;
    errorCode.value = '';
    while (isChanged()) {
      const sent: Values = values.value;
      work.value = 'write';
      const answer: ServiceResult<Values> = await write(sent);
      work.value = undefined;
      if (!answer.ok) {
        errorCode.value = codeOf(answer);
        values.value = kept.value;
        await load();
        return;
      }
      const changed = keys().filter((key) => values.value?.[key] !== sent[key]);
      const later = Object.fromEntries(changed.map((key) => [key, values.value?.[key]]));
      kept.value = answer.data;
      values.value = { ...answer.data, ...later };
      if (changed.length === 0) showSuccessToast(saved);
    }
  }

  void load();
  return {
    values,
    errorCode,
    isStale,
    isReading: computed(() => work.value === 'read'),
    isSaving: computed(() => work.value === 'write'),
    reload(): void {
      if (work.value) return;
      errorCode.value = '';
      void load();
    },
    change(changes: Partial<Values>): void {
      if (!values.value || isStale.value) return;
      values.value = { ...values.value, ...changes };
      void save();
    },
  };
}
