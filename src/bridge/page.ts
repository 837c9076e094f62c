/**
 * Runs before the page's own scripts in every document. The program's own main document gets the service
 * objects, the event objects and `utils`; other documents get nothing.
 */
import type { ServiceResult } from '../types/service_result';
import { replaceBrowserHabits } from './browser_habits';
import { holdCloses } from './closing';
import { Connection } from './connection';
import { EVENT_BRIDGES } from './events';
import { watchPastes } from './paste_watch';
import { sayOnPage } from './say_on_page';
import {
  ASK_FOR_CONNECTION,
  BINDING,
  type BridgeSetup,
  CLOSE_HELD,
  CONNECT,
  FILE_SLOT,
  LET_CLOSE,
  SHELL_CHANNELS,
} from './setup';
import type { PageUtils } from './utils';
import { installWindowGrip } from './window_grip';

export { drawIcon } from './icon';
export { guardSite, replaceSiteHabits } from './site';

/**
 * The pause between two requests for a connection, since each fails at once while the main process can't be
 * reached.
 */
const ASK_AGAIN_AFTER_MS = 50;
const MAX_TEXT_FILE_BYTES = 2 * 1024 * 1024;

const page = window as unknown as Record<string, unknown>;

export function install(setup: BridgeSetup): void {
  if (window.top !== window || location.origin !== setup.origin) return;
  const tellShell = page[BINDING] as (text: string) => void;
  delete page[BINDING];

  const connection = connect(() => tellShell(ASK_FOR_CONNECTION));
  const closing = holdCloses(() => tellShell(CLOSE_HELD));
  hide(LET_CLOSE, closing.letGo);
  addPageObjects(setup, connection);
  const tell = (channel: string, argument?: unknown) => void connection.call(channel, [argument]);
  replaceBrowserHabits({
    accelerators: setup.accelerators,
    runAccelerator: (accelerator) => tell(SHELL_CHANNELS.accelerator, accelerator),
    openOutside: (address) => tell(SHELL_CHANNELS.openUrl, address),
    paste: watchPastes(() => tell(SHELL_CHANNELS.paste)).begin,
  });
  if (setup.capabilities.frameless) {
    installWindowGrip({
      move: (move) => tell(SHELL_CHANNELS.grip, move),
      toggleMaximize: () => tell(SHELL_CHANNELS.toggleMaximize),
    });
  }
}

/**
 * Asks the main process for an address again and again. Each one can be used once, and is given to this
 * document only.
 */
function connect(ask: () => void): Connection {
  const connection = new Connection();
  const request = () => {
    hide(CONNECT, async (address: string) => {
      delete page[CONNECT];
      // The browser closes the connection when a network comes or goes, and whenever it restarts its network
      // process.
      await connection.open(address);
      setTimeout(request, ASK_AGAIN_AFTER_MS);
    });
    ask();
  };
  request();
  return connection;
}

/** Adds something that only the main process uses. It doesn't show in a list of the page's globals. */
function hide(name: string, value: unknown): void {
  Object.defineProperty(page, name, { value, configurable: true });
}

function addPageObjects(setup: BridgeSetup, connection: Connection): void {
  for (const [name, { service, operations }] of Object.entries(setup.services)) {
    page[name] = Object.fromEntries(
      operations.map((operation) => [
        operation,
        (...args: unknown[]) => connection.call(`${service}:${operation}`, args),
      ]),
    );
  }
  for (const [name, channel] of Object.entries(EVENT_BRIDGES)) {
    page[name] = { on: connection.listen.bind(connection, channel) };
  }
  page.utils = pageUtils(setup, connection);
}

function pageUtils(setup: BridgeSetup, connection: Connection): PageUtils {
  return {
    async readFileText(file) {
      if (file.size > MAX_TEXT_FILE_BYTES) return { ok: false, error: sayOnPage('TEXT_FILE_TOO_LARGE') };
      return { ok: true, data: await file.text() };
    },
    async getPathForFile(file) {
      const slot = `${FILE_SLOT}${crypto.randomUUID()}`;
      hide(slot, file);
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
