import type { MenuItem } from '../widgets/menus/menu_items';

const REMOVE = { value: 'remove', labelKey: 'word.delete', image: 'icon-del.png' } as const;
const BATCH = { value: 'batch', labelKey: 'rightClick.multiple', image: 'icon-checkbox.png' } as const;

/** The menu items for every saved server, except for opening it. */
export const SERVER_ITEMS = [
  { value: 'edit', labelKey: 'global.handel1', image: 'icon-edit.png' },
  REMOVE,
  { value: 'remark', labelKey: 'word.notes', image: 'icon-remark.png' },
  { value: 'clone', labelKey: 'global.handel5', image: 'icon-clone.png' },
  BATCH,
] as const satisfies MenuItem[];

/** The menu items for every group, except for adding to it. */
export const GROUP_ITEMS = [
  { value: 'editGroup', labelKey: 'global.handel1', image: 'icon-edit.png' },
  REMOVE,
  BATCH,
] as const satisfies MenuItem[];

/** An action on a single row. "batch" isn't one, since it belongs to the list. */
export type RowAction<Item extends { value: string }> = Exclude<Item['value'], 'batch'>;
