import type { LocalFileEntry } from '../../types/local_file';
import type { LocalPlatform } from '../../types/local_profile';
import type { FilePair, PairedFile } from '../files/pair/file_pair';
import { usePairedPane } from '../files/pair/use_paired_pane';
import type { MenuItem } from '../widgets/menus/menu_items';
import { unsettledTexts } from './editor/local_text';
import type { LocalFileRow } from './local_file_rows';
import { isPathIn } from './local_paths';

interface Browser {
  pair: FilePair | undefined;
  directory(): string;
  platform(): LocalPlatform | undefined;
  isReady(): boolean;
  /** Whether the browser's own editor has a text that isn't in its file yet. */
  isUnsettled(): boolean;
  selected(): LocalFileEntry[];
  placeAt(target: EventTarget | null): LocalFileRow | 'folder' | undefined;
}

/** Joins a browser with the files of a server beside it. Files with unsaved changes can't be sent. */
export function useBrowserPair({ pair, platform, isUnsettled, selected, ...browser }: Browser) {
  const holdsUnsettled = ({ path }: { path: string }) =>
    unsettledTexts().some((text) => isPathIn(text, path, platform()));
  const fileOf = (entry: LocalFileEntry): PairedFile => ({
    path: entry.path,
    isTransferable: !entry.errorCode && ['file', 'directory'].includes(entry.kind) && !holdsUnsettled(entry),
  });

  /** The text that says why nothing can be sent; undefined where it can, or where no file is selected. */
  function reasonAgainst({ isReady }: FilePair) {
    if (isUnsettled() || selected().some(holdsUnsettled)) return 'sftpFiles.unsavedLocalFiles' as const;
    if (!isReady.value) return 'sftpFiles.transferUnavailable' as const;
    if (!selected().every((entry) => fileOf(entry).isTransferable)) return 'sftpFiles.invalidDrag' as const;
    return undefined;
  }

  return {
    ...usePairedPane({
      pair,
      pane: {
        local: {
          sessionId: () => '',
          directory: browser.directory,
          isReady: () => browser.isReady() && !isUnsettled(),
          selection: () => selected().map(fileOf),
          holdsUnsaved: (paths) => isUnsettled() || paths.some((path) => holdsUnsettled({ path })),
        },
      },
      fileOf: ({ entry }: LocalFileRow) => fileOf(entry),
      placeAt: browser.placeAt,
    }),
    /** Menu items for the toolbar. */
    uploadItems: (): MenuItem[] =>
      pair
        ? [
            {
              value: 'extra:upload',
              labelKey: reasonAgainst(pair) ?? 'sftpFiles.uploadToRemote',
              image: 'icon-upload.png',
              disabled: !pair.canSend('local'),
            },
          ]
        : [],
  };
}
