import type { Ref } from 'vue';
import type { ServiceResult } from '../../types/service_result';
import { t } from '../locales';
import { showSuccessToast } from '../widgets/toasts';
import type { FileRow, NameEdit, NameRefusal } from './file_rows';
import { joinRemotePath } from './remote_path';

interface NamedFiles {
  naming: Ref<NameEdit | undefined>;
  /** Whether files can be changed now. */
  isIdle(): boolean;
  directory: {
    listed: Readonly<Ref<{ path: string; rows: FileRow[] }>>;
    refresh(): Promise<void>;
    rename(key: string, name: string): void;
  };
  /** Renames the file of `row`, or makes a new one if there is no row. */
  save(path: string, kind: NameEdit['kind'], row: FileRow | undefined): Promise<ServiceResult<unknown>>;
  hidden: { reveal(name: string): void };
  /** Called when a new file is in the list. */
  made(key: string): void;
}

/** Names new files on a server, and renames others. */
export function useFileNames({ naming, isIdle, directory, save, hidden, made }: NamedFiles) {
  const { listed } = directory;

  async function showNew(name: string): Promise<void> {
    await directory.refresh();
    const row = listed.value.rows.find((one) => one.name === name);
    if (row) made(row.key);
  }

  return {
    startNaming(kind: NameEdit['kind'], row?: FileRow): void {
      if (isIdle()) naming.value = { kind, name: row?.name ?? '', ...(row && { key: row.key }) };
    },
    /**
     * The `saveName` of a `FileList`. An empty name gives up a new file, and leaves another one its old name.
     */
    async saveName({ key, kind, name }: NameEdit): Promise<NameRefusal | undefined> {
      const row = listed.value.rows.find((one) => one.key === key);
      if (!name) return undefined;
      const path = joinRemotePath(listed.value.path, name);
      const answer = await save(path, kind, row);
      if (!answer.ok) return { error: answer.error };
      showSuccessToast(
        t(row ? 'localWorkspace.files.operations.renamed' : 'localWorkspace.files.operations.created'),
      );
      hidden.reveal(name);
      if (row) directory.rename(row.key, name);
      else void showNew(name);
      return undefined;
    },
  };
}
