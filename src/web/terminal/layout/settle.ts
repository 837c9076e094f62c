import { nextTick } from 'vue';
import { isAwaited, noteRequest } from '../../focus/awaited';
import { isShell } from '../../focus/person_acts';
import { returnToFiles } from '../../focus/places';
import { usePaneLayoutTree } from '../../stores/pane_layout_tree';
import type { PaneSide } from '../../stores/panes/geometry';
import { getPane } from '../pane/pane_registry';

/** Fits a tab's terminals to their places, once the layout has been drawn. */
export async function refitTab(tabId: string): Promise<void> {
  await nextTick();
  for (const paneId of usePaneLayoutTree().listPaneIds(tabId)) getPane(paneId)?.refit();
}

/**
 * After panes have come, gone or moved: fits all terminals of the tab, and gives the keys to the focused one
 * if the person expects that.
 */
export async function settleTab(tabId: string): Promise<void> {
  await refitTab(tabId);
  if (isAwaited()) focusedPane(tabId)?.focusLatest();
}

/**
 * Like `settleTab`, for when something beside the panes has opened or closed: a person who has scrolled up
 * stays there.
 */
export async function resumeTab(tabId: string): Promise<void> {
  await refitTab(tabId);
  if (isAwaited()) focusedPane(tabId)?.focus();
}

/**
 * Like `settleTab`, after the person has closed something in front of this tab. If they have typed since, they typed
 * for what has gone, and go on in the focused pane unless something else has the keys.
 */
export async function settleClosed(tabId: string): Promise<void> {
  await refitTab(tabId);
  if (isAwaited() || document.activeElement === document.body) focusedPane(tabId)?.focusLatest();
}

/**
 * Call this right before all terminals in front go, because the person has closed their server. The terminal that
 * comes in their place then gets the keys, even if the person has typed on since.
 */
export function passKeysOn(): void {
  if (isShell(document.activeElement)) noteRequest();
}

const focusedPane = (tabId: string) => getPane(usePaneLayoutTree().getFocusedPane(tabId));

/**
 * Like `settleTab`, for a tab that is on screen again. If the person was in a text or in files beside its panes,
 * the keys go there.
 */
export async function returnToTab(tabId: string): Promise<void> {
  await nextTick();
  if (isAwaited() && returnToFiles('.server-page, .local-workspace')) await refitTab(tabId);
  else await settleTab(tabId);
}

/** Gives the keys to the pane on this side of the focused one, if there is one. */
export async function focusBeside(tabId: string, side: PaneSide): Promise<void> {
  const layouts = usePaneLayoutTree();
  const paneId = layouts.findAdjacentPane(tabId, layouts.getFocusedPane(tabId), side);
  if (!paneId) return;
  layouts.setFocusedPane(tabId, paneId);
  // Where there is room for only one pane, the new one must appear first.
  await nextTick();
  getPane(paneId)?.focus();
}
