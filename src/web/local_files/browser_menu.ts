/*
 * Builds the menu for the files of a folder from a fixed table of groups, which also yields the
 * type of the actions. Actions that can't be done now stay in the menu, disabled.
 */
import type { MenuItem } from '../widgets/menus/menu_items';

/**
 * `as const` keeps each `value` literal, so an item added here also joins `BrowserAction`.
 */
const GROUPS = [
  [
    { value: 'open', labelKey: 'word.open', image: 'icon-open.png' },
    { value: 'properties', labelKey: 'word.fileProperties', image: 'icon-attr.png' },
    { value: 'rename', labelKey: 'word.rename', image: 'icon-edit.png' },
  ],
  [
    { value: 'copy', labelKey: 'word.copy', image: 'icon-copy.png' },
    { value: 'cut', labelKey: 'rightClick.copyMove', image: 'icon-move.png' },
    { value: 'paste', labelKey: 'localWorkspace.files.transfer.paste', image: 'icon-paste.png' },
  ],
  [
    { value: 'newDirectory', labelKey: 'word.newFolder', image: 'dir.svg' },
    { value: 'newFile', labelKey: 'localWorkspace.files.operations.createFile', image: 'file.svg' },
  ],
  [
    { value: 'remove', image: 'icon-del.png' },
    {
      value: 'removeForever',
      labelKey: 'localWorkspace.files.operations.deletePermanent',
      image: 'icon-clear.png',
    },
  ],
] as const satisfies MenuItem[][];

/** What can be done with the files of a folder. */
export type BrowserAction = (typeof GROUPS)[number][number]['value'] | 'selectAll';

interface Possible {
  canDo(action: BrowserAction): boolean;
  deleteLabel: string;
  /** The items that send files to the server beside the browser, if there is one. */
  uploadItems: MenuItem[];
}

export function browserMenu({ canDo, deleteLabel, uploadItems }: Possible): MenuItem[] {
  // Each item gets `deleteLabel`, but only `remove` has no `labelKey` of its own.
  const [first, ...others] = GROUPS.map((group): MenuItem[] =>
    group.map((item) => ({ label: deleteLabel, ...item, disabled: !canDo(item.value) })),
  );
  // Empty groups go before the dividers are set, so that no two dividers meet. Without uploads,
  // four groups with ten items give 13 entries.
  return [first ?? [], uploadItems, ...others]
    .filter((group) => group.length > 0)
    .flatMap((group, at) => (at > 0 ? [{ type: 'divider' as const }, ...group] : group));
}
