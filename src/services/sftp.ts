import { stoppable, stopWork } from '../class/page_document/stoppable';
import { changePermissions, listUsers, readAttributes } from '../class/sftp/attributes';
import {
  copyEntries,
  createEntry,
  deleteEntry,
  moveEntries,
  renameEntry,
  requireFolder,
} from '../class/sftp/changes';
import { sftpClipboard } from '../class/sftp/clipboard';
import { type ClipboardOperation, MAX_SESSION_ID_LENGTH } from '../class/sftp/clipboard_payload';
import { readPicture, readText, writeNewText, writeText } from '../class/sftp/content';
import {
  forgetRemoteDirectory,
  lastRemoteDirectory,
  rememberRemoteDirectory,
} from '../class/sftp/last_directory';
import { listDirectory } from '../class/sftp/listing';
import { checkPaste, type PasteItem, paste } from '../class/sftp/paste';
import { inSession, readingIn, sftpSessions } from '../class/sftp/sessions';
import { parseEncoding } from '../class/storage/encoded_text';
import { transferText } from '../class/transfer/requests';
import { transfers } from '../class/transfer/transfers';
import type {
  TransferAction,
  TransferConfirmation,
  TransferIdentity,
  TransferSessionChoice,
  TransferSourceQuery,
} from '../class/transfer/types';
import type { HostAccess } from '../types/saved_host';
import type { ServiceResult } from '../types/service_result';
import type { TextEncoding } from '../types/text_encoding';
import { answerTransfer } from './answer_transfer';
import { answer, ServiceBase } from './base';

/**
 * Files on servers. The `termId` identifies a session. Its state arrives on `sftp_callbacks`, and that of its
 * transfers on `sftp_transfer_callbacks`.
 */
