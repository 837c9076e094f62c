/**
 * Runs ahead of the page's own scripts in every document. The program's own main document gets the
 * service objects, the event objects and `utils`; any other document gets nothing.
 */
import type { ServiceResult } from '../types/service_result';
import { Connection } from './connection';
import { EVENT_BRIDGES } from './events';
import { type BridgeSetup, CONNECT, FILE_SLOT, SHELL_CHANNELS } from './setup';
import type { PageUtils } from './utils';

const MAX_TEXT_FILE_BYTES = 2 * 1024 * 1024;

export function install(setup: BridgeSetup): void {
  if (window.top !== window || location.origin !== setup.origin) return;
  const page = window as unknown as Record<string, unknown>;
  const askForConnection = page[setup.binding] as (text: string) => void;
  delete page[setup.binding];

  const connection = new Connection();
  // The main process calls this once, in this document alone, with a key that serves once.
  page[CONNECT] = (address: string) => {
    delete page[CONNECT];
    connection.open(address);
  };
  askForConnection('');

  for (const [name, { service, operations }] of Object.entries(setup.services)) {
    page[name] = Object.fromEntries(
      operations.map((operation) => [
        operation,
        (...args: unknown[]) => connection.call(`${service}:${operation}`, args),
      ]),
    );
  }
  for (const [name, channel] of Object.entries(EVENT_BRIDGES)) {
    page[name] = { on: (callback: (payload: unknown) => void) => connection.listen(channel, callback) };
  }
  page.utils = pageUtils(setup, connection);
}

function pageUtils(setup: BridgeSetup, connection: Connection): PageUtils {
  const page = window as unknown as Record<string, unknown>;
  return {
    async readFileText(file) {
      if (file.size > MAX_TEXT_FILE_BYTES) return { ok: false, error: '文件大小超过 2MB 限制' };
      return { ok: true, data: await file.text() };
    },
    async getPathForFile(file) {
      const slot = `${FILE_SLOT}${crypto.randomUUID()}`;
      page[slot] = file;
      try {
        return (await connection.call(SHELL_CHANNELS.filePath, [slot])) as ServiceResult<string>;
      } finally {
        delete page[slot];
      }
    },
    getPlatform: () => setup.platform,
    capabilities: setup.capabilities,
    openUrl: (url) => connection.call(SHELL_CHANNELS.openUrl, [url]) as Promise<ServiceResult>,
  };
}
