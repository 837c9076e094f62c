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

/** The panels that are being opened, by panel id. */
const waiting = new Map<string, AbortController>();

/** Stops the opening of a panel. */
export function cancelOpening(id: string): void {
  waiting.get(id)?.abort(new Refusal(say('PANEL_OPENING_CANCELED')));
}

/** Asks the panel for a one-time login, and opens a console with the page that follows. */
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
  // If the panel is deleted meanwhile, the certificate known until then still counts, so that no other one is
  // accepted.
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
