import { until } from '@vueuse/core';
import { computed, onScopeDispose, ref, shallowReactive, shallowRef } from 'vue';
import { t } from '../../locales';
import type { TextPath } from '../../locales/paths';
import { showErrorToast } from '../../widgets/toasts';

/** The data type of a drag between two paired panes. Its value is the drag's id. */
const DRAG_FORMAT = 'application/x-kv-sftp-file-transfer';
/** Milliseconds after which a drag that never ended is forgotten. */
const DRAG_LASTS = 300_000;

/** Milliseconds that a slow server gets to list its folder before files are sent. */
const LISTING_TAKES = 30_000;

export type PairSide = 'local' | 'remote';

/** A file in one of two paired panes. */
export interface PairedFile {
  path: string;
  /** False for what is neither a file nor a folder, or can't be read. */
  isTransferable: boolean;
}

/** One of two panes that stand beside each other. */
export interface PairedPane {
  /** The id of the pane's session. A pane without sessions always gives the same text. */
  sessionId(): string;
  /** The shown directory; empty before the first one. */
  directory(): string;
  /** Whether the pane has nothing else to do. */
  isReady(): boolean;
  selection(): PairedFile[];
  /** Whether a text that isn't saved keeps these files of the pane, or all of its files, from being sent. */
  holdsUnsaved?(paths: string[]): boolean;
}

/**
 * The pane with the server's files, which can transfer in both directions. Its promises resolve once
 * everything is queued.
 */
export interface RemotePane extends PairedPane {
  upload(paths: string[], directory: string, isWanted: () => boolean): Promise<unknown>;
  download(paths: string[], directory: string, isWanted: () => boolean): Promise<unknown>;
}

/** What was copied or cut last in any file pane of the page. */
interface Copied {
  side: PairSide;
  operation: 'copy' | 'cut';
  /** The main process knows this copy by its token. */
  token: string;
  paths: string[];
  /** Whether all of it could be taken to the other side when it was copied. */
  isTransferable: boolean;
  /** Missing for a pane that has no other pane beside it. */
  pair: FilePair | undefined;
  /** The session and directory that the files were copied from. */
  place: string | undefined;
  /** A mark of the files that the desktop's own clipboard held then. */
  desktopFiles: string | undefined;
}

const copied = shallowRef<Copied>();
/** A copy that the main process has yet to take. A paste that follows at once waits for it. */
const underWay = shallowRef<Promise<void>>();

/** Notes a copy once the main process has taken it. `take` gives nothing if that fails. */
export function noteCopy(
  side: PairSide,
  operation: 'copy' | 'cut',
  pair: FilePair | undefined,
  take: () => Promise<Pick<Copied, 'token' | 'paths'> | undefined>,
): Promise<void> {
  const place = pair?.placeOf(side);
  const isTransferable = pair?.isTransferable(side) ?? false;
  const copy = Promise.all([take(), markDesktopFiles()]).then(([taken, desktopFiles]) => {
    // Another copy has begun since.
    if (underWay.value !== copy) return;
    underWay.value = undefined;
    if (taken) copied.value = { side, operation, ...taken, isTransferable, pair, place, desktopFiles };
  });
  underWay.value = copy;
  return copy;
}

async function markDesktopFiles(): Promise<string | undefined> {
  const mark = await window.common.clipboardFilesMark();
  return mark.ok ? mark.data : undefined;
}

/** Whether files were copied in another program, and none in a file pane since. */
export async function isLastCopyForeign(): Promise<boolean> {
  await underWay.value;
  const mark = await markDesktopFiles();
  return Boolean(mark) && mark !== copied.value?.desktopFiles;
}

/** Whether files were copied in a file pane, and none in another program since. */
export async function isLastCopyOurs(): Promise<boolean> {
  return !(await isLastCopyForeign()) && copied.value !== undefined;
}

export const isCopying = () => underWay.value !== undefined;

/** Whether the last copy was made on the other side, of this pair or any other. */
export function isCopiedElsewhere(side: PairSide): boolean {
  return copied.value !== undefined && copied.value.side !== side;
}

/**
 * Pastes what was last copied on the other side. True when that was done or refused, and false when the pane
 * has to paste by its own means. `isOurs` is false if files of another program are meant.
 */
export async function pasteAcross(
  to: PairSide,
  pair: FilePair | undefined,
  isOurs: Promise<boolean> = Promise.resolve(true),
): Promise<boolean> {
  if (pair) return pair.paste(to, isOurs);
  await underWay.value;
  if (!isCopiedElsewhere(to) || !(await isOurs)) return false;
  showErrorToast(t('sftpFiles.copyBeside'));
  return true;
}

interface Drag {
  id: string;
  side: PairSide;
  place: string;
  paths: string[];
  endsAt: number;
}

const otherSide = (side: PairSide): PairSide => (side === 'local' ? 'remote' : 'local');

export type FilePair = ReturnType<typeof useFilePair>;

