import { computed, type Ref, ref, watch } from 'vue';
import { readableName } from '../locales';
import type { FileRow, NameEdit, NameRefusal } from './file_rows';

interface Naming<Row extends FileRow> {
  /** The name that is being typed, if one is. */
  edit: Ref<NameEdit | undefined>;
  rows(): readonly Row[];
  /** Gives the file its name. The field stays open after a refusal. */
  save(edit: NameEdit): Promise<NameRefusal | undefined>;
  /** Moves the keyboard focus to a row whose field has closed. */
  focusRow(key: string): void;
}

/** Handles the field in which a new file gets its name, or another file a new one. */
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
    // A new item's row goes with its field, and the list moves the focus by itself.
    if (key !== undefined && hadFocus) focusRow(key);
  }

  async function submit(): Promise<void> {
    const current = edit.value;
    if (!current || isSaving.value || refusal.value?.isFinal) return;
    const { name } = rows().find(({ key }) => key === current.key) ?? {};
    // The field shows a readable form of names with other bytes. If it is unchanged, the name stays as it is.
    if (name !== undefined && [name, readableName(name)].includes(current.name)) {
      end();
      return;
    }
    isSaving.value = true;
    refusal.value = undefined;
    const hadKeys = hasKeys();
    const answer = await save(current);
    // The list may show another folder by now.
    if (edit.value !== current) return;
    isSaving.value = false;
    refusal.value = answer;
    // A row that moved to the place of its new name has lost the keyboard focus on the way.
    if (!answer) end(hasKeys() || (hadKeys && document.activeElement === document.body));
  }

  return {
    isSaving,
    refusal: computed(() => refusal.value),
    submit,
    cancel(): void {
      if (!isSaving.value) end();
    },
    /** A click elsewhere confirms the name, unless it was refused just now. */
    leave(): void {
      if (!refusal.value?.error) void submit();
    },
  };
}
