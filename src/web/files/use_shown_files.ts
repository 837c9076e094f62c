import { computed, type Ref, ref, shallowRef, watch } from 'vue';
import { answerOf } from '../calls';
import { joinRemotePath } from '../widgets/remote_path';
import type { FileRow, NameEdit } from './file_rows';

interface ListedFolder {
  path: string;
  rows: FileRow[];
}

/** The files of a server's folder as a pane shows them: which of them, in which view, selected or being named. */
export function useShownFiles(
  kind: 'sftp' | 'ftp',
  sessionId: Readonly<Ref<string>>,
  listed: Readonly<Ref<ListedFolder>>,
) {
  const naming = ref<NameEdit>();
  const filter = ref('');
  const selectedKeys = shallowRef<ReadonlySet<string>>(new Set());
  const rows = computed(() => {
    const part = filter.value.toLocaleLowerCase();
    const { rows: all } = listed.value;
    return part ? all.filter(({ name }) => name.toLocaleLowerCase().includes(part)) : all;
  });
  const selected = computed(() => rows.value.filter(({ key }) => selectedKeys.value.has(key)));
  const pathOf = ({ name }: FileRow) => joinRemotePath(listed.value.path, name);

  watch(rows, (shown) => {
    const left = new Set(shown.map(({ key }) => key));
    selectedKeys.value = new Set([...selectedKeys.value].filter((key) => left.has(key)));
  });
  // What is looked for next has nothing to do with what was selected.
  watch(filter, () => {
    selectedKeys.value = new Set();
  });
  watch([() => listed.value.path, sessionId], () => {
    filter.value = '';
    naming.value = undefined;
  });

  const isList = ref(true);

  async function readView(): Promise<void> {
    const settings = await window.settings.get();
    if (!settings.ok) return;
    const { viewMode } = kind === 'ftp' ? settings.data.ftp : settings.data.terminal.sftp;
    isList.value = viewMode === 0;
  }
  void readView();

  return {
    naming,
    filter,
    selectedKeys,
    rows,
    selected,
    pathOf,
    selectedPaths: () => selected.value.map(pathOf),
    /** Otherwise they are tiles. */
    isList,
    async saveView(): Promise<void> {
      selectedKeys.value = new Set();
      await answerOf(window.settings.setViewMode(isList.value ? 0 : 1));
      await readView();
    },
  };
}
