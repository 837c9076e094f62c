/** A server's web console as the person enters it. */
export interface PanelFields {
  title: string;
  /** The connection key, which holds the panel's address and its token. */
  secretKey: string;
  /** Replaces the address in the connection key. */
  url?: string;
  /** Empty when the panel is in no group. */
  groupId: string;
  /** The id of the saved proxy that leads to the panel; empty for none. */
  proxyId: string;
}

export interface SavedPanel {
  id: string;
  createdTime: string;
  updatedTime: string;
  title: string;
  url: string;
  secretKey: string;
  token: string;
  groupId: string;
  proxyId: string;
  sort: number;
}

export interface PanelList {
  panels: SavedPanel[];
  /** The number of panels on all pages of the list. */
  total: number;
}

export interface PanelGroup {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  sort: number;
}

/** The result for one panel of an imported file. */
export interface ImportedPanel {
  title: string;
  url: string;
  /** True when the panel was added. */
  status: boolean;
  /** Why the panel was not added. */
  message: string;
  /** True for a proxy or group that was saved before and holds other values now. It has no address. */
  isReplaced?: boolean;
}

export type PanelErrorCode =
  | 'PANEL_REQUEST_FAILED'
  /**
   * The panel accepts only known addresses, and this machine's isn't one of them. Binding the address helps.
   */
  | 'PANEL_IP_NOT_BOUND'
  /**
   * Another server may have taken the panel's place. Nothing was sent to it. Ask the person, then call
   * `panel.rebind(id, true)`.
   */
  | 'PANEL_CERTIFICATE_CHANGED'
  | 'PANEL_INVALID_CREDENTIALS'
  | 'PANEL_INVALID_URL'
  | 'PANEL_INVALID_RESPONSE'
  | 'PANEL_REQUEST_TIMEOUT';

/** Figures as the panel sends them; any of them may be missing. Sizes are in GB. */
export interface PanelFigures {
  cpu?: { usedPct?: number; cores?: number; GHz?: number };
  mem?: { used?: number; total?: number; usedPct?: number };
  disk?: { used?: number; total?: number; usedPct?: number };
  network?: { txBytes?: number; rxBytes?: number };
  loads?: number[];
  /** `runtime` is in days. */
  sys?: { platform?: string; platformVersion?: string; kernel?: string; runtime?: number; publicIp?: string };
}

/** The last answer of a panel. */
export type PanelLoads =
  | { id: string; status: 'success'; data?: PanelFigures; message: string }
  | { id: string; status: 'error'; message: string; code: PanelErrorCode };

/** The place of an open console in the window, in the page's own pixels. */
export interface ConsoleBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A download from a console's page, while it runs and after it has ended. */
export interface ConsoleDownload {
  id: string;
  /** The file's name, as the site gives it. */
  name: string;
  state: 'running' | 'saved' | 'ended';
  received: number;
  /** 0 when the site doesn't tell the size. */
  total: number;
}

/** An event of an open console that the program didn't cause itself. */
export type ConsoleEvent =
  | { type: 'closed'; key: string }
  /** A page of the console `from` has opened another one. */
  | { type: 'opened'; key: string; from: string }
  | { type: 'moved'; key: string; address: string }
  | { type: 'download'; key: string; download: ConsoleDownload }
  /**
   * The console was asked to close by other means than the program's, such as a key of the desktop, but its
   * pages hold unsaved data.
   */
  | { type: 'close-held'; key: string }
  /** The console has the keys now. */
  | { type: 'entered'; key: string }
  /**
   * The person has left the console by the Tab key, towards the element after it in the window, or the one
   * before it (`isBack`).
   */
  | { type: 'left'; key: string; isBack: boolean };

export interface OpenedPanel {
  id: string;
  /** The id of the open console. */
  key: string;
  url: string;
}
