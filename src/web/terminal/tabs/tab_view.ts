import type { SplitDirection } from '../../stores/panes/pane_tree';
import type { MenuItem } from '../../widgets/menus/menu_items';
import type { LayoutDragSource, ResourceKind } from '../layout/layout_drag';

/** A tab as the tab bar shows it. */
export interface TabView {
  id: string;
  name: string;
  /** The tab holds terminals, and so has a layout. */
  terminal: boolean;
  /** 0 means connecting or closed, 1 connected, 2 failed. */
  status: 0 | 1 | 2;
}

export interface TabBarProps {
  tabs: TabView[];
  /** The id of the tab that shows. */
  activeKey: string;
  /** The server's key, or the id of the local resource. */
  resourceKey: string;
  resourceKind?: ResourceKind;
  /** The page is on screen. */
  active?: boolean;
  /** The tabs can't be changed at the moment. */
  disabled?: boolean;
  addDisabled?: boolean;
  addMenuItems?: MenuItem[];
  /** Panes can neither be split nor dragged. */
  layoutDisabled?: boolean;
  /** Further conditions for a split and for a drop, beside the room for them. */
  canSplitPane?: (tabId: string, paneId: string, direction: SplitDirection) => boolean;
  canDropLayout?: (source: LayoutDragSource, targetTabId: string) => boolean;
}
