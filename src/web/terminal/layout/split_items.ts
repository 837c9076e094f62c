import type { MenuItem } from '../../widgets/menus/menu_items';

/** The items of a menu that split a pane. */
export function splitItems(toTheRight: boolean, downwards: boolean): MenuItem[] {
  return [
    {
      value: 'split-row',
      labelKey: 'word.splitRight',
      icon: 'icon-split-right',
      disabled: !toTheRight,
    },
    {
      value: 'split-column',
      labelKey: 'word.splitDown',
      icon: 'icon-split-down',
      disabled: !downwards,
    },
  ];
}
