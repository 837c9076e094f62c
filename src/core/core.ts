import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { saveCopies } from '../class/database/copy_in_memory';
import { openDatabase } from '../class/database/open';
import { watchRecords } from '../class/database/record_changes';
import { IdGenerator } from '../class/id_generator';
import { localFilePreviews } from '../class/local_file/previews/previews';
import { adoptLostLock } from '../class/lock_screen/lock_copy';
import { getLockAccount, takeKeys } from '../class/lock_screen/lock_screen';
import { whenUnlocked } from '../class/secrets/keys';
import { renewOtherPlaces } from '../class/secrets/places';
import { onSettingChange } from '../class/settings/app_settings';
import { applyDataPatches, tidySecrets } from '../class/settings/data_patch';
import { loadDeviceStore } from '../class/settings/device_state';
import { readSettings } from '../class/settings/read_settings';
import { loadStore } from '../class/settings/settings_file';
import { getInitialStartupPage } from '../class/settings/startup_preferences';
import { renewAutoLaunch } from '../class/settings/system_settings';
import { isOtherBuild } from '../common/builds';
import { common, requireHandle, sendToPage } from '../common/common';
import { isDiskFull, messageOf } from '../common/errors';
import { releaseForQuit } from '../common/quit';
import { say, speak } from '../common/say';
import { APP_ENTITIES } from '../entity';
import { localErrorLog } from '../local/error_log';
import type { CancelableEvent, Shell, ShellTray } from '../shell/types';
import { ADDRESS_SCHEME, offerLogin } from './cloud_login';
import { recordFirstRun } from './first_run';
import { registerLocalPreviewProtocol } from './local_preview_protocol';
import type { MainWindow } from './main_window';
import { applicationMenu, createTray } from './menus';
import { loadServices, registerServices } from './register_services';

const WORKER_ID = 6;
/** The smallest change of a database needs this much room. */
const PROBE_BYTES = 16 * 1024;

/** The application: its start, its reactions to the desktop, and its end. */
export class Core {
  private tray: ShellTray | null = null;
  private quitCleanup: Promise<void> | null = null;
  private quitCleanupDone = false;

  constructor(
    private readonly shell: Shell,
    readonly window: MainWindow,
  ) {}

  /**
   * Starts the program. Each step needs what the ones before it have opened, and an error ends the program.
   */
  async run(): Promise<void> {
    const { shell } = this;
    const { platform, userData, version } = shell.facts;
    localErrorLog.initialize(shell.facts);
    // This depends on the files that an earlier run has left, so it comes before the steps that create them.
    const startupPage = getInitialStartupPage(userData);
    registerLocalPreviewProtocol(shell, {
      authorize: (...request) => localFilePreviews().authorize(...request),
      respond: (...request) => localFilePreviews().respond(...request),
    });
    this.openDatabases();
    common.store = loadStore(userData, version, platform);
    speak(readSettings('app.ui.language'));
    onSettingChange((key) => {
      if (key === 'app.ui.language') speak(readSettings(key));
      sendToPage('records', ['settings']);
    });
    common.deviceStore = loadDeviceStore(userData, startupPage);
    common.idGen = new IdGenerator(WORKER_ID);
    common.windowControl = this.window.closing;
    shell.setApplicationMenu(applicationMenu(platform, () => this.window.closing.exit()));
    await this.openTray();
    registerServices(shell);
    // Registered early, since the page opens terminals while it is still loading, and a quit must find them.
    shell.on('will-quit', (event) => this.onWillQuit(event));
    // The page only needs the names of the services to begin, and takes longer to load than their files do.
    await Promise.all([this.window.ensure(), loadServices()]);
    this.listen();
    this.tellFullDisk();
    // Only a cloud login uses such addresses. Registering them runs tools of the desktop, for which the
    // window shouldn't wait.
    shell
      .takeAddresses(ADDRESS_SCHEME)
      .catch((error) => console.error('登录回调地址注册失败：', messageOf(error)));
    // The work that begins by itself from here on may need secrets.
    await whenUnlocked();
    this.repair(() => this.tellLostLock());
    await startInBackground(tidySecrets);
    void startInBackground(renewOtherPlaces);
    void startInBackground(renewAutoLaunch);
    // This is awaited only at the end: it reports to a service that may answer slowly, and the sync can begin
    // meanwhile.
    const firstRun = recordFirstRun(platform);
    this.repair(applyDataPatches);
    void startInBackground(async () => (await import('../class/storage/tidy_here')).tidyHere());
    void startInBackground(async () => (await import('../class/transfer/transfers')).transfers().readAhead());
    await startInBackground(async () => (await import('../class/cloud/start')).startCloud());
    await startInBackground(async () => (await import('../class/agent/upkeep/upkeep')).startAgentUpkeep());
    await firstRun;
  }