export class Sftp extends ServiceBase {
  /**
   * Opens a session, and answers while the handshake is still running. The key names the server ("terminal:"
   * and the id of a saved host), so that sessions of the same server can be recognised.
   */
  static connection(params: HostAccess, connectionKey?: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sftpSessions().open(params, connectionKey)).id);
  }

  static connectionById(hostId: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sftpSessions().openSaved(hostId)).id);
  }

  /** Cancels the session's transfers, and closes it. If it has ended already, that is no error. */
  static disconnect(termId: string) {
    return answerTransfer(async () => sftpSessions().close(transferText(termId, MAX_SESSION_ID_LENGTH)));
  }

  /** The directory in which the session begins. */
  static home(termId: string) {
    return answer(() => readingIn(termId)((files) => files.realPath('.')));
  }

  static readdir(termId: string, location: string) {
    return answer(() => listDirectory(readingIn(termId), location));
  }

  static requireFolder(termId: string, path: string) {
    return answer(() => requireFolder(readingIn(termId), path));
  }

  static create(termId: string, filename: string, isDirectory: boolean) {
    return answer(() => createEntry(inSession(termId), filename, isDirectory));
  }

  static rename(termId: string, oldName: string, newName: string) {
    return answer(() => renameEntry(inSession(termId), oldName, newName));
  }

  /**
   * Deletes a file or a folder. `mayBeFolder` is false if the person was only asked about a file. The page
   * can stop this by the `workId` that it gives, and likewise `move` and `pasteClipboard`.
   */
  static delete(termId: string, filename: string, workId?: string, mayBeFolder = true) {
    return answer(() =>
      stoppable(workId, (signal) => deleteEntry(inSession(termId), filename, { signal, mayBeFolder })),
    );
  }

  static move(termId: string, srcs: string[], dest: string, workId?: string) {
    return answer(() => stoppable(workId, (signal) => moveEntries(inSession(termId), srcs, dest, signal)));
  }

  static copy(termId: string, srcs: string[], dest: string) {
    return answer(() => copyEntries(inSession(termId), srcs, dest));
  }

  /**
   * Reads a text file. `readOnly` is true if it can't be saved as text without damage. `encoding` is set if
   * it isn't UTF-8; the person may also choose another one.
   */
  static async readFile(
    termId: string,
    filename: string,
    chosen?: TextEncoding,
  ): Promise<ServiceResult<string> & { readOnly?: true; encoding?: TextEncoding }> {
    const result = await answer(() => readText(readingIn(termId), filename, parseEncoding(chosen)));
    if (!result.ok) return result;
    const { text, encoding, readOnly } = result.data;
    return {
      ...Sftp.ok(text),
      ...(encoding !== 'utf-8' && { encoding }),
      ...(readOnly && { readOnly }),
    };
  }

  /**
   * Saves a text. Fails with `TEXT_CHANGED` if the file holds none of the `loaded` texts, and with
   * `TEXT_GONE` if there is no file.
   */
  static writeFile(
    termId: string,
    filename: string,
    content: string,
    loaded?: string[],
    encoding?: TextEncoding,
  ) {
    return answer(() => writeText(inSession(termId), filename, content, loaded, parseEncoding(encoding)));
  }

  static writeNewFile(termId: string, filename: string, content: string, encoding?: TextEncoding) {
    return answer(() => writeNewText(inSession(termId), filename, content, parseEncoding(encoding)));
  }

  /** Identifies the server and the login: the answer is the same for all their sessions. */
  static serverOf(termId: string) {
    return answer(() => inSession(termId)(async (_, { place }) => place));
  }

  static previewImage(termId: string, filepath: string) {
    return answer(() => readPicture(readingIn(termId), filepath));
  }

  static attr(termId: string, filename: string) {
    return answer(() => readAttributes(readingIn(termId), filename));
  }

  static getUsers(termId: string) {
    return answer(() => listUsers(readingIn(termId)));
  }

  /** Changes mode, owner and group. A null leaves that value as it is, also for the files in a folder. */
  static updateFilePermissions(
    termId: string,
    path: string,
    modeStr: string | null,
    uid: number | null,
    gid: number | null,
    recursive: boolean,
  ) {
    const chosen = { mode: modeStr, uid, gid };
    return answer(() => changePermissions(inSession(termId), path, chosen, recursive));
  }

  /** This and the next two operations take the id of a saved host, not of a session. */
  static getLastDirectory(terminalId: string) {
    return answer(() => lastRemoteDirectory(terminalId));
  }

  static rememberLastDirectory(terminalId: string, directory: string) {
    return answer(() => rememberRemoteDirectory(terminalId, directory));
  }

  static forgetLastDirectory(terminalId: string) {
    return answer(() => forgetRemoteDirectory(terminalId));
  }

  static writeClipboard(termId: string, operation: ClipboardOperation, paths: string[]) {
    return answer(() => sftpClipboard().write(termId, operation, paths));
  }

  /** Null if there are no remote files on the clipboard. */
  static readClipboard() {
    return answer(() => sftpClipboard().read());
  }

  static checkClipboardPasteConflict(targetTermId: string, targetDirectory: string, nonce: string) {
    return answer(() => checkPaste(targetTermId, targetDirectory, nonce));
  }

  static pasteClipboard(
    targetTermId: string,
    targetDirectory: string,
    nonce: string,
    items: PasteItem[],
    workId?: string,
  ) {
    return answer(() =>
      stoppable(workId, (signal) => paste(targetTermId, targetDirectory, nonce, items, signal)),
    );
  }

  static stop(workId: string) {
    return answer(() => stopWork(workId));
  }

  static resolveTransferSource(query: TransferSourceQuery) {
    return answerTransfer(() => transfers().sources.resolve(query));
  }

  static listTransferSources() {
    return answerTransfer(() => transfers().sources.list());
  }

  static listTransferTasks(query: { sourceId: string }) {
    return answerTransfer(() => transfers().sources.listTasks(query));
  }

  static controlTransfer(request: TransferIdentity & { action: TransferAction }) {
    return answerTransfer(() => transfers().control.control(request));
  }

  static removeTransfer(request: TransferIdentity) {
    return answerTransfer(() => transfers().control.remove(request));
  }

  static openTransferLocal(request: TransferIdentity) {
    return answerTransfer(() => transfers().control.openLocal(request));
  }

  static getTransferRemoteLocation(request: TransferSessionChoice) {
    return answerTransfer(() => transfers().control.remoteLocation(request));
  }

  static prepareTransferRetry(request: TransferSessionChoice) {
    return answerTransfer(() => transfers().retries.prepareOne(request));
  }

  static retryTransfer(request: TransferSessionChoice & TransferConfirmation) {
    return answerTransfer(() => transfers().retries.retryOne(request));
  }

  /**
   * Checks several transfers of one server before they are tried again. If needed, the server is connected
   * again for that.
   */
  static prepareTransferRetries(request: { tasks: TransferIdentity[] }) {
    return answerTransfer(() => transfers().retries.prepareSeveral(request));
  }

  static retryTransfers(request: TransferConfirmation & { taskIds: string[] }) {
    return answerTransfer(() => transfers().retries.retrySeveral(request));
  }

  /** Asks for the files (0) or the folders (1) to upload. */
  static checkUploadConflict(termId: string, remoteDir: string, openType: number) {
    return answerTransfer(() => transfers().batches.chooseUpload(termId, remoteDir, openType));
  }

  static checkUploadConflictForPaths(termId: string, remoteDir: string, uploadFiles: string[]) {
    return answerTransfer(() => transfers().batches.checkUpload(termId, remoteDir, uploadFiles));
  }

  /** Asks for the folder to download to. */
  static checkDownloadConflict(termId: string, remotePaths: string[]) {
    return answerTransfer(() => transfers().batches.chooseDownload(termId, remotePaths));
  }

  static checkDownloadConflictForPaths(termId: string, localDirectory: string, remotePaths: string[]) {
    return answerTransfer(() => transfers().batches.checkDownload(termId, localDirectory, remotePaths));
  }

  /** Queues files for an upload, and answers then. Without a confirmation no existing file is replaced. */
  static upload(
    termId: string,
    remotePath: string,
    uploadFiles: string[],
    openType: number,
    confirmation?: TransferConfirmation,
  ) {
    return answerTransfer(() =>
      transfers().batches.upload(termId, remotePath, uploadFiles, openType, confirmation),
    );
  }

  static download(
    termId: string,
    localPath: string,
    remotePaths: string[],
    confirmation?: TransferConfirmation,
  ) {
    return answerTransfer(() => transfers().batches.download(termId, localPath, remotePaths, confirmation));
  }

  static pauseUpload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'upload', 'pause'));
  }

  static resumeUpload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'upload', 'resume'));
  }

  static cancelUpload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'upload', 'cancel'));
  }

  static pauseDownload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'download', 'pause'));
  }

  static resumeDownload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'download', 'resume'));
  }

  static cancelDownload(termId: string, taskId: string) {
    return answerTransfer(() => transfers().control.controlRunning(termId, taskId, 'download', 'cancel'));
  }
}
