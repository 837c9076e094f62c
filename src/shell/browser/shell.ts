import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { buildFolder } from '../../common/builds';
import { say } from '../../common/say';
import { QuitRoad } from '../quit_road';
import { readStartOptions } from '../start_options';
import { addressCommand, takeAddresses } from '../system/address_handler';
import { openWithSystem } from '../system/default_programs';
import { systemDialogs } from '../system/dialogs';
import { showInFileManager } from '../system/file_manager';
import { takeInstanceLock } from '../system/instance_lock';
import { renewLoginItem, setLoginItem } from '../system/login_item';
import { macosClipboard } from '../system/macos_clipboard';
import { moveToRecycleBin } from '../system/recycle_bin';
import { runTool } from '../system/tools';
import type { SystemWindow } from '../system/window';
import type { X11Desktop } from '../system/x11_desktop';
import {
  CancelableEvent,
  type InvokeHandler,
  type MenuItem,
  NoDisplayError,
  type OpenDialog,
  type SaveDialog,
  type SchemeHooks,
  type Shell,
  type ShellCapabilities,
  type ShellClipboard,
  type ShellEvents,
  type ShellFacts,
  type ShellTray,
  type ShellView,
  type ShellWindow,
  type TrayOptions,
  type ViewOptions,
  type WindowOptions,
} from '../types';
import type { PageHost } from './contents';
import { dressWindow } from './dress_window';
import { dropEarlyBrowser } from './early_browser';
import { passOverBrowser } from './find_browser';
import { installBridge, pageObjects } from './first_page';
import {
  type Browser,
  type BrowserOptions,
  launchBrowser,
  NoWindowError,
  prepareNextStart,
  takePage,
} from './launch';
import { watchRequests } from './page_requests';
import { PageSchemes } from './page_schemes';
import { PageSocket } from './page_socket';
import type { DevToolsSession } from './pipe';
import { PlainWindow } from './plain_window';
import { answerBridge } from './shell_calls';
import { BrowserViews } from './views';
import { BrowserWindow } from './window';

/**
 * Implements the desktop by an installed browser, which draws the window and is controlled through the
 * debugging pipe.
 */
export class BrowserShell extends EventEmitter<ShellEvents> implements Shell {
  readonly facts: ShellFacts;
  clipboard: ShellClipboard = process.platform === 'darwin' ? macosClipboard(runTool) : emptyClipboard;
  private readonly dialogs = systemDialogs();
  private readonly socket = new PageSocket();
  private readonly schemes = new PageSchemes();
  private readonly inspectPort: number | undefined;
  private readonly profile: string;
  private readonly views: BrowserViews;
  private readonly windows = new Set<BrowserWindow>();
  private readonly menuKeys = new Map<string, () => void>();
  private readonly shortcuts = new Map<string, () => void>();
  private readonly road = new QuitRoad(
    this,
    () => [...this.windows],
    () => this.end(),
  );
  private readonly earlyStarts: string[][] = [];
  /** The first window starts minimised. */
  private startsHidden: boolean;
  private browser: Promise<OpenBrowser> | undefined;
  /** Resolves when the browser's process runs, long before it has a page. */
  private launched: Promise<Browser> | undefined;
  private lastLaunch: BrowserOptions | undefined;
  private lastBrowserEnded: Promise<void> | undefined;
  private desktop: X11Desktop | null = null;
  private notePreparedPage = () => {};
  private readonly pagePrepared = new Promise<void>((resolve) => {
    this.notePreparedPage = resolve;
  });

