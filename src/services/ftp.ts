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

  /** Every connection, in no order. */
  static fastList() {
    return answer(() => ftpTree.listRecords());
  }

  /** Moves a connection or a group to a place that counts from 1 over everything with the same parent. */
  static move(
    entityId: string,
    type: 'ftp' | 'group',
    newParentId: string,
    newIndex: number,
    restore = false,
  ) {
    return answer(() => ftpTree.move(entityId, type, newParentId, newIndex, restore));
  }

  /** Asks for a file and adds its connections, with all that they use. */
  static importFile() {
    return answer(importFtp);
  }

  /** Asks for a file and writes all connections into it, with all that they use. */
  static exportFile(passphrase = '') {
    return answer(() => exportFtp(passphrase));
  }
}

/**
 * Files on FTP servers. A session is known by its `ftpId`; its end arrives on `ftp_callbacks`, and how far its
 * transfers are on `ftp_download_callbacks` and `ftp_upload_callbacks`.
 */
export class FtpOperator extends ServiceBase {
  /** Gives the session's id once the login has succeeded. `id` is that of the connection on the screen. */
  static connect(access: FtpAccess, id?: string) {
    return answer(() => ftpSessions().open(access, id));
  }

  static connectById(id: string) {
    return answer(() => openSavedFtp(id));
  }

  static disconnect(ftpId: string) {
    return answer(() => ftpSessions().close(ftpId));
  }

  /** The directory in which the login lands. */
  static home(ftpId: string) {
    return answer(() => ftpSessions().get(ftpId).home);
  }

  /** Links come first, then directories, then files. */
  static list(ftpId: string, path = '') {
    return answer(() => listFtp(ftpId, path));
  }

  /** In the encoding that the person has chosen, where that is given. */
  static readFileText(ftpId: string, remotePath: string, encoding?: TextEncoding) {
    return answer(() => readFtpText(ftpId, remotePath, parseEncoding(encoding)));
  }

  /** Refuses with `TEXT_CHANGED` when the file holds none of the `loaded` texts, and with `TEXT_GONE` without one. */
  static writeFileText(
    ftpId: string,
    remotePath: string,
    content: string,
    loaded?: string[],
    encoding?: TextEncoding,
  ) {
    return answer(() => writeFtpText(ftpId, remotePath, content, loaded, parseEncoding(encoding)));
  }

  /** The same text for every session of one login on one server. */
  static serverOf(ftpId: string) {
    return answer(() => ftpSessions().get(ftpId).place);
  }

  /** Makes the directories above it too. */
  static createDir(ftpId: string, remotePath: string) {
    return answer(() => createFtpDirectory(ftpId, remotePath));
  }

  /** A name that is taken is refused. */
  static createFile(ftpId: string, remotePath: string, content = '', encoding?: TextEncoding) {
    return answer(() => createFtpFile(ftpId, remotePath, content, parseEncoding(encoding)));
  }

  /** Can be stopped by the `workId` that the page gives it. */
  static delete(ftpId: string, remotePath: string, isDir: boolean, workId?: string) {
    return answer(() => stoppable(workId, (signal) => deleteFtp(ftpId, remotePath, isDir, signal)));
  }

  static stop(workId: string) {
    return answer(() => stopWork(workId));
  }

  /** Also moves; a name that is taken is refused. */
  static rename(ftpId: string, oldPath: string, newPath: string) {
    return answer(() => renameFtp(ftpId, oldPath, newPath));
  }

  /** The mode is octal, as "755". */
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
   * Answers when everything has been moved. Of what has the same name only that of `replacing` gives way; without it,
   * whatever is there.
   */
  static download(ftpId: string, localDir: string, remotes: FtpRemoteItem[], replacing?: FtpReplacement[]) {
    return answer(() => download(ftpId, localDir, remotes, replacing));
  }

  static cancelDownload(ftpId: string) {
    return answer(() => cancelTransfers(ftpId, 'download'));
  }

  /** Asks for what to upload; `openType` is one of `FtpUploadSource`. */
  static checkUploadConflict(ftpId: string, remoteDir: string, openType: number) {
    return answer(() => chooseUpload(ftpId, remoteDir, openType));
  }

  static checkUploadConflictForPaths(ftpId: string, remoteDir: string, uploadFiles: string[]) {
    return answer(() => checkUpload(ftpId, remoteDir, uploadFiles));
  }

  /** The same way as `download`. */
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
