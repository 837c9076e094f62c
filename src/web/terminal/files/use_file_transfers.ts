import { computed, nextTick, onUnmounted, shallowRef } from 'vue';
import type { RefusedPath } from '../../../class/transfer/types';
import type { ServiceFailure, ServiceResult } from '../../../types/service_result';
import { showFailure } from '../../calls';
import { factsFrom, readLocalFacts } from '../../files/file_facts';
import { lastSteps } from '../../files/last_steps';
import { type FilePair, isLastCopyOurs, noteCopy, pasteAcross } from '../../files/pair/file_pair';
import { isSameSession } from '../../files/remote/same_session';
import type { RemoteWork } from '../../files/remote/use_remote_work';
import { listNames } from '../../files/transfers/listed_names';
import {
  type Chosen,
  type Conflict,
  type ConflictReaders,
  useConflictQuestion,
} from '../../files/use_conflict_question';
import { expectChange } from '../../focus/awaited';
import { hasText, t } from '../../locales';
import { findCodeText } from '../../locales/code_text';
import { isServerClosing } from '../../open_parts';
import { showErrorToast, showSuccessToast } from '../../widgets/toasts';
import { showLeftBehind } from './left_behind';
import { sftpCalls } from './sftp_calls';

/** The upload's `openType` when files and folders were chosen together. */
const MIXED = 2;

interface FilePane {
  serverKey: string;
  /** Joins this pane with the files of this machine when those stand beside it. */
  pair: FilePair | undefined;
  /** The id of the pane's session; empty while there is none. */
  sessionId(): string;
  /** The directory that the person is in, or that is being opened. */
  directory(): string;
  work: RemoteWork;
}

/** The session and the directory in which the person asked for a transfer. */
interface Scene {
  /** The id of the session. */
  id: string;
  /** The directory that an upload or a paste goes to. */
  directory: string;
  /** False when the place that asked for the transfer no longer wants it. */
  isWanted(): boolean;
  /** To be called before a question about the transfer, since the person may be elsewhere by then. */
  beginChange(): void;
}

/**
 * Uploads, downloads, copies and pastes of a file pane. They are prepared one after the other, each for the
 * folder in which the person asked for it, even if they go elsewhere meanwhile.
 */
