import type { RemoteEntry } from '../../../types/remote_file';
import { answerOf } from '../../calls';
import type { FileRow } from '../../files/file_rows';
import type { RemoteCalls } from '../../files/remote/browsed_server';
import { joinRemotePath } from '../../files/remote_path';

/** A row's key is the path that the file had when it was read. It stays the same when the file is renamed. */
function rowOf(directory: string, { filename, type, link, attrs, mode, user, group }: RemoteEntry): FileRow {
  return {
    key: joinRemotePath(directory, filename),
    name: filename,
    kind: type,
    ...(link !== undefined && { link }),
    // The size that a server gives for a folder says nothing of its contents.
    size: type === 'directory' ? undefined : attrs.size,
    modified: attrs.mtime * 1000,
    mode,
    owner: `${user} / ${group}`,
  };
}

/** The calls by which the file browser works on files over SSH. */
export const sftpCalls = (sessionId: string) =>
  ({
    home: () => window.sftp.home(sessionId),
    async list(directory) {
      const answer = await window.sftp.readdir(sessionId, directory);
      return answer.ok ? { ...answer, data: answer.data.map((entry) => rowOf(directory, entry)) } : answer;
    },
    requireFolder: (path) => window.sftp.requireFolder(sessionId, path),
    create: (path, kind) => window.sftp.create(sessionId, path, kind === 'directory'),
    rename: (path, newPath) => window.sftp.rename(sessionId, path, newPath),
    remove: ({ path, kind }, workId) => window.sftp.delete(sessionId, path, workId, kind === 'directory'),
    readPicture: (path) => answerOf(window.sftp.previewImage(sessionId, path)),
    owners: {
      attributes: (path) => window.sftp.attr(sessionId, path),
      users: () => window.sftp.getUsers(sessionId),
      change: (path, { mode, uid, gid, isDeep }) =>
        window.sftp.updateFilePermissions(sessionId, path, mode, uid, gid, isDeep),
    },
  }) satisfies RemoteCalls;
