/**
 * The desktop under the program: all that it needs of whatever draws its window. Another desktop
 * runtime takes its place by implementing these interfaces in a folder beside `browser`.
 */
import type { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import type { ConsoleDownload } from '../types/panel';

export interface Shell extends EventEmitter<ShellEvents> {
  readonly facts: ShellFacts;
  readonly capabilities: ShellCapabilities;

  /** False when another process holds this data folder; that one then gets `second-instance`. */
  takeInstanceLock(): Promise<boolean>;
  /** Schemes are declared once, before the shell is ready. */
  declareScheme(scheme: string, privileges: SchemeRight[]): void;
  whenReady(): Promise<void>;
  /**
   * Opens the first window ahead of its time, on the address that it will load, and is done when the window comes
   * by itself. The page may be shown before it has its objects, and must then do nothing; `load` brings it again.
   */
  warmUp(address: string, options: WindowOptions): Promise<void>;
  /** From then on the page has its objects. Whoever answers it only now spares it being loaded twice. */
  whenPageIsPrepared(): Promise<void>;

  /** Walks the whole road: `before-quit`, every window's `close` and its page's unload, `will-quit`, the end. */
  quit(): void;
  /** Ends the process at once: no events, no clean-up. */
  exitNow(status: number): void;

  createWindow(options: WindowOptions): ShellWindow;
  /** Fails when the picture cannot be loaded or the desktop has no place for it. */
  createTray(options: TrayOptions): Promise<ShellTray>;
  /** Null takes the menu away. */
  setApplicationMenu(menus: MenuItem[] | null): void;
  setDockIcon(picture: string): void;
  registerShortcut(accelerator: string, action: () => void): void;
  unregisterAllShortcuts(): void;

  /** Modal, and able to appear before anything else is ready. */
  showFatalBox(box: { title: string; text: string; button: string }): Promise<void>;
  /** The chosen absolute paths, none when cancelled. Always settles, also when the dialog's program dies. */
  chooseFiles(options: OpenDialog): Promise<string[]>;
  /** The chosen path, or null when cancelled. The dialog itself asks before a file is replaced. */
  saveFile(options: SaveDialog): Promise<string | null>;
  readonly clipboard: ShellClipboard;
  /** Hands an address or path to the system's default program; fails when the system refuses it. */
  openExternal(address: string): Promise<void>;
  /** Shows an item of the disk in the system's file manager. */
  showInFileManager(path: string): Promise<void>;
  /** The item, a link itself, can be brought back. When this fails it is where it was; it is never deleted. */
  moveToRecycleBin(path: string): Promise<void>;

  /** Has the system start this program for addresses of the scheme. */
  takeAddresses(scheme: string): Promise<void>;
  setLoginItem(item: { name: string; enabled: boolean; hidden: boolean }): Promise<void>;
  /** Has a login item that is there start this copy of the program, with this data folder. */
  renewLoginItem(item: { name: string; hidden: boolean }): Promise<void>;

  /** The page's calls on a channel; the sender comes from the transport, never from the message. */
  handle(channel: string, handler: InvokeHandler): void;
  /** Requests of every page of the default session to one scheme. */
  interceptScheme(scheme: string, hooks: SchemeHooks): void;
}

export interface ShellEvents {
  'before-quit': [];
  /** The system ends the program, and waits for no answer. A quit follows. */
  'session-end': [];
  'will-quit': [event: CancelableEvent];
  'window-all-closed': [];
  /** The dock icon was clicked (macOS). */
  activate: [];
  /** Once prevented, it comes again in a moment, unless this program has ended by then. */
  'second-instance': [argv: string[], event: CancelableEvent];
  /** The system handed over an address of our scheme (macOS). */
  'open-url': [address: string];
}

export interface ShellFacts {
  readonly platform: NodeJS.Platform;
  readonly version: string;
  /** The installation's folder. */
  readonly appPath: string;
  readonly userData: string;
  /** The file that starts the whole program, as desktop entries and login items name it. */
  readonly executable: string;
  readonly packaged: boolean;
  readonly resourcesPath: string;
}

/** What a platform or desktop cannot do is asked for here, never guessed from its name; the page reads `utils.capabilities`. */
export interface ShellCapabilities {
  /** The window has no system frame, so the page draws its title bar and buttons. */
  readonly frameless: boolean;
}

/** There is no screen, or none any more, that a window could open on. */
export class NoDisplayError extends Error {}

export class CancelableEvent {
  defaultPrevented = false;
  preventDefault(): void {
    this.defaultPrevented = true;
  }
}

/** In the screen's own pixels; of a maximised window, as it is otherwise. */
export interface WindowPlace {
  x: number;
  y: number;
  width: number;
  height: number;
  isMaximized: boolean;
}

export interface WindowOptions {
  icon: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Where the last window was left. It counts if that screen is still there. */
  place?: WindowPlace | undefined;
  frame: boolean;
  /** How the window looks until its page is drawn; as the desktop does without it. */
  look?: 'light' | 'dark';
  /** Where the system's own three buttons stand in a hidden title bar (macOS). */
  trafficLights?: { x: number; y: number };
}

export interface ShellWindow extends EventEmitter<WindowEvents> {
  readonly contents: ShellContents;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  restore(): void;
  show(): void;
  /** The page goes on running. */
  hide(): void;
  focus(): void;
  /** Says that there is something to see, and leaves the keys where they are. */
  callAttention(): void;
  /** Asks the window to close, as its close button does. */
  close(): void;
  /** Opens a site of somebody else's over this window's page and lets it load, out of sight until it is shown. */
  createView(options: ViewOptions): Promise<ShellView>;
}

export interface ViewOptions {
  address: string;
  /** Over the whole page without them. */
  bounds?: ViewBounds;
  /** The one way from the view to any network. */
  dial: Dial;
}

/** Gives a connection that is ready for the first byte: with `isSecure`, TLS stands and its certificate is good. */
export type Dial = (target: { host: string; port: number; isSecure: boolean }) => Promise<Duplex>;

/** A rectangle of the window, in its page's own pixels. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ViewEvents {
  /** The site shows another page. */
  moved: [address: string];
  /** The site has opened a further window, in its own place. Both share what they store. */
  opened: [view: ShellView];
  /** The site hands over a file. Told again and again, until it is saved or has ended. */
  download: [ConsoleDownload];
  /** The desktop would have closed the window of a site that holds something unsaved, which stays. */
  'close-held': [];
  /** The site has the keys now. */
  entered: [];
  /** The person leaves the site by key, for what follows in the window or for what comes before. */
  left: [isBack: boolean];
}

