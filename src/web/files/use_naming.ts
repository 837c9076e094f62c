import { computed, type Ref, ref, watch } from 'vue';
import { readableName } from '../locales';
import type { FileRow, NameEdit, NameRefusal } from './file_rows';

interface Naming<Row extends FileRow> {
  /** The name that is being typed, if one is. */
  edit: Ref<NameEdit | undefined>;
  rows(): readonly Row[];
  /** Gives the name; a refusal leaves the field open. */
  save(edit: NameEdit): Promise<NameRefusal | undefined>;
  /** The row has its name, or keeps the old one, and the keys are to go on from it. */
  focusRow(key: string): void;
}

/** A new file's name, or another one for a file that is there. */
export function useNaming<Row extends FileRow>({ edit, rows, save, focusRow }: Naming<Row>) {
  const isSaving = ref(false);
  const refusal = ref<NameRefusal>();
  watch(
    () => edit.value?.key ?? edit.value?.kind,
    () => {
      refusal.value = undefined;
      isSaving.value = false;
    },
  );

  const hasKeys = () => document.activeElement?.matches('.file-name-field') === true;

  function end(hadFocus = hasKeys()): void {
    const key = edit.value?.key;
    edit.value = undefined;
    // A new item's row goes with its field, and the list takes care of that.
    if (key !== undefined && hadFocus) focusRow(key);
  }

  async function submit(): Promise<void> {
    const current = edit.value;
    if (!current || isSaving.value || refusal.value?.isFinal) return;
    const { name } = rows().find(({ key }) => key === current.key) ?? {};
    // What the field showed is the same name, also where the file has it in other bytes.
    if (name !== undefined && [name, readableName(name)].includes(current.name)) {
      end();
      return;
    }
    isSaving.value = true;
    refusal.value = undefined;
    const hadKeys = hasKeys();
    const answer = await save(current);
    // Meanwhile the list may have gone elsewhere.
    if (edit.value !== current) return;
    isSaving.value = false;
    refusal.value = answer;
    // A row that has moved to the place of its new name has lost them on the way.
    if (!answer) end(hasKeys() || (hadKeys && document.activeElement === document.body));
  }

  return {
    isSaving,
    refusal: computed(() => refusal.value),
    submit,
    cancel(): void {
      if (!isSaving.value) end();
    },
    /** Another click says that the name is meant, unless it was refused just now. */
    leave(): void {
      if (!refusal.value?.error) void submit();
    },
  };
}
