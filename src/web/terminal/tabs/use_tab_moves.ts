import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import type { SplitDirection } from '../../stores/panes/pane_tree';
import type { LayoutDragSource, ResourceKind } from '../layout/layout_drag';
import { refitTab } from '../layout/settle';
import type { TabBarProps } from './tab_view';

/** What the buttons, the menu and dragging can do with the panes of a bar's tabs. */
export function useTabMoves(bar: Readonly<TabBarProps>, merged: (source: string, target: string) => void) {
  const layouts = usePaneLayoutTree();
  const isUsable = () => Boolean(bar.active) && !bar.disabled;
  const isOpen = () => isUsable() && !bar.layoutDisabled;
  const holdsTerminals = (tabId: string) => bar.tabs.some((tab) => tab.id === tabId && tab.terminal);

  function sourceOf(tabId: string, paneId = ''): LayoutDragSource {
    return {
      kind: paneId ? 'pane' : 'tab',
      tabId,
      paneId,
      serverKey: bar.resourceKey,
      resourceKind: kindOf(bar),
    };
  }

  /** Whether something dragged comes from this bar. Panes can't move to another server. */
  function isOurs({ serverKey, resourceKind, tabId }: LayoutDragSource): boolean {
    return (
      serverKey === bar.resourceKey && resourceKind === kindOf(bar) && bar.tabs.some(({ id }) => id === tabId)
    );
  }

  function maySplit(tabId: string, direction: SplitDirection): boolean {
    const paneId = layouts.getFocusedPane(tabId);
    if (!isOpen() || !holdsTerminals(tabId) || !layouts.canSplit(tabId, paneId, direction)) return false;
    return bar.canSplitPane?.(tabId, paneId, direction) ?? true;
  }

  /** Detaching is possible even where there is room for only one pane: there it may be just what helps. */
  function mayDetach(tabId: string, paneId: string): boolean {
    return isUsable() && holdsTerminals(tabId) && layouts.canDetachPane(tabId, paneId);
  }

  /**
   * Whether a tab takes all panes of another tab, or a single one. A tab that was never shown takes only a
   * single one.
   */
  function accepts(targetId: string, source: LayoutDragSource): boolean {
    if (!isOpen() || !isOurs(source) || !holdsTerminals(targetId) || source.tabId === targetId) return false;
    return hasRoom(targetId, source) && (bar.canDropLayout?.(source, targetId) ?? true);
  }

  function move(targetId: string, source: LayoutDragSource): boolean {
    if (!accepts(targetId, source)) return false;
    const { kind, tabId, paneId } = source;
    if (kind === 'tab') {
      if (!layouts.mergeTabs(tabId, targetId, 'row')) return false;
      merged(tabId, targetId);
    } else if (layouts.getLayout(targetId)) {
      if (!layouts.movePaneToTab(tabId, paneId, targetId, 'row')) return false;
    } else {
      const leaf = layouts.detachLeaf(tabId, paneId);
      if (!leaf || !layouts.adoptLeaf(targetId, leaf)) return false;
    }
    void refitTab(tabId);
    void refitTab(targetId);
    return true;
  }

  return { sourceOf, isOurs, isOpen, maySplit, mayDetach, accepts, move };
}

export type TabMoves = ReturnType<typeof useTabMoves>;

function kindOf({ resourceKind = 'ssh' }: Readonly<TabBarProps>): ResourceKind {
  return resourceKind;
}

function hasRoom(targetId: string, { kind, tabId, paneId }: LayoutDragSource): boolean {
  const layouts = usePaneLayoutTree();
  if (kind === 'tab') return layouts.canMergeTabs(tabId, targetId, 'row');
  if (layouts.getLayout(targetId)) return layouts.canMovePaneToTab(tabId, paneId, targetId, 'row');
  return layouts.canDetachPane(tabId, paneId);
}
