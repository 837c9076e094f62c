/**
 * A desktop without a screen, for tests: it notes every call, answers what the test has set, and
 * walks the real roads of closing and quitting. Tests play the system through `emit`, `call` and the
 * windows' `contents`.
 */
import { EventEmitter } from 'node:events';
import { type Closable, QuitRoad } from '../../src/shell/quit_road';
import {
  CancelableEvent,
  type ContentsEvents,
  type InvokeHandler,
  type MenuItem,
  type OpenDialog,
  type SaveDialog,
  type SchemeHooks,
  type SchemeRight,
  type Shell,
  type ShellCapabilities,
  type ShellClipboard,
  type ShellContents,
  type ShellEvents,
  type ShellFacts,
  type ShellFrame,
  type ShellTray,
  type ShellView,
  type ShellWindow,
  type TrayOptions,
  type ViewBounds,
  type ViewEvents,
  type ViewOptions,
  type WindowEvents,
  type WindowOptions,
} from '../../src/shell/types';

export class RecordingShell extends EventEmitter<ShellEvents> implements Shell {
  /** Every call that changes something outside, in order: its name, then its arguments. */
  readonly calls: [name: string, ...args: unknown[]][] = [];
  /**
   * Closed windows stay in the list, so a test can still look at them; `openWindows` filters them
   * out.
   */
  readonly windows: RecordingWindow[] = [];
  readonly capabilities: ShellCapabilities = { frameless: true };
  readonly facts: ShellFacts;
  readonly schemes = new Map<string, SchemeHooks>();
  tray: RecordingTray | null = null;
  menu: MenuItem[] | null = null;
  /** What the program would find; a test sets what it needs. */
  answers = {
    instanceLock: true,
    /** A text makes `createTray` fail with it. */
    trayFailure: '',
    chosenFiles: [] as string[],
    savePath: null as string | null,
    /** Format name to content. */
    clipboard: {} as Record<string, Buffer>,
  };
  private readonly handlers = new Map<string, InvokeHandler>();
  /**
   * The real quitting logic runs on these windows. At its end it only adds "end" to `calls`, so
   * the test process lives on and a test can see that the road was walked through.
   */
  private readonly road = new QuitRoad(
    this,
    () => this.openWindows(),
    () => this.note('end'),
  );

  constructor(facts: Partial<ShellFacts> & { userData: string }) {
    super();
    // Anything a test passes replaces these values. `userData` has no default, which is why the
    // type demands it.
    this.facts = {
      platform: 'linux',
      version: '3.2.0',
      appPath: '/opt/kv-term',
      executable: '/opt/kv-term/bin/kv-term',
      packaged: true,
      resourcesPath: '/opt/kv-term/resources',
      ...facts,
    };
  }

  /**
   * Each method looks at `answers.clipboard` when it is called, so a test may swap the whole
   * object at any time. A format that isn't there reads as empty bytes or an empty text, not as an
   * error.
   */
  readonly clipboard: ShellClipboard = {
    formats: async () => Object.keys(this.answers.clipboard),
    readBytes: async (format) => this.answers.clipboard[format] ?? Buffer.alloc(0),
    readText: async (format) => this.answers.clipboard[format]?.toString('utf8') ?? '',
    write: async (format, content) => {
      // Replaces all formats at once: after writing one, `formats` lists that one alone.
      this.answers.clipboard = { [format]: content };
    },
    clear: async () => {
      this.answers.clipboard = {};
    },
  };

  /** Calls a channel as the newest window's page does. */
  async call(channel: string, ...args: unknown[]): Promise<unknown> {
    const contents = this.windows.at(-1)?.contents;
    const handler = this.handlers.get(channel);
    // Rejects when no window was made yet, too, not only when the channel is unknown. The newest
    // window counts even if it has been closed.
    if (!contents || !handler) throw new Error(`No handler registered for '${channel}'`);
    return handler({ sender: contents, senderFrame: contents.mainFrame }, ...args);
  }

  note(name: string, ...args: unknown[]): void {
    this.calls.push([name, ...args]);
  }

  async takeInstanceLock(): Promise<boolean> {
    return this.answers.instanceLock;
  }

  declareScheme(scheme: string, rights: SchemeRight[]): void {
    this.note('declareScheme', scheme, rights);
  }

  async whenReady(): Promise<void> {}

  async whenPageIsPrepared(): Promise<void> {}

  async warmUp(address: string): Promise<void> {
    this.note('warmUp', address);
  }

