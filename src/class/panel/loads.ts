import { sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import type { SavedPanel } from '../../types/panel';
import { onLocalIpcInvalidated } from '../page_document/caller';
import { clientOf } from './clients';
import { PanelRequestError } from './errors';
import { readFigures } from './figures';
import { MonitorScheduler, type PollTarget } from './monitor_scheduler';
import { findPanels, getPanel } from './panels';

const scheduler = lazy(() => {
  const polling = new MonitorScheduler();
  // The cards that show the loads have gone with the page.
  onLocalIpcInvalidated(() => polling.stop());
  onQuit('panel loads', () => polling.stop());
  return polling;
});

/**
 * Sends the loads of these panels to the page until it is stopped. Panels that were watched before no longer
 * are.
 */
export function watchLoads(ids: string[]): void {
  scheduler().stop();
  if (ids.length === 0) throw new Refusal(say('CHOOSE_A_PANEL'));
  const panels = findPanels(ids);
  if (panels.length === 0) throw new Refusal(say('NO_PANEL_FOUND'));
  scheduler().start(panels.map(toTarget), (loads) => sendToPage('panel_loads', loads));
}

export function stopWatchingLoads(): void {
  scheduler().stop();
}

/**
 * The panel is read again for each question, so that a change or a deletion takes effect with the next one.
 */
function toTarget({ id }: SavedPanel): PollTarget {
  return {
    id,
    fetch: async (signal) => readFigures(await clientOf(readNow(id)).request('sysloads', signal)),
  };
}

function readNow(id: string): SavedPanel {
  try {
    return getPanel(id);
  } catch (error) {
    throw new PanelRequestError(reasonOf(error));
  }
}
