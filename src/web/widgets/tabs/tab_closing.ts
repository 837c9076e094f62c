/*
 * Builds the menu for closing tabs and turns the value chosen there into the tabs concerned. Both
 * functions take the tab's position as `at` and have to agree on the values.
 */
import type { MenuItem } from '../menus/menu_items';

/** The menu items that close a tab or the others around it. */
export function closingMenu(tabs: readonly unknown[], at: number, disabled = false): MenuItem[] {
  // An item is disabled where it would close nothing: at 0 there is nothing to the left.
  return [
    { value: 'close', labelKey: 'word.closeTab', image: 'icon-close.png', disabled },
    {
      value: 'others',
      labelKey: 'rightClick.closeOthers',
      image: 'icon-close-others.png',
      disabled: disabled || tabs.length < 2,
    },
    {
      value: 'left',
      labelKey: 'rightClick.closeLeft',
      image: 'icon-close-others.png',
      disabled: disabled || at === 0,
    },
    {
      value: 'right',
      labelKey: 'rightClick.closeRight',
      image: 'icon-close-others.png',
      disabled: disabled || at === tabs.length - 1,
    },
    { value: 'all', labelKey: 'rightClick.closeAll', image: 'icon-close-all.png', disabled },
  ];
}

/** The tabs that an item of `closingMenu` closes. */
export function tabsToClose<Tab>(value: string, tabs: readonly Tab[], at: number): Tab[] {
  if (value === 'close') return tabs.slice(at, at + 1);
  if (value === 'others') return tabs.filter((_, place) => place !== at);
  // `at` has to be a real position: with -1, `right` and `others` would both take every tab.
  if (value === 'left') return tabs.slice(0, at);
  if (value === 'right') return tabs.slice(at + 1);
  // A copy, so changing the result leaves `tabs` alone. Unknown values close nothing.
  return value === 'all' ? [...tabs] : [];
}
