import { computed, ref, watch } from 'vue';
import type { TransferTaskRow } from './transfer_rows';

export interface TaskIdentity {
  taskId: string;
  attempt: number;
}

interface SelectableTasks {
  rows: () => TransferTaskRow[];
  /** No record can be deleted now. */
  isDisabled: () => boolean;
}

const keyOf = ({ taskId, attempt }: TaskIdentity) => `${taskId} ${attempt}`;
const clearAction = ({ primaryActions, menuActions }: TransferTaskRow) =>
  [...primaryActions, ...menuActions].find(({ key }) => key === 'clear');

/** The records that are chosen for deletion, on whatever page they stand. */
export function useTaskSelection({ rows, isDisabled }: SelectableTasks) {
  const chosen = ref<ReadonlySet<string>>(new Set());

  function isSelectable(row: TransferTaskRow): boolean {
    const clear = clearAction(row);
    return !isDisabled() && !row.busy && clear !== undefined && !clear.disabled && !clear.pending;
  }

  /** One that started anew, or can't be cleared any more, is not meant. */
  watch(rows, (all) => {
    if (chosen.value.size === 0) return;
    const left = all.filter((row) => chosen.value.has(keyOf(row)) && clearAction(row)).map(keyOf);
    if (left.length < chosen.value.size) chosen.value = new Set(left);
  });

  return {
    selected: computed(() => rows().filter((row) => chosen.value.has(keyOf(row)))),
    isSelectable,
    isSelected: (row: TransferTaskRow) => chosen.value.has(keyOf(row)),
    clear(): void {
      chosen.value = new Set();
    },
    /** How the box of several rows stands. */
    stateOf(some: TransferTaskRow[]) {
      const clearable = some.filter(clearAction);
      const count = clearable.filter((row) => chosen.value.has(keyOf(row))).length;
      return {
        modelValue: count > 0 && count === clearable.length,
        indeterminate: count > 0 && count < clearable.length,
        disabled: !some.some(isSelectable),
      };
    },
    /** All of them, or none if all were chosen. */
    toggle(some: TransferTaskRow[]): void {
      const keys = some.filter(isSelectable).map(keyOf);
      const next = new Set(chosen.value);
      const hasAll = keys.every((key) => next.has(key));
      for (const key of keys) {
        if (hasAll) next.delete(key);
        else next.add(key);
      }
      chosen.value = next;
    },
  };
}