  private openDatabases(): void {
    const folder = join(this.shell.facts.userData, 'db');
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    common.dataSource = openDatabase(join(folder, 'app.db'), APP_ENTITIES);
    takeKeys();
    watchRecords(common.dataSource.$client, (lists) => sendToPage('records', lists));
  }

  /**
   * Tells the person if the disk is full. The program still runs then, since an administrator may need it for
   * just that reason.
   */
  private tellFullDisk(): void {
    const { userData } = this.shell.facts;
    // If the disk had no room for the database's tables, the database is in memory, even if a small file
    // would still fit.
    if (!requireHandle('dataSource').$client.memory && hasRoom(join(userData, 'disk-probe'))) return;
    const text = say('DATA_DISK_FULL_DETAIL', { folder: userData });
    void this.shell.showFatalBox({ title: say('DATA_DISK_FULL'), text, button: say('BUTTON_OK') });
  }

  /**
   * Tells the person if `app.db` has been replaced by an older copy, since texts that were encrypted later
   * can't be read with that.
   */
  private tellLostLock(): void {
    // Creates the account if there is none, since the lost lock is noted there.
    getLockAccount();
    if (!adoptLostLock()) return;
    const text = say('LOCK_FROM_EARLIER_DETAIL');
    void this.shell.showFatalBox({ title: say('LOCK_FROM_EARLIER'), text, button: say('BUTTON_OK') });
  }

  /** Runs a repair. If a full disk prevents it, everything stays as it is, and the next start tries again. */
  private repair(change: () => void): void {
    try {
      change();
    } catch (error) {
      if (!isDiskFull(error)) throw error;
    }
  }

  private async openTray(): Promise<void> {
    try {
      this.tray = await createTray(this.shell, {
        show: () => void this.window.show(),
        exit: () => this.window.closing.exit(),
      });
    } catch (error) {
      console.error(`托盘初始化失败，将使用最小化降级行为：${messageOf(error)}`);
    }
    common.trayAvailable = this.tray !== null;
  }

  private listen(): void {
    const { shell, window } = this;
    shell.on('activate', () => void window.show());
    // Any web page can open such an address at any time, so the page decides whether the window comes to the
    // front.
    const openAddress = async (address: string) => {
      if (!common.mainWindow) await window.show();
      await offerLogin(address);
    };
    shell.on('second-instance', (argv, event) => {
      if (window.closing.isDecidingQuit) {
        event.preventDefault();
        return;
      }
      const address = argv.find((argument) => argument.startsWith(`${ADDRESS_SCHEME}://`));
      void (address ? openAddress(address) : window.show());
      if (isOtherBuild(argv)) sendToPage('window_event', { type: 'build-waiting' });
    });
    shell.on('open-url', (address) => void openAddress(address));
    // Without a quit, the close button never closes the last window, so the browser must have crashed.
    shell.on('window-all-closed', () => setImmediate(() => void window.reopen()));
  }

  /** All windows have agreed to close. The domains release what they hold, and then the quit goes on. */
  private onWillQuit(event: CancelableEvent): void {
    if (this.quitCleanupDone) {
      this.shell.unregisterAllShortcuts();
      this.tray?.destroy();
      this.tray = null;
      common.trayAvailable = false;
      closeDatabases();
      return;
    }
    event.preventDefault();
    this.quitCleanup ??= releaseForQuit().then(async () => {
      await saveCopies();
      this.quitCleanupDone = true;
      // The quit that was stopped here must be over before the next one begins.
      setImmediate(() => this.shell.quit());
    });
  }
}

function hasRoom(probe: string): boolean {
  try {
    writeFileSync(probe, 'x'.repeat(PROBE_BYTES));
    return true;
  } catch (error) {
    return !isDiskFull(error);
  } finally {
    rmSync(probe, { force: true });
  }
}

/**
 * Closes the databases. That moves everything from their logs into the files, since people who copy a
 * database by hand take only the file. If a thread still has a file open, this happens when the thread ends.
 */
function closeDatabases(): void {
  for (const name of ['agentDataSource', 'transferDataSource', 'dataSource'] as const)
    common[name]?.$client.close();
}

/** Starts something after the window has opened. An error then concerns only this part. */
async function startInBackground(start: () => Promise<void>): Promise<void> {
  try {
    await start();
  } catch (error) {
    console.error(messageOf(error));
  }
}
