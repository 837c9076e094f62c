/*
 * Puts together the menu for a row of the FTP tree: entries of its own come first, then the shared
 * ones.
 */
import { GROUP_ITEMS, type RowAction, SERVER_ITEMS } from '../../saved/row_menus';
import type { MenuItem } from '../../widgets/menus/menu_items';
import type { FtpTreeNode } from './ftp_tree';

const CONNECTION_MENU = [
  { value: 'connect', labelKey: 'word.connect', image: 'icon-connect.png' },
  ...SERVER_ITEMS,
] as const satisfies MenuItem[];

const GROUP_MENU = [
  { value: 'addConnection', labelKey: 'word.addServer', image: 'icon-serve.png' },
  { value: 'addGroup', labelKey: 'word.addGroup', image: 'icon-group.png' },
  ...GROUP_ITEMS,
] as const satisfies MenuItem[];

/**
 * Derived from both lists, so an entry added to either extends this type as well.
 */
export type ConnectionAction = RowAction<(typeof CONNECTION_MENU | typeof GROUP_MENU)[number]>;

/**
 * Spreading gives each caller a fresh array.
 */
export const menuFor = ({ type }: FtpTreeNode): MenuItem[] =>
  type === 'group' ? [...GROUP_MENU] : [...CONNECTION_MENU];
