import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { openDatabase } from '../class/database/open';
import { IdGenerator } from '../class/id_generator';
import { JsonStore } from '../class/json_store';
import { common } from '../common/common';
import { AGENT_ENTITIES, APP_ENTITIES } from '../entity';
import type { Shell } from '../shell/types';
import { startPageServer } from './page_server';
import { registerServices } from './register_services';

const WORKER_ID = 6;

/** The application: its start, its one window and its end. */
export class Core {
  constructor(private readonly shell: Shell) {}

  async run(): Promise<void> {
    const { shell } = this;
    await shell.whenReady();
    const databases = join(shell.facts.userData, 'db');
    mkdirSync(databases, { recursive: true });
    common.dataSource = openDatabase(join(databases, 'app.db'), APP_ENTITIES);
    common.agentDataSource = openDatabase(join(databases, 'agent.db'), AGENT_ENTITIES);
    common.store = new JsonStore({ file: join(shell.facts.userData, 'config.json'), defaults: { app: {} } });
    common.idGen = new IdGenerator(WORKER_ID);
    await registerServices(shell);
    await this.openWindow();
  }

  private async openWindow(): Promise<void> {
    const { shell } = this;
    const server = await startPageServer(join(import.meta.dirname, '../web'), 0);
    const window = shell.createWindow({
      title: 'Kelvo终端',
      icon: join(shell.facts.resourcesPath, 'logo_win.png'),
      width: 1600,
      height: 900,
      minWidth: 800,
      minHeight: 600,
      frame: shell.facts.platform === 'darwin',
    });
    common.mainWindow = window;
    window.on('closed', () => {
      common.mainWindow = null;
      shell.quit();
    });
    await window.contents.load(`http://localhost:${server.port}/`);
  }
}
