/**
 * Everything that the program needs of the desktop under it, which draws its window. To replace the browser
 * by another runtime, implement these interfaces in a folder beside `browser`.
 */
import type { EventEmitter } from 'node:events';
import type { Duplex } from 'node:stream';
import type { ConsoleDownload } from '../types/panel';

export interface Shell extends EventEmitter<ShellEvents> {
  readonly facts: ShellFacts;
  readonly capabilities: ShellCapabilities;

  /**
   * Makes this process the only one that uses the data folder. False when another one does already; that one
   * gets the event `second-instance`.
   */
  takeInstanceLock(): Promise<boolean>;
  /** Schemes are declared once, before the shell is ready. */
  declareScheme(scheme: string, privileges: SchemeRight[]): void;
  whenReady(): Promise<void>;
  /**
   * Opens the first window ahead, on the address that it will load. Resolves when the window will appear by
   * itself. The page may load before it has its objects, and must then do nothing: `load` loads it again.
   */
  warmUp(address: string, options: WindowOptions): Promise<void>;
  /**
   * Resolves when every newly loaded page has its objects. A server that answers the page only after this
   * saves it from loading twice.
   */
  whenPageIsPrepared(): Promise<void>;

  /**
   * Quits in order: `before-quit`, then each window's `close` and the unload of its page, then `will-quit`
   * and the end.
   */
  quit(): void;
  /** Ends the process at once, without events and without cleaning up. */
  exitNow(status: number): void;

  createWindow(options: WindowOptions): ShellWindow;
  /** Fails when the picture can't be loaded, or the desktop has no place for such an icon. */
  createTray(options: TrayOptions): Promise<ShellTray>;
  /** Null removes the menu. */
  setApplicationMenu(menus: MenuItem[] | null): void;
  setDockIcon(picture: string): void;
  registerShortcut(accelerator: string, action: () => void): void;
  unregisterAllShortcuts(): void;

  /** Shows a modal message. It works even before anything else is ready. */
  showFatalBox(box: { title: string; text: string; button: string }): Promise<void>;
  /**
   * Resolves to the chosen absolute paths, none when the person cancels. It always resolves, even if the
   * program that shows the dialog crashes.
   */
  chooseFiles(options: OpenDialog): Promise<string[]>;
  /**
   * Resolves to the chosen path, or null when the person cancels. The dialog itself asks before a file is
   * replaced.
   */
  saveFile(options: SaveDialog): Promise<string | null>;
  readonly clipboard: ShellClipboard;
  /** Opens an address or a path in the system's default program; fails when the system refuses it. */
  openExternal(address: string): Promise<void>;
  /** Shows a file or folder in the system's file manager. */
  showInFileManager(path: string): Promise<void>;
  /**
   * Moves an item, and for a link the link itself, to where the person can restore it. If this fails, the
   * item is still in its place; it is never deleted.
   */
  moveToRecycleBin(path: string): Promise<void>;

  /** Makes the system start this program for addresses with the scheme. */
  takeAddresses(scheme: string): Promise<void>;
  setLoginItem(item: { name: string; enabled: boolean; hidden: boolean }): Promise<void>;
  /** Updates an existing login item, so that it starts this copy of the program with this data folder. */
  renewLoginItem(item: { name: string; hidden: boolean }): Promise<void>;

  /**
   * Handles the page's calls on a channel. The sender is taken from the connection, never from the message.
   */
  handle(channel: string, handler: InvokeHandler): void;
  /** Handles the requests of all pages for addresses with a scheme. */
  interceptScheme(scheme: string, hooks: SchemeHooks): void;
}

export interface ShellEvents {
  'before-quit': [];
  /** The system is ending the program and doesn't wait for an answer. A quit follows. */
  'session-end': [];
  'will-quit': [event: CancelableEvent];
  'window-all-closed': [];
  /** The dock icon was clicked (macOS). */
  activate: [];
  /**
   * Another start of the program has handed over its arguments. If this event is prevented, it comes again in
   * a moment, unless this program has ended by then.
   */
  'second-instance': [argv: string[], event: CancelableEvent];
  /** The system has handed over an address with the program's own scheme (macOS). */
  'open-url': [address: string];
}

export interface ShellFacts {
  readonly platform: NodeJS.Platform;
  readonly version: string;
  /** The folder in which the program is installed. */
  readonly appPath: string;
  readonly userData: string;
  /** The file that starts the whole program. Desktop entries and login items name it. */
  readonly executable: string;
  readonly packaged: boolean;
  readonly resourcesPath: string;
}

/**
 * What the present platform and desktop can do. Ask for it here instead of testing the platform's name; the
 * page reads it in `utils.capabilities`.
 */
export interface ShellCapabilities {
  /** The window has no system frame, so the page draws its title bar and buttons. */
  readonly frameless: boolean;
}

/** There is no screen on which a window could open, or no longer one. */
export class NoDisplayError extends Error {}

export class CancelableEvent {
  defaultPrevented = false;
  preventDefault(): void {
    this.defaultPrevented = true;
  }
}

/**
 * A window's place in the screen's own pixels. For a maximised window, it is the place to which it returns.
 */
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
  /** The place of the last run's window. It is ignored if its screen is no longer there. */
  place?: WindowPlace | undefined;
  frame: boolean;
  /** The look of the empty window until its page is drawn. Without it, the window follows the desktop. */
  look?: 'light' | 'dark';
  /** The position of the system's three buttons in a hidden title bar (macOS). */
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
  /** Hides the window. Its page goes on running. */
  hide(): void;
  focus(): void;
  /** Marks the window in the taskbar, without giving it the keys. */
  callAttention(): void;
  /** Asks the window to close, as its close button does. */
  close(): void;
  /** Opens another site in a view over this window's page. It loads, but stays hidden until it is shown. */
  createView(options: ViewOptions): Promise<ShellView>;
}

