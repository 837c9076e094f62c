import type { FtpTreeNode } from '../../widgets/ftp_tree';
import type { MenuItem } from '../../widgets/menu_items';

const CONNECTION_MENU = [
  { value: 'connect', labelKey: 'ftp.side.handel.connect', image: 'icon-connect.png' },
  { value: 'editConnection', labelKey: 'global.handel1', image: 'icon-edit.png' },
  { value: 'remove', labelKey: 'global.handel2', image: 'icon-del.png' },
  { value: 'remark', labelKey: 'global.handel4', image: 'icon-remark.png' },
  { value: 'clone', labelKey: 'global.handel5', image: 'icon-clone.png' },
  { value: 'batch', labelKey: 'rightClick.multiple', image: 'icon-checkbox.png' },
] as const satisfies MenuItem[];

const GROUP_MENU = [
  { value: 'addConnection', label: 'FTP', image: 'icon-serve.png' },
  { value: 'addGroup', labelKey: 'ftp.side.handel.group', image: 'icon-group.png' },
  { value: 'editGroup', labelKey: 'global.handel1', image: 'icon-edit.png' },
  { value: 'remove', labelKey: 'global.handel2', image: 'icon-del.png' },
  { value: 'batch', labelKey: 'rightClick.multiple', image: 'icon-checkbox.png' },
] as const satisfies MenuItem[];

/** Ticking several rows belongs to the list, not to one of them. */
export type ConnectionAction = Exclude<
  (typeof CONNECTION_MENU | typeof GROUP_MENU)[number]['value'],
  'batch'
>;

export const menuFor = ({ type }: FtpTreeNode): MenuItem[] =>
  type === 'group' ? [...GROUP_MENU] : [...CONNECTION_MENU];
