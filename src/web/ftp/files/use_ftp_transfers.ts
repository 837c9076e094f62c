import { useThrottleFn } from '@vueuse/core';
import { computed, onUnmounted, type Ref, reactive, ref } from 'vue';
import {
  FTP_CANCELED,
  FtpFileType,
  type FtpRemoteItem,
  type FtpReplacement,
  type FtpTransferEvent,
  FtpTransferStatus,
  type FtpUploadCheck,
  FtpUploadSource,
} from '../../../types/ftp_session';
import type { ServiceResult } from '../../../types/service_result';
import { answerOf } from '../../calls';
import { factsFrom, readLocalFacts } from '../../files/file_facts';
import type { RemoteFile } from '../../files/remote/browsed_server';
import { isSameSession } from '../../files/remote/same_session';
import { joinRemotePath, remoteName } from '../../files/remote_path';
import { type Chosen, useConflictQuestion } from '../../files/use_conflict_question';
import { t } from '../../locales';
import { findCodeText } from '../../locales/code_text';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { ftpCalls } from './ftp_calls';

const TYPES: Record<RemoteFile['kind'], number> = {
  file: FtpFileType.file,
  directory: FtpFileType.directory,
  link: FtpFileType.symbolicLink,
  unknown: FtpFileType.unknown,
};

/**
 * Milliseconds between two updates of the list for files that arrive, since the server lists the whole folder
 * each time.
 */
const ARRIVALS_EVERY_MS = 1000;

type Direction = 'download' | 'upload';

/** The progress of the transfer that is running or ran last. */
export interface FtpTransfer {
  direction: Direction;
  isRunning: boolean;
  /** The file that is being transferred, and the path where it goes. */
  name: string;
  target: string;
  /** The progress in percent. */
  progress: number;
  /** Bytes per second. */
  bytes: number;
  bytesOverall: number;
  total: number;
  /** The errors of files that could not be transferred, while the others go on. */
  error: string;
}

const newTransfer = (direction: Direction): FtpTransfer => ({
  ...{ direction, isRunning: true, name: '', target: '' },
  ...{ progress: 0, bytes: 0, bytesOverall: 0, total: 0, error: '' },
});

