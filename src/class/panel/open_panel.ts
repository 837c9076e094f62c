import { newId, requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { ConsoleBounds, OpenedPanel, SavedPanel } from '../../types/panel';
import { readProxy } from '../proxy/saved_proxies';
import { clientOf, savedCertificate } from './clients';
import { consoleRoad } from './console_road';
import { panelConsoles } from './consoles';
import { PanelRequestError } from './errors';
import { getPanel } from './panels';

/** By the panel's id, for those that wait for their panel. */
const waiting = new Map<string, AbortController>();

/** Nobody waits for this panel any more. */
export function cancelOpening(id: string): void {
  waiting.get(id)?.abort(new Refusal(say('PANEL_OPENING_CANCELED')));
}

/** Has the panel log the person in, once, and opens a console on what it then shows. */
export async function openPanel(id: string, bounds: ConsoleBounds | undefined): Promise<OpenedPanel> {
  const panel = getPanel(id);
  const { page } = panelConsoles();
  const path = await askForLogin(panel);
  if (typeof path !== 'string' || !path.startsWith('/'))
    throw new PanelRequestError(say('PANEL_LOGIN_INVALID'), 'PANEL_INVALID_RESPONSE');
  const url = panel.url + path;
  const proxy = panel.proxyId ? readProxy(requireHandle('dataSource'), panel.proxyId) : undefined;
  const key = newId();
  const certificates = savedCertificate(id);
  const certificate = certificates.known();
  // A panel that has been deleted meanwhile must not let in just any.
  const dial = consoleRoad(new URL(url), () => certificates.known() || certificate, proxy);
  await panelConsoles().open(key, { address: url, bounds, dial }, page);
  return { id, key, url };
}

async function askForLogin(panel: SavedPanel): Promise<unknown> {
  const canceling = new AbortController();
  waiting.set(panel.id, canceling);
  try {
    return await clientOf(panel).request('tmpUrl', canceling.signal);
  } finally {
    if (waiting.get(panel.id) === canceling) waiting.delete(panel.id);
  }
}
