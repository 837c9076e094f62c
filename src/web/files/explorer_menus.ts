/*
 * Builds the menu of a file list from fixed item lists. The number of selected files picks the
 * list, absent actions are dropped, and the remaining items are copied with a `disabled` flag. The
 * type of the actions is derived from the same lists.
 */
import type { MenuItem } from '../widgets/menus/menu_items';

const OPEN = [{ value: 'open', labelKey: 'word.open', image: 'icon-open.png' }, { type: 'divider' }] as const;
const RENAME = { value: 'rename', labelKey: 'word.rename', image: 'icon-edit.png' } as const;
const CUT = { value: 'cut', labelKey: 'rightClick.copyMove', image: 'icon-move.png' } as const;
const COPY = { value: 'copy', labelKey: 'word.copy', image: 'icon-copy.png' } as const;
const COPY_PATH = { value: 'copyPath', labelKey: 'rightClick.copyPath', image: 'icon-path.png' } as const;
const MOVE = { value: 'move', labelKey: 'rightClick.shift', image: 'icon-shift.png' } as const;
const DOWNLOAD = { value: 'download', labelKey: 'word.download', image: 'icon-download.png' } as const;
const REMOVE = { value: 'remove', labelKey: 'word.delete', image: 'icon-del.png' } as const;
const RIGHTS = {
  value: 'permissions',
  labelKey: 'word.permissions',
  image: 'icon-permissions.png',
} as const;
const SELECT_ALL = {
  value: 'selectAll',
  labelKey: 'word.selectAll',
  image: 'icon-checkAll.png',
} as const;
const PASTE = { value: 'paste', labelKey: 'word.paste', image: 'icon-paste.png' } as const;
const PROPERTIES = [
  { type: 'divider' },
  { value: 'properties', labelKey: 'rightClick.attr', image: 'icon-attr.png' },
] as const;

const FILE_MENU = [
  ...OPEN,
  RENAME,
  CUT,
  COPY,
  COPY_PATH,
  MOVE,
  DOWNLOAD,
  REMOVE,
  RIGHTS,
  SELECT_ALL,
  ...PROPERTIES,
] satisfies MenuItem[];

const FILES_MENU = [CUT, COPY, MOVE, DOWNLOAD, REMOVE, RIGHTS, SELECT_ALL] satisfies MenuItem[];

const FOLDER_MENU = [PASTE, { type: 'divider' }, RIGHTS, SELECT_ALL, ...PROPERTIES] satisfies MenuItem[];

/**
 * Dividers have no `value` and vanish as `never`. `FILES_MENU` can be left out below because
 * `FILE_MENU` has all its items; an action added to `FILES_MENU` alone would be missing from the
 * type.
 */
type Choice<Item> = Item extends { value: infer Value } ? Value : never;
export type ExplorerAction =
  | Choice<(typeof FILE_MENU | typeof FOLDER_MENU)[number]>
  | 'newDirectory'
  | 'newFile'
  | 'uploadDirectory'
  | 'uploadFile';

/**
 * The menu for the selected files, or for the shown folder when none is selected. `absent` names what this
 * kind of server can't do at all.
 */
export function explorerMenu(
  selected: number,
  isIdle: (action: ExplorerAction) => boolean,
  absent: readonly ExplorerAction[] = [],
): MenuItem[] {
  const menu: MenuItem[] = selected === 0 ? FOLDER_MENU : selected === 1 ? FILE_MENU : FILES_MENU;
  // A divider has no value, so it never counts as absent itself.
  const isAbsent = ({ value }: MenuItem) => absent.some((action) => action === value);
  // A divider goes when nothing but absent items follows: without `properties`, the last one in
  // `FILE_MENU` is dropped, while the one after `open` stays. Each item is copied because the
  // constants are shared between calls.
  return menu
    .filter((item, at) => !isAbsent(item) && !(item.type === 'divider' && menu.slice(at + 1).every(isAbsent)))
    .map((item) => ({
      ...item,
      disabled: Boolean(item.value) && isIdle(item.value as ExplorerAction),
    }));
}
