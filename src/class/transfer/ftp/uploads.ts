import { stat } from 'node:fs/promises';
import { basename, posix } from 'node:path';
import type { FileInfo } from 'basic-ftp';
import { systemPath } from '../../../common/byte_names';
import { requireHandle } from '../../../common/common';
import { Refusal } from '../../../common/errors';
import { ORDINARY_RIGHTS } from '../../../common/file_rights';
import { nothingChosen } from '../../../common/nothing_chosen';
import { say } from '../../../common/say';
import { TransferError } from '../../../common/transfer_error';
import { type FtpUploadCheck, FtpUploadSource } from '../../../types/ftp_session';
import { fromRoot } from '../../ftp/files';
import { listedAs, namesIn } from '../../ftp/listing';
import { whatIsMade } from '../../ftp/new_file';
import { type FtpLine, ftpSessions } from '../../ftp/sessions';
import { NameTaken } from '../../ftp/store_file';
import { requirePath } from '../../remote_path';
import { readTree } from './folder_tree';
import { storeFolder } from './folder_upload';
import { contentOf, listLocal, reasonHere } from './local_content';
import { type Agreement, type MovedItem, type MoveOptions, requireOwnNames } from './moved_item';
import type { SentPaths } from './sent_paths';
import { storeLocal } from './store_local';

/** Asks for the files or folders to upload, and tells which names are taken at the target. */
export async function chooseUpload(
  ftpId: string,
  remoteDir: string,
  source: number,
): Promise<FtpUploadCheck> {
  ftpSessions().get(ftpId);
  requirePath(remoteDir, say('REMOTE_PATH_MISSING'));
  const folders = source !== FtpUploadSource.files;
  const title = folders ? say('CHOOSE_UPLOAD_FOLDER') : say('CHOOSE_UPLOAD_FILE');
  const paths = await requireHandle('shell').chooseFiles({ title, folders, several: true });
  if (paths.length === 0) throw nothingChosen();
  return checkUpload(ftpId, remoteDir, paths);
}

export async function checkUpload(
  ftpId: string,
  remoteDir: string,
  paths: string[],
): Promise<FtpUploadCheck> {
  const session = ftpSessions().get(ftpId);
  requirePath(remoteDir, say('REMOTE_PATH_MISSING'));
  requirePaths(paths);
  const taken = await namesIn(session, fromRoot(remoteDir));
  const conflicts = [];
  for (const localPath of paths) {
    const name = basename(localPath);
    const local = await stat(systemPath(localPath)).catch(() => undefined);
    const unlisted = () =>
      session.inTurn((commands) => commands.findUnlisted(posix.join(fromRoot(remoteDir), name)));
    const found = taken.get(name) ?? (local && (await unlisted()));
    // A file never replaces a folder, nor a folder a file, so there is nothing to ask.
    const isAlike = found?.isSymbolicLink || found?.isDirectory === local?.isDirectory();
    const conflict = Boolean(local && found && isAlike);
    const standing = conflict && found?.isFile ? listedAs(found) : undefined;
    const isDirectory = local?.isDirectory() ?? false;
    conflicts.push({ remotePath: posix.join(remoteDir, name), localPath, conflict, isDirectory, standing });
  }
  const inConflict = conflicts.some(({ conflict }) => conflict);
  // A new file tells how late it is on the server. Without it, the question could show a time that is hours off.
  if (inConflict)
    await session.inTurn((commands) => whatIsMade(commands, posix.join(fromRoot(remoteDir), 'file')));
  return { remoteDir, inConflict, conflicts };
}

/** What all files and folders of one upload share. */
export interface UploadBatch extends Agreement {
  /** Gives what the target directory held before the upload. */
  taken: (line: FtpLine) => Promise<Map<string, FileInfo>>;
  sentPaths: SentPaths;
}

export function uploadItem(
  line: FtpLine,
  path: string,
  target: string,
  { taken, sentPaths, mayReplace, agreedOn }: UploadBatch,
): MovedItem {
  return {
    name: posix.basename(target),
    async prepare(signal, skipped, attempt) {
      const found = await stat(systemPath(path)).catch(() => undefined);
      if (!found) return say('LOCAL_PATH_GONE');
      if (found.isFile()) {
        const standing = await taken(line);
        const old = standing.get(posix.basename(target));
        if (old && agreedOn && listedAs(old) !== agreedOn)
          throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
        const move = async (options: MoveOptions) => {
          if (await sentPaths.meets(line, target)) return skipped.add('FTP_NAMES_ALIKE', path);
          const { keepPart } = options.attempt;
          const onOpenToOthers = () => skipped.add('FTP_OPEN_TO_OTHERS', path);
          const how = { ...options, keepPart, mayReplace, onOpenToOthers };
          await storeLocal(line, await contentOf(path), target, standing, how);
        };
        return { isDirectory: false, totalBytes: found.size, replaced: old && listedAs(old), move };
      }
      if (!found.isDirectory()) return say('LOCAL_KIND_UNSUPPORTED');
      const isTaken = () => line.inTurn((commands) => commands.isDirectory(target));
      if (!mayReplace && (await isTaken())) throw new NameTaken(target);
      const list = async (folder: string) =>
        (await listLocal(folder)).filter((entry) => attempt.isChosen(entry.path));
      const { memory } = attempt;
      const top = { path, rights: found.mode & ORDINARY_RIGHTS };
      const folder = await readTree(top, signal, skipped, { list, reasonIn: reasonHere, memory });
      return {
        isDirectory: true,
        totalBytes: folder.bytes,
        move: (options) => storeFolder(line, folder, target, { ...options, skipped, sentPaths }),
      };
    },
  };
}

export function requirePaths(paths: unknown): void {
  if (!Array.isArray(paths) || paths.length === 0) throw new Refusal(say('CHOOSE_A_FILE'));
  requireOwnNames(paths.map((path) => basename(path)));
}
