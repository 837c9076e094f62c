import { exportFtp, importFtp } from '../class/ftp/connection_file';
import { ftpTree } from '../class/ftp/connection_tree';
import {
  addFtpConnection,
  deleteFtpConnection,
  getFtpConnection,
  updateFtpConnection,
} from '../class/ftp/connections';
import {
  changeFtpMode,
  createFtpDirectory,
  createFtpFile,
  deleteFtp,
  listFtp,
  previewFtpImage,
  readFtpText,
  renameFtp,
  requireFtpFolder,
  writeFtpText,
} from '../class/ftp/files';
import { ftpSessions, openSavedFtp } from '../class/ftp/sessions';
import { stoppable, stopWork } from '../class/page_document/stoppable';
import { parseEncoding } from '../class/storage/encoded_text';
import { cancelTransfers, download, upload } from '../class/transfer/ftp/batch';
import { chooseDownload } from '../class/transfer/ftp/downloads';
import { checkUpload, chooseUpload } from '../class/transfer/ftp/uploads';
import type { FtpRemoteItem, FtpReplacement } from '../types/ftp_session';
import type { FtpAccess, FtpFields } from '../types/saved_ftp';
import type { TextEncoding } from '../types/text_encoding';
import { answer, ServiceBase } from './base';

/** The saved FTP connections. `restore` marks a change that came from the cloud, so that it isn't sent back. */
export class Ftp extends ServiceBase {
  static add(fields: FtpFields, id?: string, restore = false) {
    return answer(() => addFtpConnection(fields, id, restore));
  }

  static update(id: string, fields: FtpFields, restore = false) {
    return answer(() => updateFtpConnection(id, fields, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteFtpConnection(id, restore));
  }

  static get(id: string) {
    return answer(() => getFtpConnection(id));
  }

  static list(parentId?: string) {
    return answer(() => ftpTree.tree(parentId));
  }

  /** All connections, unsorted. */
  static fastList() {
    return answer(() => ftpTree.listRecords());
  }

  /** Moves a connection or a group. Places are counted from 1, over everything with the same parent. */
  static move(
    entityId: string,
    type: 'ftp' | 'group',
    newParentId: string,
    newIndex: number,
    restore = false,
  ) {
    return answer(() => ftpTree.move(entityId, type, newParentId, newIndex, restore));
  }

  /** Asks for a file and imports its connections, with everything that they use. */
  static importFile() {
    return answer(importFtp);
  }

  /** Asks for a file and exports all connections, with everything that they use. */
  static exportFile(passphrase = '') {
    return answer(() => exportFtp(passphrase));
  }
}

/**
 * Files on FTP servers. The `ftpId` identifies a session. Its end arrives on `ftp_callbacks`, and the
 * progress of its transfers on `ftp_download_callbacks` and `ftp_upload_callbacks`.
 */
export class FtpOperator extends ServiceBase {
  /** Gives the session's id after the login. `id` is that of the connection on the screen. */
  static connect(access: FtpAccess, id?: string) {
    return answer(() => ftpSessions().open(access, id));
  }

  static connectById(id: string) {
    return answer(() => openSavedFtp(id));
  }

  static disconnect(ftpId: string) {
    return answer(() => ftpSessions().close(ftpId));
  }

  /** The directory in which the session begins. */
  static home(ftpId: string) {
    return answer(() => ftpSessions().get(ftpId).home);
  }

  /** Sorted with links first, then directories, then files. */
  static list(ftpId: string, path = '') {
    return answer(() => listFtp(ftpId, path));
  }

  static requireFolder(ftpId: string, path: string) {
    return answer(() => requireFtpFolder(ftpId, path));
  }

  /** Reads a text file, in the given encoding if the person has chosen one. */
  static readFileText(ftpId: string, remotePath: string, encoding?: TextEncoding) {
    return answer(() => readFtpText(ftpId, remotePath, parseEncoding(encoding)));
  }

  /**
   * Saves a text. Fails with `TEXT_CHANGED` if the file holds none of the `loaded` texts, and with
   * `TEXT_GONE` if there is no file.
   */
  static writeFileText(
    ftpId: string,
    remotePath: string,
    content: string,
    loaded?: string[],
    encoding?: TextEncoding,
  ) {
    return answer(() => writeFtpText(ftpId, remotePath, content, loaded, parseEncoding(encoding)));
  }

  /** Identifies the server and the login: the answer is the same for all their sessions. */
  static serverOf(ftpId: string) {
    return answer(() => ftpSessions().get(ftpId).place);
  }

  /** Creates a directory, and missing ones above it. */
  static createDir(ftpId: string, remotePath: string) {
    return answer(() => createFtpDirectory(ftpId, remotePath));
  }

  /** Fails if the name is taken. */
  static createFile(ftpId: string, remotePath: string, content = '', encoding?: TextEncoding) {
    return answer(() => createFtpFile(ftpId, remotePath, content, parseEncoding(encoding)));
  }

  /** The page can stop this by the `workId` that it gives. */
  static delete(ftpId: string, remotePath: string, isDir: boolean, workId?: string) {
    return answer(() => stoppable(workId, (signal) => deleteFtp(ftpId, remotePath, isDir, signal)));
  }

  static stop(workId: string) {
    return answer(() => stopWork(workId));
  }

  /** Renames or moves; fails if the new name is taken. */
  static rename(ftpId: string, oldPath: string, newPath: string) {
    return answer(() => renameFtp(ftpId, oldPath, newPath));
  }

  /** The mode is an octal number such as "755". */
  static chmod(ftpId: string, remotePath: string, mode: string) {
    return answer(() => changeFtpMode(ftpId, remotePath, mode));
  }

  static previewImage(ftpId: string, remotePath: string) {
    return answer(() => previewFtpImage(ftpId, remotePath));
  }

  /** Asks for the folder to download to. */
  static checkDownloadConflict(ftpId: string, remotes: FtpRemoteItem[]) {
    return answer(() => chooseDownload(ftpId, remotes));
  }

  /**
   * Downloads files, and answers when all of it is done. Only existing files that `replacing` names are
   * replaced; without it, all that have the same names.
   */
  static download(ftpId: string, localDir: string, remotes: FtpRemoteItem[], replacing?: FtpReplacement[]) {
    return answer(() => download(ftpId, localDir, remotes, replacing));
  }

  static cancelDownload(ftpId: string) {
    return answer(() => cancelTransfers(ftpId, 'download'));
  }

  /** Asks for the files or folders to upload. `openType` is one of `FtpUploadSource`. */
  static checkUploadConflict(ftpId: string, remoteDir: string, openType: number) {
    return answer(() => chooseUpload(ftpId, remoteDir, openType));
  }

  static checkUploadConflictForPaths(ftpId: string, remoteDir: string, uploadFiles: string[]) {
    return answer(() => checkUpload(ftpId, remoteDir, uploadFiles));
  }

  /** Uploads files, with the same rules as `download`. */
  static upload(
    ftpId: string,
    remoteDir: string,
    uploadFiles: string[],
    openType: number,
    replacing?: FtpReplacement[],
  ) {
    return answer(() => upload(ftpId, remoteDir, uploadFiles, openType, replacing));
  }

  static cancelUpload(ftpId: string) {
    return answer(() => cancelTransfers(ftpId, 'upload'));
  }
}
