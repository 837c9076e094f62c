import type { HostTreeNode } from '../../widgets/host_tree';
import type { MenuItem } from '../../widgets/menu_items';

const HOST_MENU = [
  { value: 'connect', labelKey: 'terminal.side.handle1', image: 'icon-term.png' },
  { value: 'openFiles', labelKey: 'terminal.side.handle2', image: 'icon-sftp.png' },
  { value: 'editHost', labelKey: 'global.handel1', image: 'icon-edit.png' },
  { value: 'remove', labelKey: 'global.handel2', image: 'icon-del.png' },
  { value: 'remark', labelKey: 'global.handel4', image: 'icon-remark.png' },
  { value: 'clone', labelKey: 'global.handel5', image: 'icon-clone.png' },
  { value: 'batch', labelKey: 'rightClick.multiple', image: 'icon-checkbox.png' },
] as const satisfies MenuItem[];

const GROUP_MENU = [
  { value: 'addHost', labelKey: 'terminal.side.addBtn', image: 'icon-serve.png' },
  { value: 'addGroup', labelKey: 'terminal.side.grouping', image: 'icon-group.png' },
  { value: 'editGroup', labelKey: 'global.handel1', image: 'icon-edit.png' },
  { value: 'remove', labelKey: 'global.handel2', image: 'icon-del.png' },
  { value: 'batch', labelKey: 'rightClick.multiple', image: 'icon-checkbox.png' },
] as const satisfies MenuItem[];

/** Ticking several rows belongs to the list, not to one of them. */
export type HostAction = Exclude<(typeof HOST_MENU | typeof GROUP_MENU)[number]['value'], 'batch'>;

/** Groups are made two levels deep at most. */
export function menuFor(node: HostTreeNode): MenuItem[] {
  if (node.isLeaf) return [...HOST_MENU];
  return GROUP_MENU.filter(({ value }) => value !== 'addGroup' || !node.parentId);
}
