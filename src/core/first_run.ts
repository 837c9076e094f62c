import { randomUUID } from 'node:crypto';
import { buildSettings, isConfigured } from '../common/build_settings';
import { requireHandle } from '../common/common';
import { messageOf } from '../common/errors';
import { findService } from './domain_services';

/** The report is sent while the user already waits for the rest of start-up. */
const REPORT_TIMEOUT_MS = 10_000;

/**
 * Gives a new installation its id, reports it, and saves the command that installs the panel on a
 * server. It happens once: whatever fails here is not tried again.
 */
export async function recordFirstRun(platform: string): Promise<void> {
  try {
    const store = requireHandle('store');
    if (store.get('installId')) return;
    const installId = randomUUID();
    store.set('installId', installId);
    await reportInstallation({ platform, installId });
    await savePanelCommand();
  } catch (error) {
    console.error(messageOf(error));
  }
}

async function reportInstallation(installation: { platform: string; installId: string }): Promise<void> {
  if (!isConfigured(buildSettings.api)) return;
  const answer = await fetch(`${buildSettings.api}/client/install`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(installation),
    signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
  });
  if (!answer.ok) throw new Error(`安装记录上报失败：${answer.status}`);
}

async function savePanelCommand(): Promise<void> {
  const script = buildSettings.panelInstallScriptUrl;
  if (!isConfigured(script)) return;
  const download = `if command -v curl >/dev/null 2>&1; then curl -fsSLo install.sh '${script}'; else wget -O install.sh '${script}'; fi`;
  const saved = await findService('Command').add?.('安装Kelvo面板', `${download} && bash install.sh`, '');
  if (saved && !saved.ok) throw new Error(saved.error);
}
