import { usePaneLayoutTree } from '../stores/pane_layout_tree';
import { type ServerTab, TabType } from '../stores/terminal';

export function holdsTerminals({ type }: ServerTab): boolean {
  return type === TabType.terminal || type === TabType.terminalAndFiles;
}

/** 0 means connecting or closed, 1 connected, 2 failed. */
export function tabStatus(tab: ServerTab): 0 | 1 | 2 {
  const layouts = usePaneLayoutTree();
  if (holdsTerminals(tab) && layouts.getLayout(tab.id)) return layouts.getTabStatus(tab.id);
  if (tab.status >= 2) return 2;
  return tab.status === 1 ? 1 : 0;
}

/** A terminal or the files of the tab are connected, even if others have failed. */
export function isTabConnected(tab: ServerTab): boolean {
  const filesConnected = tab.type !== TabType.terminal && tab.status === 1;
  return filesConnected || (holdsTerminals(tab) && usePaneLayoutTree().hasConnectedPane(tab.id));
}
