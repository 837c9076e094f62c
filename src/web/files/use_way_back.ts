import { watch } from 'vue';
import { awaitKeys } from '../focus/awaited';
import type { FileRow } from './file_rows';

interface ShownFolder<Row extends FileRow> {
  /** The folder's path; empty before the first one. */
  path(): string;
  /** The files in it. When a folder has just been entered, their keys are their paths. */
  rows(): readonly Row[];
  /** Whether more files are still to come. */
  isGrowing(): boolean;
  /** Called when another folder is shown. `from` is the one in it that the person comes from, if any. */
  arrive(from: Row | undefined): void;
}

/** Finds the folder that the person comes from when they go up or back, so that they can go on from there. */
export function useWayBack<Row extends FileRow>({ path, rows, isGrowing, arrive }: ShownFolder<Row>): void {
  /** The path of the folder that was shown before, while that may still appear among the files. */
  let left = '';
  let isStillAwaited = () => false;

  watch(
    [path, rows, isGrowing],
    ([now, files], [before]) => {
      const isNew = now !== before;
      if (isNew) {
        left = before;
        isStillAwaited = awaitKeys();
      }
      // Files that come later move the others, but no longer once the person works in the new folder.
      else if (!isStillAwaited()) left = '';
      const from = left ? files.find(({ key }) => isWithin(left, key)) : undefined;
      if (from || (isNew && before)) arrive(from);
      if (!isGrowing()) left = '';
    },
    { flush: 'post' },
  );
}

function isWithin(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder + (path.startsWith('/') ? '/' : '\\'));
}
