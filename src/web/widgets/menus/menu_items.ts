import type { TextPath } from '../../locales/paths';

/** One line of a menu. */
export interface MenuItem {
  /** Says what was chosen; an item without it can't be chosen. */
  value?: string;
  type?: 'divider';
  /** Wins over `label`, which is for names that no language changes. */
  labelKey?: TextPath;
  label?: string;
  /** The file name of a picture; wins over `icon`, the class of a glyph. */
  image?: string;
  icon?: string;
  disabled?: boolean;
  /** Makes the item the title of a submenu, one level deep. */
  children?: MenuItem[];
}
