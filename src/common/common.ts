import type { EventChannel, EventPayload } from '../bridge/events';
import type { AppDatabase } from '../class/database/open';
import type { IdGenerator } from '../class/id_generator';
import type { JsonStore } from '../class/storage/json_store';
import type { Shell, ShellWindow } from '../shell/types';
import type { WindowControl } from '../types/window_control';

/**
 * Handles that belong to the whole process. Start-up sets them in a fixed order; after that, only the window
 * and the tray change theirs. Read a handle when you need it, never while a module loads.
 */
interface Common {
  shell: Shell | null;
  windowControl: WindowControl | null;
  mainWindow: ShellWindow | null;
  idGen: IdGenerator | null;
  dataSource: AppDatabase | null;
  /** Opened at the first call of `agentDatabase`. */
  agentDataSource: AppDatabase | null;
  /** Opened at the first call of `transferDatabase`. */
  transferDataSource: AppDatabase | null;
  store: JsonStore | null;
  /** Null during the whole run if the file with this device's state can't be read. */
  deviceStore: JsonStore | null;
  trayAvailable: boolean;
}

export const common: Common = {
  shell: null,
  windowControl: null,
  mainWindow: null,
  idGen: null,
  dataSource: null,
  agentDataSource: null,
  transferDataSource: null,
  store: null,
  deviceStore: null,
  trayAvailable: false,
};

/** Returns a handle that start-up has set. To ask for it earlier is a mistake in the program. */
export function requireHandle<K extends keyof Common>(name: K): NonNullable<Common[K]> {
  const handle = common[name];
  if (handle === null || handle === undefined) throw new Error(`${name} is not open yet`);
  return handle;
}

/** A new id for a row or a session. */
export const newId = () => String(requireHandle('idGen').NextId());

/** Sends an event to the page. Without a window, the event is dropped and not kept for a later page. */
export function sendToPage<C extends EventChannel>(channel: C, payload: EventPayload<C>): void {
  common.mainWindow?.contents.send(channel, payload);
}
