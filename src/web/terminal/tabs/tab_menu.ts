/*
 * Builds the items of a tab's menu from the tab bar's state and the rules for moving panes. The
 * pages for moving and merging list the other terminal tabs as targets, and the page of actions
 * uses the same lists to decide whether its own two entries can be chosen. Choosing is handled
 * elsewhere, by an item's value, such as `move:` and the target's id.
 */
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import type { MenuItem } from '../../widgets/menus/menu_items';
import { closingMenu } from '../../widgets/tabs/tab_closing';
import { splitItems } from '../layout/split_items';
import type { TabBarProps, TabView } from './tab_view';
import type { TabMoves } from './use_tab_moves';

/**
 * The page of the menu that shows: the tab's actions, the tabs to which its focused pane can move, or those
 * with which it can merge.
 */
export type MenuMode = 'actions' | 'move' | 'merge';

export function tabMenu(
  bar: Readonly<TabBarProps>,
  moves: TabMoves,
  tab: TabView,
  mode: MenuMode,
): MenuItem[] {
  const paneId = usePaneLayoutTree().getFocusedPane(tab.id);
  // A move asks for the focused pane, a merge with an empty pane id. Tabs that refuse stay in the
  // list, but disabled.
  const targets = (kind: 'move' | 'merge') =>
    bar.tabs
      .filter((other) => other.terminal && other.id !== tab.id)
      .map(({ id, name }): MenuItem & { disabled: boolean } => ({
        value: `${kind}:${id}`,
        label: name,
        disabled: !moves.accepts(id, moves.sourceOf(tab.id, kind === 'move' ? paneId : '')),
      }));
  if (mode !== 'actions') {
    return [
      { value: 'menu-back', labelKey: 'terminal.tabs.backToMenu' },
      { type: 'divider' },
      ...targets(mode),
    ];
  }

  // Also true for an empty list, so without another terminal tab, both entries are disabled.
  const isFull = (items: { disabled: boolean }[]) => items.every(({ disabled }) => disabled);
  const layoutItems: MenuItem[] = [
    ...splitItems(moves.maySplit(tab.id, 'row'), moves.maySplit(tab.id, 'column')),
    {
      value: 'detach',
      labelKey: 'terminal.tabs.detachPane',
      image: 'icon-open.png',
      disabled: !moves.mayDetach(tab.id, paneId),
    },
    {
      value: 'move',
      labelKey: 'terminal.tabs.movePane',
      image: 'icon-shift.png',
      disabled: isFull(targets('move')),
    },
    {
      value: 'merge',
      labelKey: 'terminal.tabs.mergeTab',
      image: 'icon-group.png',
      disabled: isFull(targets('merge')),
    },
    { type: 'divider' },
  ];
  // Tabs without terminals have no layout to change, so they get just the general items.
  return [...(tab.terminal ? layoutItems : []), ...tabItems(bar, tab)];
}

function tabItems({ tabs, disabled }: Readonly<TabBarProps>, tab: TabView): MenuItem[] {
  const at = tabs.findIndex(({ id }) => id === tab.id);
  return [
    { value: 'rename', labelKey: 'word.rename', image: 'icon-edit.png', disabled },
    { type: 'divider' },
    ...closingMenu(tabs, at, disabled),
  ];
}