export function useFileTransfers(pane: FilePane) {
  /**
   * One entry for each transfer that is being prepared or waits for its turn, with its number of files, or 0
   * while the person is choosing them.
   */
  const asked = shallowRef<{ count: number }[]>([]);
  let last: Promise<unknown> = Promise.resolve();
  /**
   * For folders that were opened through links: the real path that uploads go to, by the path that the person
   * sees.
   */
  const realPaths = new Map<string, string>();
  const { question, settle } = useConflictQuestion('sftp');
  let isGone = false;
  onUnmounted(() => {
    isGone = true;
  });

  const look = (): Scene => ({
    id: pane.sessionId(),
    directory: pane.directory(),
    isWanted: () => true,
    beginChange: expectChange(),
  });

  /**
   * Whether the transfer can still be made. The person is told if the session has changed, or if the place
   * that asked for the transfer no longer wants it.
   */
  function isStill({ id, isWanted }: Scene): boolean {
    if (isGone || isServerClosing(pane.serverKey)) return false;
    if (!isSameSession(id, pane.sessionId())) return false;
    if (!isWanted()) showErrorToast(t('sftpFiles.transferUnavailable'));
    return isWanted();
  }

  /**
   * Prepares one transfer after the other: on a slow line the person often asks for the next before the last
   * is prepared.
   */
  function prepare(count: number, work: (scene: Scene) => Promise<unknown>, scene = look()): Promise<void> {
    const one = { count };
    asked.value = [...asked.value, one];
    const turn = last.then(async () => {
      try {
        if (scene.id && isStill(scene)) await work(scene);
      } catch (error) {
        console.error(error);
        if (!isGone) showErrorToast(t('sftpFiles.transferFailed'));
      }
      asked.value = asked.value.filter((other) => other !== one);
    });
    last = turn;
    return turn;
  }

  /** Waits for the check of the files, asks the person about conflicts, and queues the files that remain. */
  async function transfer<Check extends { token: string; refused: RefusedPath[] }>(
    scene: Scene,
    title: string,
    checking: Promise<ServiceResult<Check>>,
    itemsOf: (check: Check) => Conflict[],
    readers: ConflictReaders,
    submit: (
      check: Check,
      paths: string[],
      confirmation: { token: string; allowOverwrite: boolean },
    ) => Promise<ServiceResult<unknown>>,
  ): Promise<void> {
    const check = await checking;
    if (!check.ok) return showTransferError(check);
    if (!isStill(scene)) return;
    scene.beginChange();
    const settled = settle(title, itemsOf(check.data), readers);
    // Waits until the question is on screen, so that the toast doesn't cover it.
    await nextTick();
    showLeftBehind(check.data.refused.map(({ path, errorCode }) => ({ file: lastSteps(path), errorCode })));
    const chosen = await settled;
    if (!chosen?.length || !isStill(scene)) return;
    const answer = await submit(
      check.data,
      chosen.map(({ path }) => path),
      { token: check.data.token, allowOverwrite: chosen.some(({ replace }) => replace) },
    );
    if (!answer.ok) showTransferError(answer);
  }

  type UploadCheck = ReturnType<typeof window.sftp.checkUploadConflict>;

  function sendUp(scene: Scene, checking: UploadCheck, openType: number): Promise<void> {
    return transfer(
      scene,
      t('word.upload'),
      checking,
      ({ conflicts }) =>
        conflicts.map(({ localPath, remotePath, conflict, isDirectory }) => ({
          path: localPath,
          taken: remotePath,
          conflict,
          merges: isDirectory,
        })),
      { arriving: readLocalFacts, standing: remoteFacts(scene) },
      ({ remoteDir }, paths, confirmation) => {
        realPaths.set(scene.directory, remoteDir);
        return window.sftp.upload(scene.id, remoteDir, paths, openType, confirmation);
      },
    );
  }

  async function uploadPaths(scene: Scene, chosen: string[]): Promise<void> {
    const paths = withoutOddNames(chosen);
    if (paths.length === 0) return;
    await sendUp(scene, window.sftp.checkUploadConflictForPaths(scene.id, scene.directory, paths), MIXED);
  }

  type Clipboard = Awaited<ReturnType<typeof window.sftp.readClipboard>>;

  /** Pastes files that were copied or cut on a server in this program. */
  async function pasteRemote(scene: Scene, clipboard: Clipboard): Promise<void> {
    if (!clipboard.ok) return showClipboardError(clipboard);
    if (!clipboard.data) return showErrorToast(t('sftp.clipboard.empty'));
    const { nonce } = clipboard.data;
    const check = await window.sftp.checkClipboardPasteConflict(scene.id, scene.directory, nonce);
    if (!check.ok) return showClipboardError(check);
    const items = check.data.conflicts.map(({ sourcePath: path, targetPath: taken, conflict }) => ({
      path,
      taken,
      conflict,
    }));
    const readers = { arriving: remoteFacts(scene), standing: remoteFacts(scene) };
    scene.beginChange();
    const chosen = isStill(scene) ? await settle(t('word.paste'), items, readers) : [];
    if (!chosen?.length || !isStill(scene)) return;
    // The next transfer doesn't wait for the end of this paste.
    void finishPaste(scene, nonce, chosen);
  }

  async function finishPaste({ id, directory }: Scene, nonce: string, chosen: Chosen[]): Promise<void> {
    const items = chosen.map(({ path, replace }) => ({ sourcePath: path, allowOverwrite: replace }));
    const count = items.length;
    const pasted = await pane.work.run(t('extra.files.pasting', { count }), (workId) =>
      window.sftp.pasteClipboard(id, directory, nonce, items, workId),
    );
    const missing = pasted.ok ? pasted.data.results.flatMap(({ error }) => error || []) : [];
    if (!pasted.ok) showClipboardError(pasted);
    else if (missing.length > 0) showErrorToast(missing.join('\n'));
    else showSuccessToast(t('extra.files.pasted', { count }));
    if (!isGone && directory === pane.directory()) pane.work.changes.value += 1;
  }

  return {
    isPreparing: computed(() => asked.value.length > 0),
    checking: computed(() => (question.value ? 0 : asked.value.reduce((sum, { count }) => sum + count, 0))),
    question,
    /** The path that transfers to this folder report as their target. */
    realPathOf: (directory: string) => realPaths.get(directory) ?? directory,

    uploadChosen(kind: 'files' | 'folders') {
      const openType = kind === 'files' ? 0 : 1;
      return prepare(0, (scene) =>
        sendUp(scene, window.sftp.checkUploadConflict(scene.id, scene.directory, openType), openType),
      );
    },
    upload: (paths: string[], directory = pane.directory(), isWanted = () => true) =>
      prepare(paths.length, (scene) => uploadPaths({ ...scene, directory, isWanted }, paths)),
    uploadDropped: (finding: Promise<string[]>, count: number) =>
      prepare(count, async (scene) => {
        const paths = await finding;
        if (paths.length > 0) await uploadPaths(scene, paths);
        else showErrorToast(t('fileToolbar.dropInvalid'));
      }),

    /** Downloads into the local directory. Without one, the person is asked where the files go. */
    download: (chosen: string[], localDirectory?: string, isWanted = () => true) =>
      prepare(localDirectory === undefined ? 0 : chosen.length, async (scene) => {
        const paths = withoutOddNames(chosen);
        if (paths.length === 0) return;
        await transfer(
          { ...scene, isWanted },
          t('word.download'),
          localDirectory === undefined
            ? window.sftp.checkDownloadConflict(scene.id, paths)
            : window.sftp.checkDownloadConflictForPaths(scene.id, localDirectory, paths),
          ({ conflicts }) =>
            conflicts.map(({ remotePath, localPath, conflict, isDirectory }) => ({
              path: remotePath,
              taken: localPath,
              conflict,
              merges: isDirectory,
            })),
          { arriving: remoteFacts(scene), standing: readLocalFacts },
          ({ localDir }, wanted, confirmation) =>
            window.sftp.download(scene.id, localDir, wanted, confirmation),
        );
      }),

    copy: (operation: 'copy' | 'cut', paths: string[]) =>
      noteCopy('remote', operation, pane.pair, async () => {
        const id = pane.sessionId();
        const answer = await window.sftp.writeClipboard(id, operation, paths);
        const text = operation === 'copy' ? 'copyReady' : 'cutReady';
        if (answer.ok) showSuccessToast(t(`localWorkspace.files.transfer.${text}`, { count: paths.length }));
        else showClipboardError(answer);
        return answer.ok ? { token: answer.data.nonce, paths: answer.data.paths } : undefined;
      }),

    /** Pastes the files that were copied last, be it in this program or in another one. */
    async paste(): Promise<void> {
      const scene = look();
      // Asked now, since something else may have been copied by the time this paste has its turn.
      const isOurs = isLastCopyOurs();
      if (await pasteAcross('remote', pane.pair, isOurs)) return;
      const files = (await isOurs)
        ? { ok: true as const, data: [] }
        : await window.common.readClipboardFilePaths();
      // A failure without a code means that copied paths can't be read here at all. The files that were
      // copied in this program may still be meant.
      if (!files.ok && files.code) return showFailure(files);
      const paths = files.ok ? [...new Set(files.data)] : [];
      const copied = await window.sftp.readClipboard();
      const paste = () => (paths.length > 0 ? uploadPaths(scene, paths) : pasteRemote(scene, copied));
      await prepare(paths.length, paste, scene);
    },
  };
}

