/** Opens what the domains of the main process share, in a folder of its own, for a test without a window. */
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EventChannel, EventPayload } from '../../src/bridge/events';
import { openDatabase } from '../../src/class/database/open';
import { IdGenerator } from '../../src/class/id_generator';
import { JsonStore } from '../../src/class/storage/json_store';
import { common, requireHandle } from '../../src/common/common';
import { APP_ENTITIES } from '../../src/entity';
import { CloudSync } from '../../src/entity/cloud_sync';
import type { Shell, ShellWindow } from '../../src/shell/types';
import { removeFolder } from '../remove_folder';

export interface Handles {
  /**
   * The folder with the settings files and the database; `close` removes it.
   */
  userData: string;
  /** What the page has been sent on a channel so far. */
  events<C extends EventChannel>(channel: C): EventPayload<C>[];
  /** What waits for the cloud, in order. */
  queued(): { table: string; action: string; value: Record<string, unknown> }[];
  close(): void;
}

/**
 * Overwrites the process-wide handles in `common`. Whoever needs two sets side by side has to keep
 * a copy of each and put it back before use, as `Installation` does.
 */
export function openHandles(): Handles {
  const userData = mkdtempSync(join(tmpdir(), 'kv-handles-'));
  const sent: { channel: string; payload: unknown }[] = [];
  const send = (channel: string, payload: unknown) => void sent.push({ channel, payload });
  common.shell = { facts: { userData, platform: process.platform } } as Shell;
  // The page is only this `send`, which notes what it gets in `sent`; nothing else of a window is
  // there.
  common.mainWindow = { contents: { send } } as unknown as ShellWindow;
  common.store = new JsonStore({
    file: join(userData, 'config.json'),
    defaults: { app: {}, cloud: { sync: { initialized: 1 } } },
  });
  common.deviceStore = new JsonStore({ file: join(userData, 'device-state.json'), defaults: {} });
  // SQLite creates a missing file but not a missing folder, so this comes before the database is
  // opened.
  mkdirSync(join(userData, 'db'));
  common.dataSource = openDatabase(join(userData, 'db/app.db'), APP_ENTITIES);
  common.idGen = new IdGenerator(6);
  return {
    userData,
    // Filters anew at each call, so a list that was taken earlier doesn't grow with later events.
    events: <C extends EventChannel>(channel: C) =>
      sent.filter((event) => event.channel === channel).map(({ payload }) => payload as EventPayload<C>),
    queued() {
      // Reads from whatever database `common` holds now, and leaves out no row of the table.
      const rows = requireHandle('dataSource').select().from(CloudSync).orderBy(CloudSync.seq).all();
      return rows.map(({ tableName, action, value }) => ({
        table: tableName,
        action,
        value: JSON.parse(value),
      }));
    },
    close() {
      // Closes what `common` holds at this moment, including databases that a test has put there
      // itself. One that is to stay open has to be taken out first, as `useFtp` does with its
      // transfers.
      common.dataSource?.$client.close();
      common.agentDataSource?.$client.close();
      common.transferDataSource?.$client.close();
      Object.assign(common, { shell: null, mainWindow: null, store: null, deviceStore: null });
      Object.assign(common, {
        dataSource: null,
        agentDataSource: null,
        transferDataSource: null,
        idGen: null,
      });
      // Last, because some systems refuse to remove files that are still open.
      removeFolder(userData);
    },
  };
}