  constructor(args: string[]) {
    super();
    const root = resolve(import.meta.dirname, '../../..');
    // A build has these files in its own folder. Tests run from the sources, where they are at the top.
    const home = existsSync(join(buildFolder, 'package.json')) ? buildFolder : root;
    const { userData, inspectPort, development, hidden } = readStartOptions(args);
    this.startsHidden = hidden;
    this.inspectPort = inspectPort;
    this.profile = join(userData, 'browser');
    this.views = new BrowserViews(this.profile, (address) => void this.openExternal(address));
    this.facts = {
      platform: process.platform,
      version: JSON.parse(readFileSync(join(home, 'package.json'), 'utf8')).version,
      appPath: root,
      userData,
      executable: join(root, 'bin', process.platform === 'win32' ? 'kv-term.cmd' : 'kv-term'),
      packaged: !development,
      resourcesPath: join(home, 'resources'),
    };
    answerBridge(this.socket, {
      openUrl: (address) => this.openExternal(address),
      runAccelerator: (keys) => (this.shortcuts.get(keys) ?? this.menuKeys.get(keys))?.(),
      windowOf: (contents) => [...this.windows].find((window) => window.contents === contents),
    });
    (this as EventEmitter).on('newListener', (event) => {
      if (event === 'second-instance') setImmediate(() => this.deliverEarlyStarts());
    });
    // SIGINT and SIGHUP come from Ctrl+C or a closed terminal, which may be a slip, so the program can still
    // ask. After SIGTERM the sender usually kills the program, so nothing is asked.
    for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit());
    process.on('SIGTERM', () => {
      this.emit('session-end');
      this.quit();
    });
  }

  /**
   * Only under X11 can the program remove the frame of the browser's window. That is known once a window
   * opens.
   */
  get capabilities(): ShellCapabilities {
    return { frameless: this.desktop !== null };
  }

  takeInstanceLock(): Promise<boolean> {
    const { userData } = this.facts;
    return takeInstanceLock(userData, process.argv, (argv) => {
      if (this.road.isLeaving) return false;
      const event = new CancelableEvent();
      if (!this.emit('second-instance', argv, event)) this.earlyStarts.push(argv);
      return !event.defaultPrevented;
    });
  }

  /**
   * Delivers starts that came before anybody listened for them. Such a start may hand over a login, which
   * must not be lost while the program is still opening its window.
   */
  private deliverEarlyStarts(): void {
    for (const argv of this.earlyStarts.splice(0)) this.emit('second-instance', argv, new CancelableEvent());
  }

  /** Does nothing: schemes need no declaration here, since `PageSchemes` answers their requests. */
  declareScheme(): void {}

  async whenReady(): Promise<void> {
    const { DISPLAY, WAYLAND_DISPLAY } = process.env;
    if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY)
      throw new NoDisplayError(say('NO_DISPLAY'));
    // When it is started from the desktop, macOS sets no language, and tools would write question marks in
    // file names.
    if (process.platform === 'darwin') process.env.LANG ??= systemLanguage();
  }

  async warmUp(address: string, options: WindowOptions): Promise<void> {
    this.browser ??= this.startBrowser(address, options);
    // If this fails, the code that opens the window gets the error.
    this.browser.catch(() => {});
    await this.launched?.catch(() => {});
  }

  whenPageIsPrepared(): Promise<void> {
    return this.pagePrepared;
  }

  quit(): void {
    void this.road.walk();
  }

  /** Ends the process at once. The browser ends by itself as soon as the pipe breaks. */
  exitNow(status: number): void {
    dropEarlyBrowser();
    process.exit(status);
  }

  createWindow(options: WindowOptions): ShellWindow {
    const host: PageHost = {
      open: (address) => this.openPage(window, address, options),
      preparePage: (page, address) => this.preparePage(page, address, window.contents.id),
      openOutside: (address) => void this.openExternal(address),
      onPrepared: () => this.notePreparedPage(),
      onLoaded: (page) => void this.finishWindow(page, options),
      hasKeys: () => window.hasKeys(),
    };
    const window: BrowserWindow = new BrowserWindow(this.socket, host, (view) => this.openView(view));
    this.windows.add(window);
    window.once('closed', () => {
      this.windows.delete(window);
      if (this.windows.size === 0 && !this.emit('window-all-closed')) this.quit();
    });
    return window;
  }

  async createTray(options: TrayOptions): Promise<ShellTray> {
    if (process.platform !== 'linux') throw new Error('此系统上暂不支持托盘图标');
    const { createStatusItem } = await import('../system/status_item');
    return createStatusItem(options);
  }

  /**
   * Keeps only the shortcuts of the menus, since no menu is drawn: Linux needs none, and macOS shows the
   * browser's own.
   */
  setApplicationMenu(menus: MenuItem[] | null): void {
    this.menuKeys.clear();
    for (const { accelerator, click } of (menus ?? []).flatMap((menu) => menu.submenu ?? [])) {
      if (accelerator && click) this.menuKeys.set(accelerator, click);
    }
  }

  /** Does nothing: the dock shows the browser's icon, which no other program can change. */
  setDockIcon(): void {}

  registerShortcut(accelerator: string, action: () => void): void {
    this.shortcuts.set(accelerator, action);
  }

  unregisterAllShortcuts(): void {
    this.shortcuts.clear();
  }

  async showFatalBox(box: { title: string; text: string; button: string }): Promise<void> {
    console.error(`${box.title}: ${box.text}`);
    dropEarlyBrowser();
    // A window that was only opened ahead is still white, and would cover the box.
    if (this.windows.size === 0) await (await this.launched?.catch(() => undefined))?.pipe.endBrowser();
    await this.dialogs.tell(box).catch(() => {
      // There is no program for dialogs, but the text is on the console already.
    });
  }

  chooseFiles(dialog: OpenDialog): Promise<string[]> {
    return this.showForPage((parent, signal) => this.dialogs.open(dialog, parent, signal));
  }

  async saveFile(dialog: SaveDialog): Promise<string | null> {
    const [path] = await this.showForPage((parent, signal) => this.dialogs.save(dialog, parent, signal));
    return path ?? null;
  }

  openExternal(address: string): Promise<void> {
    return openWithSystem(address);
  }

  showInFileManager(path: string): Promise<void> {
    return showInFileManager(path);
  }

  moveToRecycleBin(path: string): Promise<void> {
    return moveToRecycleBin(path);
  }

  takeAddresses(scheme: string): Promise<void> {
    return takeAddresses({ scheme, command: addressCommand(this.facts.executable) });
  }

  setLoginItem(item: { name: string; enabled: boolean; hidden: boolean }): Promise<void> {
    return setLoginItem({ ...item, ...this.sameStart() });
  }

  renewLoginItem(item: { name: string; hidden: boolean }): Promise<void> {
    return renewLoginItem({ ...item, ...this.sameStart(), enabled: true });
  }

  private sameStart(): { executable: string; args: string[] } {
    const { executable, userData } = this.facts;
    return { executable, args: userData === readStartOptions([]).userData ? [] : [`--data-dir=${userData}`] };
  }

  handle(channel: string, handler: InvokeHandler): void {
    this.socket.handle(channel, handler);
  }

  interceptScheme(scheme: string, hooks: SchemeHooks): void {
    this.schemes.intercept(scheme, hooks);
  }

  /**
   * Shows a dialog in front of the window, and closes it when the page's document changes: then nobody waits
   * for the answer any more.
   */
  private async showForPage<T>(show: (parent: string, signal: AbortSignal) => Promise<T>): Promise<T> {
    const window = [...this.windows].at(-1);
    const document = new AbortController();
    const end = () => document.abort();
    const ends = ['committed', 'renderer-gone', 'destroyed'] as const;
    for (const event of ends) window?.contents.once(event, end);
    try {
      return await show(window?.handle ?? '', document.signal);
    } finally {
      for (const event of ends) window?.contents.off(event, end);
    }
  }

  private async openPage(
    window: BrowserWindow,
    address: string,
    options: WindowOptions,
  ): Promise<DevToolsSession> {
    this.browser ??= this.startBrowser(address, options);
    const { page, frame } = await this.browser.catch((error) => {
      this.browser = undefined;
      throw error;
    });
    void frame.then((system) => {
      window.appear(system);
      if (this.startsHidden) window.minimize();
      this.startsHidden = false;
    });
    return page;
  }

  private async openView(options: ViewOptions): Promise<ShellView> {
    const browser = await this.browser;
    if (!browser) throw new Error('There is no window to put a view in.');
    return this.views.openSite(options, { page: browser.page, system: await browser.frame });
  }

  private async preparePage(page: DevToolsSession, address: string, contentsId: number): Promise<void> {
    const { origin } = new URL(address);
    const setup = {
      origin,
      platform: this.facts.platform,
      capabilities: this.capabilities,
      services: pageObjects(this.socket.channels()),
      accelerators: [...this.menuKeys.keys(), ...this.shortcuts.keys()],
    };
    await Promise.all([
      watchRequests(page, { origin, contentsId, schemes: this.schemes }),
      installBridge(page, setup),
    ]);
  }

  /** Finishes the window with everything that can wait until the page is visible. */
  private async finishWindow(page: DevToolsSession, options: WindowOptions): Promise<void> {
    try {
      const system = await (await this.browser)?.frame;
      if (system) await dressWindow(system, page, options);
      if (process.platform !== 'linux') return;
      const { followColourScheme } = await import('./colour_scheme');
      // On a desktop without this setting, the browser decides by itself.
      await followColourScheme(page).catch(() => {});
    } catch (error) {
      console.error('窗口图标或最小尺寸无法设置：', error);
    }
  }

  private async launch(address: string, { width, height, look }: WindowOptions): Promise<Browser> {
    // Two browsers can't use the same profile, so the last one must have ended.
    await this.lastBrowserEnded;
    this.lastBrowserEnded = undefined;
    const { profile, inspectPort } = this;
    this.lastLaunch = { profile, address, width, height, look, inspectPort };
    return launchBrowser(this.lastLaunch);
  }

  private end(): void {
    // The next browser is prepared only if this one has ended. One that is still starting hasn't locked the
    // profile yet, and both would use it.
    if (this.lastLaunch && this.lastBrowserEnded) prepareNextStart(this.lastLaunch);
    process.exit(0);
  }

  private async startBrowser(address: string, options: WindowOptions): Promise<OpenBrowser> {
    try {
      return await this.tryBrowser(address, options);
    } catch (error) {
      if (!(error instanceof NoWindowError) || !passOverBrowser()) throw error;
      console.error(error.message);
      return this.startBrowser(address, options);
    }
  }

  private async tryBrowser(address: string, options: WindowOptions): Promise<OpenBrowser> {
    this.launched = this.launch(address, options);
    const browser = await this.launched;
    const page = takePage(browser.pipe, (other) => void this.openExternal(other), this.views.take);
    // When the page closes, the browser is ended, too: on some systems it would go on without a window.
    void page.then((one) =>
      one.once('closed', () => {
        this.browser = undefined;
        this.lastBrowserEnded = browser.pipe.endBrowser();
      }),
    );
    // The time until the browser is ready is used to prepare what the page will need.
    void this.socket.open();
    // After a crash of the browser, this is still the connection that the last one used.
    this.desktop?.close();
    this.desktop = await openDesktop();
    if (this.desktop) this.clipboard = this.desktop.clipboard;
    const frame = this.desktop?.takeWindow(browser.pid, options) ?? page.then((one) => new PlainWindow(one));
    return { page: await page, frame };
  }
}

function systemLanguage(): string {
  const { language, region } = new Intl.Locale(new Intl.DateTimeFormat().resolvedOptions().locale).maximize();
  return `${language}_${region}.UTF-8`;
}

/**
 * Opens the connection to X11; null where the window system doesn't let a program change another one's
 * windows.
 */
async function openDesktop(): Promise<X11Desktop | null> {
  if (process.platform !== 'linux' || !process.env.DISPLAY) return null;
  const { openX11Desktop } = await import('../system/x11_desktop');
  return openX11Desktop().catch(() => {
    throw new NoDisplayError(say('NO_DISPLAY'));
  });
}

/** Used where the program has no way to read the system's clipboard. */
const emptyClipboard: ShellClipboard = {
  formats: async () => [],
  readBytes: async () => Buffer.alloc(0),
  readText: async () => '',
};

interface OpenBrowser {
  page: DevToolsSession;
  frame: Promise<SystemWindow>;
}
