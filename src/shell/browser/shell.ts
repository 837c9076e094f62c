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

/** An installed browser as the desktop: it draws the window, and the debugging pipe drives it. */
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
  /** Until the first window has appeared. */
  private startsHidden: boolean;
  private browser: Promise<OpenBrowser> | undefined;
  /** From the moment its process runs, long before it has a page. */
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
    // A build has its own; tests run from the sources, which have these at their top.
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
    // A closed terminal or Ctrl+C in it is a person's slip; whoever sends the other one goes on to kill.
    for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.quit());
    process.on('SIGTERM', () => {
      this.emit('session-end');
      this.quit();
    });
  }

  /** Only X11 lets us take the frame off another program's window. Known once a window opens. */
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

  /** A login that another start hands over must not be lost while the program is still opening its window. */
  private deliverEarlyStarts(): void {
    for (const argv of this.earlyStarts.splice(0)) this.emit('second-instance', argv, new CancelableEvent());
  }

  /** The browser learns of our schemes only through their requests. */
  declareScheme(): void {}

  async whenReady(): Promise<void> {
    const { DISPLAY, WAYLAND_DISPLAY } = process.env;
    if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY)
      throw new NoDisplayError(say('NO_DISPLAY'));
    // Started from its desktop, macOS names no language, and tools would write file names as question marks.
    if (process.platform === 'darwin') process.env.LANG ??= systemLanguage();
  }

  async warmUp(address: string, options: WindowOptions): Promise<void> {
    this.browser ??= this.startBrowser(address, options);
    // Whoever opens the window hears of it.
    this.browser.catch(() => {});
    await this.launched?.catch(() => {});
  }

  whenPageIsPrepared(): Promise<void> {
    return this.pagePrepared;
  }

  quit(): void {
    void this.road.walk();
  }

  /** The browser ends by itself as soon as the pipe breaks. */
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

  /** No menu is drawn: its one use on Linux is its key, and macOS draws the browser's own. */
  setApplicationMenu(menus: MenuItem[] | null): void {
    this.menuKeys.clear();
    for (const { accelerator, click } of (menus ?? []).flatMap((menu) => menu.submenu ?? [])) {
      if (accelerator && click) this.menuKeys.set(accelerator, click);
    }
  }

  /** The dock shows the browser's icon, which no other program can change. */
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
    // A window that was only warmed up is still white, and would cover the box.
    if (this.windows.size === 0) await (await this.launched?.catch(() => undefined))?.pipe.endBrowser();
    await this.dialogs.tell(box).catch(() => {
      // Without a dialog program the console has said it.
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

  /** A dialog stands before the window and goes with its document: nobody else waits for the answer. */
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

  /** What can wait until the person has something to look at. */
  private async finishWindow(page: DevToolsSession, options: WindowOptions): Promise<void> {
    try {
      const system = await (await this.browser)?.frame;
      if (system) await dressWindow(system, page, options);
      if (process.platform !== 'linux') return;
      const { followColourScheme } = await import('./colour_scheme');
      // A desktop without this setting leaves it to the browser.
      await followColourScheme(page).catch(() => {});
    } catch (error) {
      console.error('窗口图标或最小尺寸无法设置：', error);
    }
  }

  private async launch(address: string, { width, height, look }: WindowOptions): Promise<Browser> {
    // Two browsers can't share a profile.
    await this.lastBrowserEnded;
    this.lastBrowserEnded = undefined;
    const { profile, inspectPort } = this;
    this.lastLaunch = { profile, address, width, height, look, inspectPort };
    return launchBrowser(this.lastLaunch);
  }

  private end(): void {
    // One that is quit while it starts has not taken its profile yet, and would meet the next one there.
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
    // On some systems a browser goes on without a window.
    void page.then((one) =>
      one.once('closed', () => {
        this.browser = undefined;
        this.lastBrowserEnded = browser.pipe.endBrowser();
      }),
    );
    // While the browser starts, there is time for what the page will need.
    void this.socket.open();
    // Of a browser that has crashed.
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

/** Null where the window system lets nobody touch another program's window. */
async function openDesktop(): Promise<X11Desktop | null> {
  if (process.platform !== 'linux' || !process.env.DISPLAY) return null;
  const { openX11Desktop } = await import('../system/x11_desktop');
  return openX11Desktop().catch(() => {
    throw new NoDisplayError(say('NO_DISPLAY'));
  });
}

/** Where the system's clipboard has no formats that we could ask for. */
const emptyClipboard: ShellClipboard = {
  formats: async () => [],
  readBytes: async () => Buffer.alloc(0),
  readText: async () => '',
};

interface OpenBrowser {
  page: DevToolsSession;
  frame: Promise<SystemWindow>;
}