  /**
   * Returns before the road is walked to its end, so a test has to wait for "end" in `calls` or
   * for the windows to close.
   */
  quit(): void {
    void this.road.walk();
  }

  /**
   * Only notes the status and returns. Unlike at a real exit, the code after the call goes on
   * running.
   */
  exitNow(status: number): void {
    this.note('exitNow', status);
  }

  createWindow(options: WindowOptions): RecordingWindow {
    const window = new RecordingWindow(options);
    this.windows.push(window);
    // The contents are already destroyed when "closed" is emitted, so the closing window no longer
    // counts as open. With two windows the first one to close leaves one and nothing is emitted;
    // the second leaves none and emits "window-all-closed".
    window.once('closed', () => {
      if (this.openWindows().length === 0) this.emit('window-all-closed');
    });
    return window;
  }

  async createTray(options: TrayOptions): Promise<ShellTray> {
    // Fails before `tray` is set, so a test that sets `trayFailure` from the start finds it still
    // null.
    if (this.answers.trayFailure) throw new Error(this.answers.trayFailure);
    this.tray = new RecordingTray(options);
    return this.tray;
  }

  setApplicationMenu(menus: MenuItem[] | null): void {
    // Kept as state and not added to `calls`: a test reads the latest menu here, and null means
    // that there is none.
    this.menu = menus;
  }

  setDockIcon(picture: string): void {
    this.note('setDockIcon', picture);
  }

  registerShortcut(accelerator: string): void {
    this.note('registerShortcut', accelerator);
  }

  unregisterAllShortcuts(): void {
    this.note('unregisterAllShortcuts');
  }

  async showFatalBox(box: { title: string; text: string; button: string }): Promise<void> {
    this.note('showFatalBox', box);
  }

  async chooseFiles(options: OpenDialog): Promise<string[]> {
    // The question is noted with its options, then answered at once from `answers`. An empty list
    // is the default.
    this.note('chooseFiles', options);
    return this.answers.chosenFiles;
  }

  async saveFile(options: SaveDialog): Promise<string | null> {
    this.note('saveFile', options);
    return this.answers.savePath;
  }

  async openExternal(address: string): Promise<void> {
    this.note('openExternal', address);
  }

  async showInFileManager(path: string): Promise<void> {
    this.note('showInFileManager', path);
  }

  async moveToRecycleBin(path: string): Promise<void> {
    this.note('moveToRecycleBin', path);
  }

  async takeAddresses(scheme: string): Promise<void> {
    this.note('takeAddresses', scheme);
  }

  async setLoginItem(item: { name: string; enabled: boolean; hidden: boolean }): Promise<void> {
    this.note('setLoginItem', item);
  }

  async renewLoginItem(item: { name: string; hidden: boolean }): Promise<void> {
    this.note('renewLoginItem', item);
  }

  handle(channel: string, handler: InvokeHandler): void {
    // One handler per channel: registering again replaces the earlier one without an error.
    this.handlers.set(channel, handler);
  }

  interceptScheme(scheme: string, hooks: SchemeHooks): void {
    this.schemes.set(scheme, hooks);
  }

  private openWindows(): RecordingWindow[] {
    return this.windows.filter((window) => !window.isDestroyed());
  }
}

export class RecordingWindow extends EventEmitter<WindowEvents> implements ShellWindow, Closable {
  readonly contents = new RecordingContents();
  /** A page with unsaved work: it cancels every unload while this is set. */
  vetoesUnload = false;
  /**
   * Plain flags that the methods below switch. A test can also set them directly to start from
   * another state, which emits no event.
   */
  state = { visible: true, minimized: false, maximized: false, focused: false };
  readonly views: RecordingView[] = [];

  constructor(readonly options: WindowOptions) {
    super();
  }

  async createView(options: ViewOptions): Promise<RecordingView> {
    const view = new RecordingView(options);
    this.views.push(view);
    return view;
  }

  /**
   * The window keeps no flag of its own, so destroying the contents directly also makes it count
   * as closed, though "closed" is not emitted then.
   */
  isDestroyed(): boolean {
    return this.contents.isDestroyed();
  }
  isVisible(): boolean {
    return this.state.visible;
  }
  callAttention(): void {}
  isMinimized(): boolean {
    return this.state.minimized;
  }
  isMaximized(): boolean {
    return this.state.maximized;
  }
  minimize(): void {
    this.state.minimized = true;
  }
  maximize(): void {
    this.state.maximized = true;
    // Emitted on every call, also when the window is maximized already. Minimizing, restoring,
    // showing and hiding change the flags without an event.
    this.emit('maximize');
  }
  unmaximize(): void {
    this.state.maximized = false;
    this.emit('unmaximize');
  }
  restore(): void {
    this.state.minimized = false;
  }
  show(): void {
    this.state.visible = true;
  }
  hide(): void {
    this.state.visible = false;
  }
  focus(): void {
    this.state.focused = true;
  }
  close(): void {
    // The answer is dropped here; who needs to know whether the window really closed awaits
    // `askToClose`.
    void this.askToClose();
  }

