import { type ServerTab, TabType } from '../stores/terminal';
import { getLayout, getTabStatus, hasConnectedPane } from './layout/layout_tree';

export function holdsTerminals({ type }: ServerTab): boolean {
  return type === TabType.terminal || type === TabType.terminalAndFiles;
}

/** 0 connecting or closed, 1 connected, 2 failed. */
export function tabStatus(tab: ServerTab): 0 | 1 | 2 {
  if (holdsTerminals(tab) && getLayout(tab.id)) return getTabStatus(tab.id);
  if (tab.status >= 2) return 2;
  return tab.status === 1 ? 1 : 0;
}

/** Something in the tab is connected, whatever else has failed. */
export function isTabConnected(tab: ServerTab): boolean {
  const filesConnected = tab.type !== TabType.terminal && tab.status === 1;
  return filesConnected || (holdsTerminals(tab) && hasConnectedPane(tab.id));
}
