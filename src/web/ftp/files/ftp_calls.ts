/*
 * Adapts the FTP functions on `window` to the calls that the remote file browser works with, all
 * bound to one session id. Entries of a listing become rows whose key is their full path. Creating
 * lists the parent folder first, so that a name that is already there is refused.
 */
import { type FtpEntry, FtpFileType } from '../../../types/ftp_session';
import { answerOf } from '../../calls';
import type { FileRow } from '../../files/file_rows';
import type { RemoteCalls } from '../../files/remote/browsed_server';
import { joinRemotePath, remoteName, remoteParent } from '../../files/remote_path';
import { t } from '../../locales';

const KINDS: Record<number, FileRow['kind']> = {
  [FtpFileType.file]: 'file',
  [FtpFileType.directory]: 'directory',
  [FtpFileType.symbolicLink]: 'link',
};

/**
 * A type without an entry in `KINDS` gives `unknown`. Link, mode and time are left out if the
 * entry has none. The mode joins its parts as text: 7, 5 and 5 give `755`.
 */
function rowOf(directory: string, entry: FtpEntry): FileRow {
  const { name, type, size, permissions, link, updateTime } = entry;
  return {
    key: joinRemotePath(directory, name),
    name,
    kind: KINDS[type] ?? 'unknown',
    size: type === FtpFileType.directory ? undefined : size,
    ...(link && { link }),
    ...(permissions && { mode: `${permissions.user}${permissions.group}${permissions.world}` }),
    ...(updateTime && { modified: updateTime }),
  };
}

/** The file operations of an FTP session. */
export function ftpCalls(sessionId: string): RemoteCalls {
  const { ftpOperator } = window;

  async function list(directory: string) {
    const answer = await ftpOperator.list(sessionId, directory);
    return answer.ok ? { ...answer, data: answer.data.map((entry) => rowOf(directory, entry)) } : answer;
  }

  /**
   * Whether a file exists. This asks the server, since the shown list may be out of date and a typed name may
   * lead to another folder.
   */
  async function isTaken(path: string): Promise<boolean> {
    const answer = await ftpOperator.list(sessionId, remoteParent(path));
    // A failed listing counts as not taken, so `create` goes on and its own answer decides.
    return answer.ok && answer.data.some(({ name }) => name === remoteName(path));
  }

  return {
    home: () => ftpOperator.home(sessionId),
    list,
    requireFolder: (path) => ftpOperator.requireFolder(sessionId, path),
    async create(path, kind) {
      if (await isTaken(path))
        return { ok: false, error: t('localWorkspace.files.errors.LOCAL_FILE_EXISTS') };
      return kind === 'directory'
        ? ftpOperator.createDir(sessionId, path)
        : ftpOperator.createFile(sessionId, path);
    },
    rename: (path, newPath) => ftpOperator.rename(sessionId, path, newPath),
    // The flag is true for the kind `directory` alone, so a link is passed on as something else
    // than a folder.
    remove: ({ path, kind }, workId) => ftpOperator.delete(sessionId, path, kind === 'directory', workId),
    async readPicture(path) {
      const picture = await answerOf(ftpOperator.previewImage(sessionId, path));
      return picture?.base64;
    },
    changeMode: (path, mode) => ftpOperator.chmod(sessionId, path, mode),
  };
}
