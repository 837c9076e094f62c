import { computed, type Ref, shallowRef, watch } from 'vue';
import type { LocalFilePreferences } from '../../types/local_file';
import { rowOf } from './local_file_rows';
import type { LocalDirectory } from './use_local_directory';

/** The files of a folder as the list shows them, and which of them are selected. */
export function useLocalRows(
  { listed, state }: LocalDirectory,
  preferences: Readonly<Ref<LocalFilePreferences | undefined>>,
) {
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());
  const rows = computed(() => {
    const showsExtensions = preferences.value?.showExtensions ?? true;
    return listed.value.entries.map((entry) => rowOf(entry, showsExtensions));
  });
  const selected = computed(() =>
    rows.value.filter(({ key }) => selectedKeys.value.has(key)).map(({ entry }) => entry),
  );

  watch(
    () => listed.value.path,
    () => {
      selectedKeys.value = new Set();
    },
  );
  // After a folder was read again, some selected files may be gone.
  watch(
    () => state.isLoading,
    (isLoading) => {
      if (isLoading || state.error) return;
      const left = new Set(listed.value.entries.map(({ path }) => path));
      selectedKeys.value = new Set([...selectedKeys.value].filter((key) => left.has(key)));
    },
  );

  return { selectedKeys, rows, selected };
}