  /**
   * Two parties can refuse, in this order: a listener of "close", then the page. Either one leaves
   * the window open and gives false; the page is not asked when a listener has already refused.
   */
  async askToClose(): Promise<boolean> {
    const event = new CancelableEvent();
    this.emit('close', event);
    // Read right after `emit`, which runs its listeners synchronously. A listener that prevents
    // the closing only after an await comes too late.
    if (event.defaultPrevented) return false;
    if (this.vetoesUnload) {
      this.contents.emit('unload-vetoed');
      return false;
    }
    // Must come before "closed", since `createWindow` counts the open windows in its listener and
    // would still find this one. The contents thus emit "destroyed" before the window emits
    // "closed".
    this.contents.destroy();
    this.emit('closed');
    return true;
  }
}

/** Notes each operation with its argument. */
export class RecordingView extends EventEmitter<ViewEvents> implements ShellView {
  readonly calls: [operation: keyof ShellView, argument?: unknown][] = [];
  /**
   * Never settles, not even after `destroy`, so code that waits for the view to close keeps
   * waiting.
   */
  readonly closed = new Promise<void>(() => {});

  constructor(readonly options: ViewOptions) {
    super();
  }

  show(): void {
    this.calls.push(['show']);
  }
  hide(): void {
    this.calls.push(['hide']);
  }
  focus(): void {
    this.calls.push(['focus']);
  }
  setBounds(bounds: ViewBounds): void {
    this.calls.push(['setBounds', bounds]);
  }
  reload(ignoreCache: boolean): void {
    this.calls.push(['reload', ignoreCache]);
  }
  async picture(): Promise<string> {
    return 'data:,';
  }
  async hasUnsaved(): Promise<boolean> {
    return false;
  }
  async destroy(): Promise<void> {
    // Only noted: the view stays in the window's `views` and can still be called.
    this.calls.push(['destroy']);
  }
}

/**
 * Shared by all shells in the process, so contents of two shells in one test file never have the
 * same id. The first one gets 1.
 */
let lastId = 0;

export class RecordingContents extends EventEmitter<ContentsEvents> implements ShellContents {
  readonly id = ++lastId;
  mainFrame: ShellFrame = { url: '' };
  /** What the page was sent: channel and payload. */
  readonly sent: [channel: string, payload: unknown][] = [];
  /** Set to make the next loads fail. */
  loadFailure: Error | null = null;
  private destroyed = false;

  isDestroyed(): boolean {
    return this.destroyed;
  }

  async load(address: string): Promise<void> {
    // Fails before any event, and the frame keeps its old address. The failure stays until the
    // test sets it back to null.
    if (this.loadFailure) throw this.loadFailure;
    this.navigate(address);
  }

  reload(): void {
    // Goes past `loadFailure`, so a reload succeeds even while loads are set to fail.
    this.navigate(this.mainFrame.url);
  }

  async replaceIfHung(): Promise<boolean> {
    return false;
  }

  toggleDeveloperTools(): void {}

  send(channel: string, payload: unknown): void {
    this.sent.push([channel, payload]);
  }

  /** A full navigation that the page has agreed to. */
  navigate(address: string): void {
    // At this moment `mainFrame` still has the old address; at "committed" it has the new one.
    // Listeners of the two events can rely on that order.
    this.emit('navigation-started', { mainFrame: true, sameDocument: false });
    // A new object instead of a changed one, so a frame that a handler got as `senderFrame` keeps
    // the address it was called from.
    this.mainFrame = { url: address };
    this.emit('committed', address);
  }

  destroy(): void {
    // A second call does nothing, so "destroyed" is emitted once at most.
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit('destroyed');
  }
}

export class RecordingTray extends EventEmitter implements ShellTray {
  /**
   * The shell still holds the tray after it is destroyed, so a test looks at this flag and not for
   * null.
   */
  destroyed = false;

  constructor(readonly options: TrayOptions) {
    super();
  }

  destroy(): void {
    this.destroyed = true;
  }
}