/** Copies files from one of two panes to the other. The files also stay where they came from. */
export function useFilePair(isEnabled: () => boolean) {
  const panes = shallowReactive<{ local?: PairedPane; remote?: RemotePane }>({});
  /** How many transfers are being sent or wait for their turn. */
  const sending = ref(0);
  const isBusy = computed(() => sending.value > 0);
  let last: Promise<unknown> = Promise.resolve();
  const drag = shallowRef<Drag>();
  const areBothReady = computed(() =>
    [panes.local, panes.remote].every((pane) => pane?.isReady() && pane.directory() !== ''),
  );
  const isReady = computed(() => isEnabled() && !isBusy.value && areBothReady.value);

  const placeOf = (side: PairSide): string | undefined => {
    const { [side]: pane } = panes;
    return pane && JSON.stringify([pane.sessionId(), pane.directory()]);
  };

  /** Tells why files can't be taken across. An unsaved text comes first, since nothing else helps before. */
  function refuse(from: PairSide, paths: string[], reason: TextPath): void {
    const isUnsaved = panes.local?.holdsUnsaved?.(from === 'local' ? paths : []);
    showErrorToast(t(isUnsaved ? 'sftpFiles.unsavedLocalFiles' : reason));
  }

  /**
   * Sends files to the other pane, one batch after the other. A batch is dropped if either pane shows
   * something else by then.
   */
  function send(from: PairSide, paths: string[], target: string): Promise<void> {
    sending.value += 1;
    const turn = last.then(async () => {
      const isDecided = () => areBothReady.value || !isEnabled();
      await until(isDecided).toBe(true, { timeout: LISTING_TAKES });
      const { remote } = panes;
      const places = [placeOf('local'), placeOf('remote')].join();
      const isWanted = () => isEnabled() && places === [placeOf('local'), placeOf('remote')].join();
      const way = from === 'local' ? remote?.upload : remote?.download;
      if (areBothReady.value && isWanted()) await way?.([...new Set(paths)], target, isWanted);
      else refuse(from, paths, 'sftpFiles.transferUnavailable');
    });
    last = turn
      .catch((error) => {
        console.error(error);
        showErrorToast(t('sftpFiles.transferFailed'));
      })
      .finally(() => {
        sending.value -= 1;
      });
    return last as Promise<void>;
  }

  function pathsOf(files: PairedFile[]): string[] {
    return files.every(({ isTransferable }) => isTransferable) ? files.map(({ path }) => path) : [];
  }

  /** The selected files of a pane, or none if one of them can't be taken across. */
  const selectedPaths = (side: PairSide) => pathsOf(panes[side]?.selection() ?? []);

  /** Whether the main process still holds this copy, and nothing newer. */
  async function isStillCopied({ side, token, paths }: Copied): Promise<boolean> {
    const clipboard =
      side === 'local' ? await window.localTransfer.readClipboard() : await window.sftp.readClipboard();
    if (!clipboard.ok || !clipboard.data) return false;
    const held = 'nonce' in clipboard.data ? clipboard.data.nonce : clipboard.data.token;
    return held === token && clipboard.data.paths.join('\0') === paths.join('\0');
  }

  onScopeDispose(() => {
    drag.value = undefined;
  });

  const pair = {
    /** Whether both panes are on screen, or could be. */
    isEnabled,
    isReady,
    isBusy,
    /** How many files are being dragged across. */
    dragCount: computed(() => drag.value?.paths.length ?? 0),
    placeOf,

    register(pane: { local: PairedPane } | { remote: RemotePane }): () => void {
      const [side] = Object.keys(pane) as [PairSide];
      Object.assign(panes, pane);
      return () => {
        delete panes[side];
        drag.value = undefined;
      };
    },

    isTransferable: (side: PairSide) => selectedPaths(side).length > 0,
    /** Whether all selected files can be taken across now. */
    canSend: (from: PairSide) => isReady.value && pair.isTransferable(from),
    async sendSelection(from: PairSide): Promise<void> {
      if (pair.canSend(from))
        await send(from, selectedPaths(from), panes[otherSide(from)]?.directory() ?? '');
    },

    /** False when the last copy was made on this side, so that the pane pastes by its own means. */
    async paste(to: PairSide, isOurs = Promise.resolve(true)): Promise<boolean> {
      const target = panes[to]?.directory() ?? '';
      await underWay.value;
      const copy = copied.value;
      if (!copy || copy.side === to || !(await isOurs)) return false;
      const isHere = copy.place === placeOf(copy.side);
      const mayGo = isHere && copy.isTransferable && target !== '' && panes.local?.isReady();
      if (copy.operation === 'cut') showErrorToast(t('sftpFiles.crossCutUnsupported'));
      else if (copy.pair !== pair || !isEnabled()) showErrorToast(t('sftpFiles.copyBeside'));
      else if (!mayGo || !(await isStillCopied(copy)))
        refuse(copy.side, copy.paths, 'sftp.clipboard.unavailable');
      else await send(copy.side, copy.paths, target);
      return true;
    },

    startDrag(event: DragEvent, side: PairSide, files: PairedFile[]): void {
      const paths = pathsOf(files);
      const place = placeOf(side);
      if (!isReady.value || !event.dataTransfer || !place || paths.length === 0) {
        event.preventDefault();
        refuse(
          side,
          files.map(({ path }) => path),
          'sftpFiles.invalidDrag',
        );
        return;
      }
      const id = crypto.randomUUID();
      drag.value = { id, side, place, paths, endsAt: Date.now() + DRAG_LASTS };
      event.dataTransfer.setData(DRAG_FORMAT, id);
      event.dataTransfer.effectAllowed = 'copy';
    },
    endDrag(): void {
      drag.value = undefined;
    },
    isDrag: (event: DragEvent) => event.dataTransfer?.types.includes(DRAG_FORMAT) ?? false,
    canDrop(side: PairSide): boolean {
      const { value: current } = drag;
      if (!current || current.side === side || Date.now() >= current.endsAt) return false;
      return isReady.value && current.place === placeOf(current.side);
    },
    async drop(event: DragEvent, side: PairSide, directory: string | undefined): Promise<void> {
      const { value: current } = drag;
      const isMeant = pair.canDrop(side) && event.dataTransfer?.getData(DRAG_FORMAT) === current?.id;
      drag.value = undefined;
      if (current && isMeant && directory) await send(current.side, current.paths, directory);
      else showErrorToast(t('sftpFiles.invalidDrag'));
    },
  };
  return pair;
}
