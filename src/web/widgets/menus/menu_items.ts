import type { TextPath } from '../../locales/paths';

/** One line of a menu. */
export interface MenuItem {
  /** Identifies the item when it is chosen. Without a value, it can't be chosen. */
  value?: string;
  type?: 'divider';
  /** The item's text. It comes before `label`, which is for names that are the same in every language. */
  labelKey?: TextPath;
  label?: string;
  /** The file name of a picture. It comes before `icon`, which is the class of an icon. */
  image?: string;
  icon?: string;
  disabled?: boolean;
  /** Makes the item the title of a submenu, one level deep. */
  children?: MenuItem[];
}