export interface ViewOptions {
  address: string;
  /** Without bounds, the view covers the whole page. */
  bounds?: ViewBounds;
  /** Makes the view's connections. It has no other way to the network. */
  dial: Dial;
}

/**
 * Opens a connection that is ready for the first byte. With `isSecure`, TLS is established and the
 * certificate has been checked.
 */
export type Dial = (target: { host: string; port: number; isSecure: boolean }) => Promise<Duplex>;

/** A rectangle in the window, in the pixels of its page. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface ViewEvents {
  /** The site has gone to another page. */
  moved: [address: string];
  /** The site has opened another window, which has become a view of its own. Both share their stored data. */
  opened: [view: ShellView];
  /** The site sends a file. The event comes repeatedly, until the file is saved or the download has ended. */
  download: [ConsoleDownload];
  /** The desktop was about to close the site's window, but the site has unsaved data, so the window stays. */
  'close-held': [];
  /** The site has the keys now. */
  entered: [];
  /**
   * The person has left the site by the Tab key, towards the element after it in the window, or the one
   * before it (`isBack`).
   */
  left: [isBack: boolean];
}

/**
 * Another site, shown in the program's window. It knows nothing of the program, and its stored data is
 * deleted when it closes.
 */
export interface ShellView extends EventEmitter<ViewEvents> {
  /**
   * Resolves when the view has closed, even if the person closed it by the desktop and not in the program.
   */
  readonly closed: Promise<void>;
  /** Shows the view in its last place. */
  show(): void;
  /** Hides the view. The site goes on running. */
  hide(): void;
  /** Gives the view the keys. */
  focus(): void;
  setBounds(bounds: ViewBounds): void;
  reload(ignoreCache: boolean): void;
  /** A picture of what the site shows now, as a data URL. */
  picture(): Promise<string>;
  /** Whether the site would ask before it is left. A site that hangs counts as having nothing unsaved. */
  hasUnsaved(): Promise<boolean>;
  /** Closes the view without asking the site. */
  destroy(): Promise<void>;
}

export interface WindowEvents {
  /** The window was moved or resized, and has come to rest. */
  place: [WindowPlace];
  /** The window is about to close, whether the page, the window manager or a quit has asked for it. */
  close: [event: CancelableEvent];
  closed: [];
  /** The window was maximised, by the program or by the system. */
  maximize: [];
  unmaximize: [];
}

/** The page of a window. */
export interface ShellContents extends EventEmitter<ContentsEvents> {
  /** Unique within a process, even after the window has closed. */
  readonly id: number;
  /**
   * The main document. Each new document has another object; it stays the same when the address changes
   * within a document.
   */
  readonly mainFrame: ShellFrame;
  isDestroyed(): boolean;
  /** Resolves when the page has loaded. If the window couldn't open, this can be called again. */
  load(address: string): Promise<void>;
  reload(): void;
  /**
   * If the page doesn't answer within seconds, ends it as if it had crashed, and loads it anew. True when
   * that was done.
   */
  replaceIfHung(): Promise<boolean>;
  toggleDeveloperTools(): void;
  /** Sends an event to the current document. Without one, the event is dropped. */
  send(channel: string, payload: unknown): void;
}

export interface ShellFrame {
  readonly url: string;
}

export interface ContentsEvents {
  /** The last document has been left. Comes after the page has agreed to that. */
  'navigation-started': [details: { mainFrame: boolean; sameDocument: boolean }];
  /** A new main document is in place. Its calls come only after this. */
  committed: [address: string];
  'navigated-in-page': [address: string];
  'renderer-gone': [];
  destroyed: [];
  /** The page has refused a close, a quit or a reload, and that is final. */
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
  /** The id of the page that sent the request, as the shell knows it. */
  contentsId: number | null;
  resourceType: string;
}

export interface SchemeHooks {
  /** False cancels the request before it starts. */
  beforeRequest(request: SchemeRequest): boolean;
  /** Returns the headers to send, or null to cancel the request. */
  beforeHeaders(request: SchemeRequest): Record<string, string> | null;
  /**
   * Answers the requests that both hooks have approved, and those that don't pass through them, such as a
   * worker's.
   */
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
  /** A standard action of the system, or a line between two items. */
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
  /** Extensions without the dot; `*` stands for every file. */
  extensions: string[];
}

export interface OpenDialog {
  title: string;
  /** Lets the person choose folders instead of files. */
  folders?: boolean;
  several?: boolean;
  filters?: FileFilter[];
  /** The folder that the dialog shows first, which must exist. Without it, the system decides. */
  startFolder?: string;
}

export interface SaveDialog {
  title?: string;
  /** A suggested name, or an absolute path that also sets the folder that is shown first. */
  defaultPath: string;
  filters?: FileFilter[];
}

export interface ShellClipboard {
  /** The names of the formats that the clipboard offers now, as the system writes them. */
  formats(): Promise<string[]>;
  readBytes(format: string): Promise<Buffer>;
  readText(format: string): Promise<string>;
  /**
   * A number that changes whenever something is copied; undefined, or the method is missing, where the system
   * doesn't tell.
   */
  takenAt?(): Promise<number | undefined>;
  /** Replaces the clipboard's whole content. Missing on platforms where that isn't possible. */
  write?(format: string, content: Buffer): Promise<void>;
  /** Available wherever `write` is. */
  clear?(): Promise<void>;
}
