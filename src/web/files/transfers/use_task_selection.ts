import { computed, ref, watch } from 'vue';
import type { TransferTaskRow } from './transfer_rows';

export interface TaskIdentity {
  taskId: string;
  attempt: number;
}

interface SelectableTasks {
  rows: () => TransferTaskRow[];
  /** Whether no record can be deleted now. */
  isDisabled: () => boolean;
}

const keyOf = ({ taskId, attempt }: TaskIdentity) => `${taskId} ${attempt}`;

/** The records that are selected for deletion, on any page of the list. */
export function useTaskSelection({ rows, isDisabled }: SelectableTasks) {
  const chosen = ref<ReadonlySet<string>>(new Set());

  const isSelectable = (row: TransferTaskRow) => !isDisabled() && !row.busy && row.isClearable;
  const isSelected = (row: TransferTaskRow) => chosen.value.has(keyOf(row));

  /** Transfers that were started again, or can't be cleared any more, drop out of the selection. */
  watch(rows, (all) => {
    if (chosen.value.size === 0) return;
    const left = all.filter((row) => row.isClearable && isSelected(row)).map(keyOf);
    if (left.length < chosen.value.size) chosen.value = new Set(left);
  });

  return {
    selected: computed(() => (chosen.value.size > 0 ? rows().filter(isSelected) : [])),
    isSelectable,
    isSelected,
    clear(): void {
      chosen.value = new Set();
    },
    /** The state of the checkbox that stands for several rows. */
    stateOf(some: TransferTaskRow[]) {
      const hasAny = chosen.value.size > 0 && some.some(isSelected);
      const hasAll = hasAny && some.every((row) => !row.isClearable || isSelected(row));
      return {
        modelValue: hasAll,
        indeterminate: hasAny && !hasAll,
        disabled: !some.some(isSelectable),
      };
    },
    /** Selects all of these rows, or none if all were selected. */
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
