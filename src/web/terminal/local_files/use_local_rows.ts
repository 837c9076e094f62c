import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import type { LocalFilePreferences } from '../../../types/local_file';
import { locale } from '../../locales';
import type { TableSort } from '../../widgets/table_columns';
import { rowOf, sortLocalFiles } from './local_file_rows';
import type { LocalDirectory } from './use_local_directory';

/** The files of a folder as the list shows them: in what order, and which of them are selected. */
export function useLocalRows(
  { listed, state }: LocalDirectory,
  preferences: Readonly<Ref<LocalFilePreferences | undefined>>,
) {
  const sort = ref<TableSort | undefined>({ key: 'name', descending: false });
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());
  const rows = computed(() => {
    const showsExtensions = preferences.value?.showExtensions ?? true;
    const all = listed.value.entries.map((entry) => rowOf(entry, showsExtensions));
    return sortLocalFiles(all, sort.value, locale.value);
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
  // A folder that is read again may lack some of them.
  watch(
    () => state.isLoading,
    (isLoading) => {
      if (isLoading || state.error) return;
      const left = new Set(listed.value.entries.map(({ path }) => path));
      selectedKeys.value = new Set([...selectedKeys.value].filter((key) => left.has(key)));
    },
  );

  return { sort, selectedKeys, rows, selected };
}
