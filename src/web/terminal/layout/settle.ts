import { nextTick } from 'vue';
import { getPane } from '../pane/pane_registry';
import { getFocusedPane, listPaneIds } from './layout_tree';

/** Fits a tab's terminals to their places, once the layout has been drawn. */
export async function refitTab(tabId: string): Promise<void> {
  await nextTick();
  for (const paneId of listPaneIds(tabId)) getPane(paneId)?.refit();
}

/** After panes have come, gone or moved: fits all of them, and gives the keys to the focused one. */
export async function settleTab(tabId: string): Promise<void> {
  await refitTab(tabId);
  getPane(getFocusedPane(tabId))?.focusLatest();
}
