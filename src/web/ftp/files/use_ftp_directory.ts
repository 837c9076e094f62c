import { type Ref, ref, shallowRef } from 'vue';
import { type FtpEntry, FtpFileType } from '../../../types/ftp_session';
import type { FileRow } from '../../files/file_rows';
import { joinRemotePath, remoteName, remoteParent } from '../../files/remote_path';
import { useNewestAnswer } from '../../use_newest_answer';
import { showErrorToast } from '../../widgets/toasts';

const KINDS: Record<number, FileRow['kind']> = {
  [FtpFileType.file]: 'file',
  [FtpFileType.directory]: 'directory',
  [FtpFileType.symbolicLink]: 'link',
};

function rowOf(directory: string, entry: FtpEntry): FileRow {
  const { name, type, size, permissions, link, updateTime } = entry;
  return {
    key: joinRemotePath(directory, name),
    name,
    kind: KINDS[type] ?? 'unknown',
    size: type === FtpFileType.directory ? undefined : size,
    ...(link && { label: `${name} -> ${link}` }),
    ...(permissions && { mode: `${permissions.user}${permissions.group}${permissions.world}` }),
    ...(updateTime && { modified: updateTime }),
  };
}

/** What a directory holds; nothing where it can't be read. */
export async function readFtpRows(sessionId: string, directory: string): Promise<FileRow[]> {
  const answer = await window.ftpOperator.list(sessionId, directory);
  return answer.ok ? answer.data.map((entry) => rowOf(directory, entry)) : [];
}

/** The directory of an FTP server that a pane shows. */
export function useFtpDirectory(sessionId: Readonly<Ref<string>>) {
  /** What the path bar says: where the person is going, and then where they are. */
  const path = ref('/');
  const listed = shallowRef({ path: '/', rows: [] as FileRow[] });
  const { ask, isWaiting } = useNewestAnswer();

  /** A directory that can't be read leaves the person where they were. */
  async function goTo(typed: string): Promise<void> {
    if (!sessionId.value) return;
    const target = typed.startsWith('/') ? typed : `/${typed}`;
    path.value = target;
    const answer = await ask(window.ftpOperator.list(sessionId.value, target));
    if (!answer) return;
    if (answer.ok) {
      listed.value = { path: target, rows: answer.data.map((entry) => rowOf(target, entry)) };
    } else {
      path.value = listed.value.path;
      showErrorToast(answer.error);
    }
  }

  /** Asks the server: what is shown may be older than the file, and a typed name may lead elsewhere. */
  async function isTaken(file: string): Promise<boolean> {
    const answer = await window.ftpOperator.list(sessionId.value, remoteParent(file));
    return answer.ok && answer.data.some(({ name }) => name === remoteName(file));
  }

  return {
    path,
    /** The files that are shown, and the directory that they are in. */
    listed,
    isLoading: isWaiting,
    goTo,
    isTaken,
    refresh: () => goTo(path.value),
    /** Shows a file's new name in its old place. */
    rename(key: string, name: string): void {
      const { rows, path: directory } = listed.value;
      listed.value = { path: directory, rows: rows.map((row) => (row.key === key ? { ...row, name } : row)) };
    },
  };
}
