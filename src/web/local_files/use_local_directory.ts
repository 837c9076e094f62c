import { until } from '@vueuse/core';
import { computed, onScopeDispose, shallowReactive, shallowRef } from 'vue';
import type { LocalFileEntry, LocalFileListBatch, LocalFileWarning } from '../../types/local_file';
import type { ServiceResult } from '../../types/service_result';
import { codeOf } from '../failure';
import { useFolderHistory } from '../files/use_folder_history';

/** How many warnings about single files are kept. Each file of a folder may have one. */
const MAX_FILE_WARNINGS = 1000;
/** Milliseconds between two updates while a long folder is being read, since each one sorts all its files. */
const SHOW_EVERY = 1000;

interface ListedDirectory {
  /** The folder's path; empty before the first folder. */
  path: string;
  /** Null when the folder is a root. */
  parentPath: string | null;
  /** The part of a name by which the files were filtered. */
  filter: string;
  entries: LocalFileEntry[];
  warnings: LocalFileWarning[];
  /** Whether there were more warnings than are kept. */
  hasMoreWarnings: boolean;
}

interface Listing {
  requestId: string;
  filter: string;
  /** The folder's index in the history, if the person went back or forward to it. */
  place: number | undefined;
}

/** The folder of this machine that a pane shows, and the way there and back. */
export function useLocalDirectory() {
  const listed = shallowRef<ListedDirectory>({
    path: '',
    parentPath: null,
    filter: '',
    entries: [],
    warnings: [],
    hasMoreWarnings: false,
  });
  const state = shallowReactive({
    /** The folder that was asked for last. It may not exist. */
    path: '',
    isLoading: false,
    /** Whether the person has stopped the reading. */
    isStopped: false,
    /** The error code if the folder could not be read, or only in part. */
    error: undefined as string | undefined,
  });
  const history = useFolderHistory();
  let current: Listing | undefined;
  /** The reading whose files are on screen. */
  let shown: Listing | undefined;

  function end(): void {
    // If this call fails, the reading ends by itself when nobody asks for more.
    if (current) void window.localFile.cancelList(current.requestId);
    current = undefined;
    state.isLoading = false;
  }
  onScopeDispose(end);

  async function list(path: string, filter: string, historyPlace?: number): Promise<void> {
    end();
    const listing: Listing = { requestId: crypto.randomUUID(), filter, place: historyPlace };
    current = listing;
    Object.assign(state, { path, isLoading: true, isStopped: false, error: undefined });
    // The files on screen stay until all of them can be replaced at once.
    const isRefresh = path === listed.value.path && filter === listed.value.filter;
    let found: ListedDirectory | undefined;
    let cursor: string | null = null;
    let shownAt = Number.NEGATIVE_INFINITY;
    do {
      const { requestId } = listing;
      const answer: ServiceResult<LocalFileListBatch> = await window.localFile.list({
        path,
        requestId,
        filter,
        ...(cursor ? { cursor } : {}),
      });
      if (current !== listing) return;
      if (!answer.ok) {
        state.error = codeOf(answer);
        break;
      }
      found = extend(found, answer.data, filter);
      cursor = answer.data.cursor;
      if (cursor && (isRefresh || performance.now() < shownAt + SHOW_EVERY)) continue;
      shownAt = performance.now();
      show(found, listing);
    } while (cursor);
    if (found && found !== listed.value && !isRefresh) show(found, listing);
    current = undefined;
    state.isLoading = false;
  }

  function show(found: ListedDirectory, listing: Listing): void {
    shown = listing;
    listed.value = found;
    state.path = found.path;
    history.visit(found.path, listing.place);
  }

  return {
    listed,
    state,
    list,
    /** Ends the reading without a message, for example when the pane is hidden. */
    end,
    stop(): void {
      end();
      state.isStopped = true;
    },
    /** Waits for the folder that the person is on the way to. False if they have given it up, or it can't be read. */
    async arrive(): Promise<boolean> {
      const isLeaving = () => state.isLoading && state.path !== listed.value.path;
      while (isLeaving()) {
        const awaited = current;
        await until(isLeaving).toBe(false);
        if (shown !== awaited) return false;
      }
      return true;
    },
    canGoBack: computed(() => history.pathAt(history.step(-1)) !== undefined),
    canGoForward: computed(() => history.pathAt(history.step(1)) !== undefined),
    async goBy(step: -1 | 1, filter: string): Promise<void> {
      // Pressed again while a folder is still being read, this goes one step further.
      const isLeaving = current?.place !== undefined || state.path !== listed.value.path;
      const place = history.step(step, isLeaving ? current : undefined);
      const path = history.pathAt(place);
      if (path !== undefined) await list(path, filter, place);
    },
  };
}

function extend(
  found: ListedDirectory | undefined,
  { path, parentPath, entries, warnings }: LocalFileListBatch,
  filter: string,
): ListedDirectory {
  const all = [...(found?.warnings ?? []), ...warnings];
  const ofFiles = all.filter((warning) => warning.path !== null);
  const kept = ofFiles.slice(0, MAX_FILE_WARNINGS);
  return {
    path,
    parentPath,
    filter,
    entries: [...(found?.entries ?? []), ...entries],
    warnings: [...all.filter((warning) => warning.path === null), ...kept],
    hasMoreWarnings: Boolean(found?.hasMoreWarnings) || ofFiles.length > kept.length,
  };
}

export type LocalDirectory = ReturnType<typeof useLocalDirectory>;
