import { GROUP_ITEMS, type RowAction, SERVER_ITEMS } from '../../saved/row_menus';
import type { MenuItem } from '../../widgets/menus/menu_items';
import type { HostTreeNode } from './host_tree';

const HOST_MENU = [
  { value: 'connect', labelKey: 'word.terminal', image: 'icon-term.png' },
  { value: 'openFiles', labelKey: 'word.files', image: 'icon-sftp.png' },
  ...SERVER_ITEMS,
] as const satisfies MenuItem[];

const GROUP_MENU = [
  { value: 'addHost', labelKey: 'word.addServer', image: 'icon-serve.png' },
  { value: 'addGroup', labelKey: 'word.addGroup', image: 'icon-group.png' },
  ...GROUP_ITEMS,
] as const satisfies MenuItem[];

export type HostAction = RowAction<(typeof HOST_MENU | typeof GROUP_MENU)[number]>;

/**
 * The menu of a host or a group. Only a group at the top can get groups: they are two levels deep at most.
 */
export function menuFor(node: HostTreeNode): MenuItem[] {
  if (node.isLeaf) return [...HOST_MENU];
  return GROUP_MENU.filter(({ value }) => value !== 'addGroup' || !node.parentId);
}
