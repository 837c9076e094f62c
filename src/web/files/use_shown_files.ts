import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import { answerOf } from '../calls';
import { readableName } from '../locales';
import { useSettingsStore } from '../stores/settings';
import type { FileRow, NameEdit } from './file_rows';
import { joinRemotePath } from './remote_path';
import { isHiddenName, useHiddenFiles } from './use_hidden_files';

interface ListedFolder {
  path: string;
  rows: FileRow[];
}

/**
 * The files of a server's folder as a pane shows them: filtered, as a list or tiles, selected, or being
 * named.
 */
export function useShownFiles(
  kind: 'sftp' | 'ftp',
  sessionId: Readonly<Ref<string>>,
  listed: Readonly<Ref<ListedFolder>>,
) {
  const naming = ref<NameEdit>();
  const filter = ref('');
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());
  const hidden = useHiddenFiles();
  const rows = computed(() => {
    const part = filter.value.toLocaleLowerCase();
    const all = listed.value.rows.filter(({ name }) => hidden.isShown.value || !isHiddenName(name));
    return part ? all.filter(({ name }) => readableName(name).toLocaleLowerCase().includes(part)) : all;
  });
  const selected = computed(() => rows.value.filter(({ key }) => selectedKeys.value.has(key)));
  const pathOf = ({ name }: FileRow) => joinRemotePath(listed.value.path, name);

  watch(rows, (shown) => {
    const left = new Set(shown.map(({ key }) => key));
    selectedKeys.value = new Set([...selectedKeys.value].filter((key) => left.has(key)));
  });
  // A new search has nothing to do with what was selected.
  watch(filter, () => {
    selectedKeys.value = new Set();
  });
  watch([() => listed.value.path, sessionId], () => {
    filter.value = '';
    naming.value = undefined;
  });

  const settings = useSettingsStore();
  const storedView = computed(() => {
    const stored = kind === 'ftp' ? settings.stored?.ftp : settings.stored?.terminal.sftp;
    return stored?.viewMode !== 1;
  });
  const isList = ref(storedView.value);
  // When the person chooses a view, all open panes follow.
  watch(storedView, (isStoredList) => {
    isList.value = isStoredList;
  });
  watch(isList, () => {
    selectedKeys.value = new Set();
  });

  return {
    naming,
    filter,
    selectedKeys,
    rows,
    selected,
    pathOf,
    selectedPaths: () => selected.value.map(pathOf),
    hidden,
    /** The folder has files, but only hidden ones. */
    hasOnlyHidden: computed(
      () => rows.value.length === 0 && filter.value === '' && listed.value.rows.length > 0,
    ),
    /** Whether the files are a list. Otherwise they are tiles. */
    isList,
    async saveView(): Promise<void> {
      await answerOf(window.settings.setViewMode(isList.value ? 0 : 1));
      await settings.reload();
      isList.value = storedView.value;
    },
  };
}