/** Uploads and downloads of a session. It runs one request at a time, which may have many files. */
export function useFtpTransfers(sessionId: Readonly<Ref<string>>, directory: () => string) {
  const transfer = reactive(newTransfer('download'));
  const isShown = ref(false);
  const isPreparing = ref(false);
  /** Whether a transfer is running, even if it is no longer shown. */
  const isRunning = ref(false);
  const isBusy = computed(() => isPreparing.value || isRunning.value);
  const arrivals = ref(0);
  const showArrivals = useThrottleFn(() => (arrivals.value += 1), ARRIVALS_EVERY_MS, true);
  const { question, settle } = useConflictQuestion('ftp');
  /**
   * The file whose progress is shown. Several may be transferred side by side, but one is followed to its
   * end.
   */
  let followed: string | undefined;
  /** The session in which the transfer runs. The pane may have another session by now. */
  let runsIn = '';
  /** The folders that the files come from and go to. */
  let way = { from: '', to: '' };

  /**
   * The path where a file goes. `fileName` is its remote path, or the name of the file or folder that was
   * asked for.
   */
  function targetOf(fileName: string): string {
    const above = joinRemotePath(transfer.direction === 'download' ? way.from : way.to, '');
    const inner = fileName.startsWith(above) ? fileName.slice(above.length) : fileName;
    return joinLocalPath(way.to, inner);
  }

  /** Adds an error to the list, which stays until the person has read it. */
  const addError = (error: string) => {
    transfer.error += transfer.error ? `\n${error}` : error;
  };

  function receive(event: FtpTransferEvent): void {
    if (event.status === FtpTransferStatus.pending) return;
    if (event.ftpId !== sessionId.value && event.ftpId !== runsIn) return;
    const { name, status } = event;
    if (status === FtpTransferStatus.failed) addError(`${name}: ${event.error}`);
    if (status === FtpTransferStatus.success) {
      if (event.error) addError(event.error);
      // A transfer that was started again from the list of transfers isn't shown here while it runs.
      if (!transfer.isRunning || !isShown.value) void showArrivals();
    }
    if (followed !== undefined && followed !== name) return;
    followed = status === FtpTransferStatus.running ? name : undefined;
    Object.assign(transfer, { name, target: targetOf(event.fileName) });
    if (status === FtpTransferStatus.running) {
      const { bytes, bytesOverall, total, progress } = event;
      Object.assign(transfer, { bytes, bytesOverall, total, progress: Math.round(progress * 100) / 100 });
    } else if (status === FtpTransferStatus.success) {
      const { total } = event;
      Object.assign(transfer, { bytes: 0, bytesOverall: total, total, progress: 100 });
    } else {
      Object.assign(transfer, { bytes: 0, bytesOverall: 0, progress: 0 });
    }
  }
  const stopListening = [window.ftp_download_callbacks.on(receive), window.ftp_upload_callbacks.on(receive)];
  let isGone = false;
  onUnmounted(() => {
    isGone = true;
    for (const stop of stopListening) stop();
  });

  async function run(direction: Direction, work: () => Promise<ServiceResult<unknown>>): Promise<void> {
    isPreparing.value = false;
    isRunning.value = true;
    Object.assign(transfer, newTransfer(direction));
    followed = undefined;
    runsIn = sessionId.value;
    isShown.value = true;
    const answer = await work();
    isRunning.value = transfer.isRunning = false;
    if (!answer.ok) {
      isShown.value = false;
      const reason = findCodeText('sftpTransfer.errors', String(answer.code)) ?? answer.error;
      // If the pane was closed, the person knows why the transfer has ended.
      if (answer.error !== FTP_CANCELED && !isGone) showErrorToast(reason);
    } else if (!transfer.error)
      showSuccessToast(t(direction === 'upload' ? 'extra.files.uploaded' : 'downloadUpload.suMessage'));
    // Some files may have arrived even if others could not.
    if (direction === 'upload') arrivals.value += 1;
  }

  /** Runs one choice or transfer at a time, and nothing while another one is under way. */
  async function prepare(work: () => Promise<void>): Promise<void> {
    if (isBusy.value || !sessionId.value) return;
    isPreparing.value = true;
    await work();
    isPreparing.value = false;
  }

  /** The session and folder in which the person is at the moment. */
  const look = () => ({ id: sessionId.value, folder: directory() });

  const download = (files: RemoteFile[]) =>
    prepare(async () => {
      const { id, folder: from } = look();
      const items = files.map(({ path, kind }): FtpRemoteItem => ({ path, type: TYPES[kind] }));
      const check = await answerOf(window.ftpOperator.checkDownloadConflict(id, items));
      const conflicts = check?.conflicts.map(({ path, type, conflict }) => {
        const taken = joinLocalPath(check.localDir, remoteName(path));
        return { path, taken, conflict, merges: type === FtpFileType.directory };
      });
      const readers = { arriving: factsFrom(ftpCalls(id)), standing: readLocalFacts };
      const chosen = conflicts && (await settle(t('word.download'), conflicts, readers));
      if (!check || !chosen || !isSameSession(id, sessionId.value)) return;
      const remotes = items.filter((item) => chosen.some(({ path }) => path === item.path));
      if (remotes.length === 0) return showErrorToast(t('downloadUpload.errMessage'));
      way = { from, to: check.localDir };
      await run('download', () =>
        window.ftpOperator.download(id, check.localDir, remotes, replacing(chosen, check.conflicts)),
      );
    });

  const upload = (
    source: number,
    choose: (id: string, to: string) => Promise<ServiceResult<FtpUploadCheck>>,
    { id, folder } = look(),
  ) =>
    prepare(async () => {
      const check = await answerOf(choose(id, folder));
      const items = check?.conflicts.map(({ localPath, remotePath, conflict, isDirectory, standing }) => ({
        path: localPath,
        taken: remotePath,
        conflict,
        merges: isDirectory,
        standing,
      }));
      const readers = { arriving: readLocalFacts, standing: factsFrom(ftpCalls(id)) };
      const chosen = items && (await settle(t('word.upload'), items, readers));
      if (!check || !chosen || !isSameSession(id, sessionId.value)) return;
      if (chosen.length === 0) return showErrorToast(t('downloadUpload.errUploadMessage'));
      const paths = chosen.map(({ path }) => path);
      way = { from: '', to: check.remoteDir };
      await run('upload', () =>
        window.ftpOperator.upload(id, check.remoteDir, paths, source, replacing(chosen, items)),
      );
    });

  return {
    transfer,
    isShown,
    isPreparing,
    question,
    arrivals,
    isRunning: () => isRunning.value,
    /** Downloads files after asking where to. */
    download,
    /** Uploads files that the person chooses first. */
    uploadChosen(kind: 'files' | 'folders') {
      const source = FtpUploadSource[kind];
      return upload(source, (id, to) => window.ftpOperator.checkUploadConflict(id, to, source));
    },
    async uploadDropped(finding: Promise<string[]>) {
      const place = look();
      const paths = await finding;
      if (isBusy.value) return showErrorToast(t('fileToolbar.dropTooEarly'));
      if (paths.length === 0) return showErrorToast(t('fileToolbar.dropInvalid'));
      await upload(
        FtpUploadSource.dropped,
        (id, to) => window.ftpOperator.checkUploadConflictForPaths(id, to, paths),
        place,
      );
    },
    /** Closes the progress card, and cancels the transfer if it is still running. */
    close(): void {
      isShown.value = false;
      if (!transfer.isRunning) return;
      const { ftpOperator } = window;
      const cancel = transfer.direction === 'upload' ? ftpOperator.cancelUpload : ftpOperator.cancelDownload;
      void cancel(runsIn);
    },
  };
}

/** The files that may be replaced. Others that appear at the target until their turn comes stay. */
function replacing(chosen: Chosen[], found: FtpReplacement[]): FtpReplacement[] {
  const agreed = new Set(chosen.flatMap(({ path, replace }) => (replace ? [path] : [])));
  return found.flatMap(({ path, standing }) => (agreed.has(path) ? [{ path, standing }] : []));
}

/** Joins a local folder and a path inside it. `inner` has slashes, as on servers. */
function joinLocalPath(folder: string, inner: string): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return (folder.endsWith(separator) ? folder : folder + separator) + inner.replaceAll('/', separator);
}
