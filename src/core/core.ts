import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { openDatabase } from '../class/database/open';
import { IdGenerator } from '../class/id_generator';
import { onLocalIpcInvalidated } from '../class/local/caller';
import { applyDataPatches } from '../class/settings/data_patch';
import { loadDeviceStore } from '../class/settings/device_state';
import { loadStore } from '../class/settings/settings_file';
import { getInitialStartupPage } from '../class/settings/startup_preferences';
import { common } from '../common/common';
import { messageOf } from '../common/errors';
import { AGENT_ENTITIES, APP_ENTITIES } from '../entity';
import type { CancelableEvent, Shell, ShellTray } from '../shell/types';
import { ADDRESS_SCHEME, registerAddressScheme } from './address_scheme';
import { CloudLogin } from './cloud_login';
import { findService, RELEASE_AT_QUIT, RELEASE_WITH_DOCUMENT } from './domain_services';
import { recordFirstRun } from './first_run';
import { registerLocalPreviewProtocol } from './local_preview_protocol';
import { MainWindow } from './main_window';
import { applicationMenu, createTray } from './menus';
import { openPage } from './page_address';
import { loadServices, registerServices } from './register_services';

const WORKER_ID = 6;
/** What the domains get at a quit to save and close; a hanging server must not keep the program alive. */
const QUIT_CLEANUP_MS = 2500;

/** The application: its start, step by step, what it hears from the desktop, and its end. */
export class Core {
  readonly window: MainWindow;
  private readonly login: CloudLogin;
  private tray: ShellTray | null = null;
  private page: Promise<string> | undefined;
  private quitCleanup: Promise<void> | null = null;
  private quitCleanupDone = false;

  constructor(private readonly shell: Shell) {
    this.window = new MainWindow(shell, () => {
      this.page ??= openPage(shell);
      return this.page;
    });
    this.login = new CloudLogin(shell);
  }

  /** Each step needs what the ones before it have opened. A failure here ends the program. */
  async run(): Promise<void> {
    const { shell } = this;
    const { platform, userData, version } = shell.facts;
    await shell.whenReady();
    // The files that it looks for are made by the steps below.
    const startupPage = getInitialStartupPage(userData);
    await this.window.warmUp();
    await loadServices();
    registerLocalPreviewProtocol(shell);
    await this.openDatabases();
    common.store = loadStore(userData, version, platform);
    common.deviceStore = loadDeviceStore(userData, startupPage);
    common.idGen = new IdGenerator(WORKER_ID);
    await this.maintainAgentHistory();
    shell.setApplicationMenu(applicationMenu(platform, () => this.window.exit()));
    await this.openTray();
    registerServices(shell);
    for (const release of RELEASE_WITH_DOCUMENT) onLocalIpcInvalidated(release);
    // The page opens terminals while it still loads, and a quit must find them.
    shell.on('will-quit', (event) => this.onWillQuit(event));
    await this.window.ensure();
    this.listen();
    // Only a login needs it, and ahead of the window its desktop tools would hold that up.
    void registerAddressScheme(shell);
    await recordFirstRun(platform);
    applyDataPatches();
    await this.startSync();
  }

  private async openDatabases(): Promise<void> {
    const folder = join(this.shell.facts.userData, 'db');
    mkdirSync(folder, { recursive: true });
    common.dataSource = openDatabase(join(folder, 'app.db'), APP_ENTITIES);
    common.agentDataSource = openDatabase(join(folder, 'agent.db'), AGENT_ENTITIES);
    try {
      await findService('Agent')._openHistory?.();
    } catch (error) {
      console.error(`Agent persistence initialization failed: ${messageOf(error)}`);
    }
  }

  /** Comes after the settings: it deletes what the user's own limits say, never what defaults say. */
  private async maintainAgentHistory(): Promise<void> {
    try {
      const report = (await findService('Agent')._maintainHistory?.()) ?? {};
      if (Object.values(report).some((count) => count > 0))
        console.log('Agent maintenance completed', report);
    } catch (error) {
      console.error(`Agent maintenance failed: ${messageOf(error)}`);
    }
  }

  private async openTray(): Promise<void> {
    try {
      this.tray = await createTray(this.shell, {
        show: () => void this.window.show(),
        exit: () => this.window.exit(),
      });
    } catch (error) {
      console.error(`托盘初始化失败，将使用最小化降级行为：${messageOf(error)}`);
    }
    common.trayAvailable = this.tray !== null;
  }

  private async startSync(): Promise<void> {
    try {
      const cloud = findService('Cloud');
      await cloud.initSyncSnapshot?.();
      await cloud.startSync?.();
      await cloud.record?.();
    } catch (error) {
      console.error(messageOf(error));
    }
  }

  private listen(): void {
    const { shell, window, login } = this;
    shell.on('activate', () => void window.show());
    shell.on('second-instance', (argv) => {
      void window.show();
      const address = argv.find((argument) => argument.startsWith(`${ADDRESS_SCHEME}://`));
      if (address) void login.complete(address);
    });
    shell.on('open-url', (address) => void login.complete(address));
    shell.on('window-all-closed', () => {
      if (shell.facts.platform !== 'darwin') window.exit();
    });
  }

  /** Every window has agreed to close: the domains let go first, then the quit goes through. */
  private onWillQuit(event: CancelableEvent): void {
    if (this.quitCleanupDone) {
      this.shell.unregisterAllShortcuts();
      this.tray?.destroy();
      this.tray = null;
      common.trayAvailable = false;
      return;
    }
    event.preventDefault();
    this.quitCleanup ??= releaseEverything().then(() => {
      this.quitCleanupDone = true;
      // Never from inside the event that is being handled.
      setImmediate(() => this.shell.quit());
    });
  }
}

async function releaseEverything(): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, QUIT_CLEANUP_MS, false);
  });
  const releases = Promise.allSettled(RELEASE_AT_QUIT.map(async (release) => release()));
  const allReleased = releases.then((results) => results.every(({ status }) => status === 'fulfilled'));
  if (!(await Promise.race([allReleased, timeout]))) {
    console.error('退出时本机资源未在时限内确认全部释放。');
  }
  clearTimeout(timer);
}