/** A site in a window of ours. It knows nothing of the program, and what it stores ends with it. */
export interface ShellView extends EventEmitter<ViewEvents> {
  /** Also when the person has closed it past the program, as the desktop closes any window. */
  readonly closed: Promise<void>;
  /** Where it was last. */
  show(): void;
  /** The site goes on. */
  hide(): void;
  /** Gives it the keys. */
  focus(): void;
  setBounds(bounds: ViewBounds): void;
  reload(ignoreCache: boolean): void;
  /** What it shows now, as a data address. */
  picture(): Promise<string>;
  /** Whether the site would ask before it is left; one that hangs is not waited for. */
  hasUnsaved(): Promise<boolean>;
  /** Whatever the site says. */
  destroy(): Promise<void>;
}

export interface WindowEvents {
  /** It was moved or sized, and rests. */
  place: [WindowPlace];
  /** Whoever asked: the page, the window manager or a quit. */
  close: [event: CancelableEvent];
  closed: [];
  /** Also when the system did it. */
  maximize: [];
  unmaximize: [];
}

/** The page of a window. */
export interface ShellContents extends EventEmitter<ContentsEvents> {
  /** Never reused within a process. */
  readonly id: number;
  /** A new object for each document, kept across navigations within it. */
  readonly mainFrame: ShellFrame;
  isDestroyed(): boolean;
  /** Completes when the page has loaded; where the window could not open, it can be tried again. */
  load(address: string): Promise<void>;
  reload(): void;
  /** Ends a page that gives no answer within seconds, as if it had crashed: another one comes at once. True if so. */
  replaceIfHung(): Promise<boolean>;
  toggleDeveloperTools(): void;
  /** Reaches the current document only; dropped when there is none. */
  send(channel: string, payload: unknown): void;
}

export interface ShellFrame {
  readonly url: string;
}

export interface ContentsEvents {
  /** Comes after the page has let go of its document. */
  'navigation-started': [details: { mainFrame: boolean; sameDocument: boolean }];
  /** A new main document is in place; no call from it comes earlier. */
  committed: [address: string];
  'navigated-in-page': [address: string];
  'renderer-gone': [];
  destroyed: [];
  /** The page cancelled a close, a quit or a reload, and that stands. */
  'unload-vetoed': [];
}

export interface InvokeEvent {
  readonly sender: ShellContents;
  readonly senderFrame: ShellFrame | null;
}

export type InvokeHandler = (event: InvokeEvent, ...args: unknown[]) => unknown;

export type SchemeRight = 'standard' | 'secure' | 'fetch' | 'cors' | 'stream';

export interface SchemeRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  /** The page that asked, as the shell knows it. */
  contentsId: number | null;
  resourceType: string;
}

export interface SchemeHooks {
  /** False cancels the request before it starts. */
  beforeRequest(request: SchemeRequest): boolean;
  /** The headers to send, or null to cancel. */
  beforeHeaders(request: SchemeRequest): Record<string, string> | null;
  /** Gets what both hooks let pass, and what skips them (workers). */
  respond(request: Request): Promise<Response>;
}

export interface ShellTray {
  on(event: 'click' | 'double-click', listener: () => void): unknown;
  destroy(): void;
}

export interface TrayOptions {
  picture: string;
  tooltip: string;
  menu: MenuItem[];
}

export interface MenuItem {
  label?: string;
  accelerator?: string;
  /** A standard action of the system, or a line between items. */
  role?:
    | 'separator'
    | 'undo'
    | 'redo'
    | 'cut'
    | 'copy'
    | 'paste'
    | 'delete'
    | 'selectAll'
    | 'toggleFullScreen'
    | 'minimize'
    | 'zoom'
    | 'close'
    | 'front'
    | 'about'
    | 'windowMenu';
  submenu?: MenuItem[];
  click?: () => void;
}

export interface FileFilter {
  name: string;
  /** Without the dot; `*` stands for every file. */
  extensions: string[];
}

export interface OpenDialog {
  title: string;
  /** Files unless it says folders. */
  folders?: boolean;
  several?: boolean;
  filters?: FileFilter[];
  /** The first folder shown, which must exist; the system decides without. */
  startFolder?: string;
}

export interface SaveDialog {
  title?: string;
  /** A proposed name, or an absolute path that also chooses the first folder shown. */
  defaultPath: string;
  filters?: FileFilter[];
}

export interface ShellClipboard {
  /** Names of the formats offered now, as the system spells them. */
  formats(): Promise<string[]>;
  readBytes(format: string): Promise<Buffer>;
  readText(format: string): Promise<string>;
  /** Another number once somebody has copied again; missing, or undefined, where nobody tells. */
  takenAt?(): Promise<number | undefined>;
  /** Makes this the clipboard's whole content; missing where the platform gives no way to change it. */
  write?(format: string, content: Buffer): Promise<void>;
  /** There wherever `write` is. */
  clear?(): Promise<void>;
}
