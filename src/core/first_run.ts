import { randomUUID } from 'node:crypto';
import { reportToCloud } from '../class/cloud/request';
import { buildSettings, isConfigured } from '../common/build_settings';
import { requireHandle } from '../common/common';
import { messageOf } from '../common/errors';

/**
 * Gives a new installation its id, reports it, and saves the command that installs the panel on a server.
 * This happens only once; if something fails, it isn't tried again.
 */
export async function recordFirstRun(platform: string): Promise<void> {
  try {
    const store = requireHandle('store');
    if (store.get('installId')) return;
    const installId = randomUUID();
    store.set('installId', installId);
    if (isConfigured(buildSettings.api)) await reportToCloud('/client/install', { platform, installId });
    await savePanelCommand();
  } catch (error) {
    console.error(messageOf(error));
  }
}

async function savePanelCommand(): Promise<void> {
  const script = buildSettings.panelInstallScriptUrl;
  if (!isConfigured(script)) return;
  const download = `if command -v curl >/dev/null 2>&1; then curl -fsSLo install.sh '${script}'; else wget -O install.sh '${script}'; fi`;
  const { addCommand } = await import('../class/commands/commands');
  addCommand({ name: '安装Kelvo面板', value: `${download} && bash install.sh`, groupId: '' });
}
