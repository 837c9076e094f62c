import { stoppable, stopWork } from '../class/page_document/stoppable';
import { changePermissions, listUsers, readAttributes } from '../class/sftp/attributes';
import { copyEntries, createEntry, deleteEntry, moveEntries, renameEntry } from '../class/sftp/changes';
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
 * Files on servers. A session is known by its `termId`; what becomes of it arrives on `sftp_callbacks`, and
 * what becomes of transfers on `sftp_transfer_callbacks`.
 */
export class Sftp extends ServiceBase {
  /**
   * Answers while the handshake is still running. The key says which server this is, so that sessions of one
   * server know each other: "terminal:" and the id of a saved host.
   */
  static connection(params: HostAccess, connectionKey?: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sftpSessions().open(params, connectionKey)).id);
  }

  static connectionById(hostId: string): Promise<ServiceResult<string>> {
    return answer(async () => (await sftpSessions().openSaved(hostId)).id);
  }

  /** Cancels the session's transfers first. A session that has gone already is closed too. */
  static disconnect(termId: string) {
    return answerTransfer(async () => sftpSessions().close(transferText(termId, MAX_SESSION_ID_LENGTH)));
  }

  /** The directory in which the login lands. */
  static home(termId: string) {
    return answer(() => readingIn(termId)((files) => files.realPath('.')));
  }

  static readdir(termId: string, location: string) {
    return answer(() => listDirectory(readingIn(termId), location));
  }

  static create(termId: string, filename: string, isDirectory: boolean) {
    return answer(() => createEntry(inSession(termId), filename, isDirectory));
  }

  static rename(termId: string, oldName: string, newName: string) {
    return answer(() => renameEntry(inSession(termId), oldName, newName));
  }

  /** This and the next two can be stopped by the `workId` that the page gives them. */
  /** `mayBeFolder` is false where the person was asked about a file. */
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
   * `readOnly` marks a file that can't be saved as text without damage, and `encoding` one that isn't UTF-8. The
   * person may have chosen another one to read it in.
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

  /** Refuses with `TEXT_CHANGED` when the file holds none of the `loaded` texts, and with `TEXT_GONE` without one. */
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

  /** The same text for every session of one login on one server. */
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

  /** What is null stays as it is, and below a folder each file's own. */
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

  /** These three take the id of a saved host, not of a session. */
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

  /** Null when the clipboard holds no remote files. */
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

  /** Looks at several transfers of one server, which are connected to once more where that is needed. */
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

  /** Answers once the files are queued. Without a confirmation nothing that exists is replaced. */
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