const remoteFacts = ({ id }: Scene) => factsFrom(sftpCalls(id));

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it looks for
const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;

/**
 * Tells the person which paths have control characters in their names, and gives the others. Such names can't
 * be sent, since each transfer is noted in one line.
 */
function withoutOddNames(paths: string[]): string[] {
  const odd = paths.filter((path) => CONTROL_CHARACTER.test(path));
  if (odd.length > 0)
    showErrorToast(t('extra.files.oddName', { name: listNames(odd.map((path) => lastSteps(path))) }));
  return paths.filter((path) => !odd.includes(path));
}

function showTransferError(failure: ServiceFailure): void {
  const { code, error, file: name } = failure;
  const known = findCodeText('sftpTransfer.errors', String(code ?? error));
  const reason = known ?? (error || t('sftpFiles.transferFailed'));
  showFailure(failure, name === undefined ? reason : t('sftpTransfer.reasonOf', { name, reason }));
}

const CLIPBOARD_TEXTS: Partial<Record<string, string>> = {
  SFTP_CLIPBOARD_UNAVAILABLE: 'unavailable',
  SFTP_CLIPBOARD_CHANGED: 'changed',
  SFTP_CLIPBOARD_SOURCE_CHANGED: 'sourceChanged',
  SFTP_CLIPBOARD_TARGET_CHANGED: 'targetChanged',
  SFTP_CLIPBOARD_BUSY: 'busy',
  SFTP_CROSS_SERVER_UNSUPPORTED: 'crossServerUnsupported',
};

function showClipboardError({ code, error }: ServiceFailure): void {
  const path = `sftp.clipboard.${CLIPBOARD_TEXTS[String(code)]}`;
  showErrorToast(hasText(path) ? t(path) : error || t('sftp.clipboard.failed'));
}
