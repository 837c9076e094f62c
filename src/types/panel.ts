/** A panel server as people enter it. */
export interface PanelFields {
  title: string;
  /** The connection key, which holds the panel's address and its token. */
  secretKey: string;
  /** Takes the place of the key's address. */
  url?: string;
  /** Empty for none. */
  groupId: string;
  /** The saved proxy that leads to the panel; empty for none. */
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
  /** Of all pages. */
  total: number;
}

export interface PanelGroup {
  id: string;
  createdTime: string;
  updatedTime: string;
  name: string;
  sort: number;
}

/** What became of one panel of a file. */
export interface ImportedPanel {
  title: string;
  url: string;
  /** True when it was added. */
  status: boolean;
  /** Why it was not. */
  message: string;
}

export type PanelErrorCode =
  | 'PANEL_REQUEST_FAILED'
  /** The panel lets only known addresses in, and this machine's is not one of them: binding helps. */
  | 'PANEL_IP_NOT_BOUND'
  /**
   * Another server may stand in the panel's place. Nothing has been sent to it; ask the person, then call
   * `panel.rebind(id, true)`.
   */
  | 'PANEL_CERTIFICATE_CHANGED'
  | 'PANEL_INVALID_CREDENTIALS'
  | 'PANEL_INVALID_URL'
  | 'PANEL_INVALID_RESPONSE'
  | 'PANEL_REQUEST_TIMEOUT';

/** As the panel sends them; any of them may be missing. Sizes are in GB. */
export interface PanelFigures {
  cpu?: { usedPct?: number; cores?: number; GHz?: number };
  mem?: { used?: number; total?: number; usedPct?: number };
  disk?: { used?: number; total?: number; usedPct?: number };
  network?: { txBytes?: number; rxBytes?: number };
  loads?: number[];
  /** `runtime` is in days. */
  sys?: { platform?: string; platformVersion?: string; kernel?: string; runtime?: number; publicIp?: string };
}

/** What a panel has answered last. */
export type PanelLoads =
  | { id: string; status: 'success'; data?: PanelFigures; message: string }
  | { id: string; status: 'error'; message: string; code: PanelErrorCode };

/** Where a console lies in the window, in the page's own pixels. */
export interface ConsoleBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** A file that a console's page hands over, while it comes and once it has ended. */
export interface ConsoleDownload {
  id: string;
  /** Of the file, as the site calls it. */
  name: string;
  state: 'running' | 'saved' | 'ended';
  received: number;
  /** Zero when the site doesn't tell. */
  total: number;
}

/** What happens to an open console by itself, or by what the person does in it. */
export type ConsoleEvent =
  | { type: 'closed'; key: string }
  /** The pages of the console `from` have opened a further one. */
  | { type: 'opened'; key: string; from: string }
  | { type: 'moved'; key: string; address: string }
  | { type: 'download'; key: string; download: ConsoleDownload }
  /** Somebody wants it closed past the program, as by a key of the desktop, and its pages hold something unsaved. */
  | { type: 'close-held'; key: string }
  /** It has the keys now. */
  | { type: 'entered'; key: string }
  /** By key, for what follows in the window or for what comes before. */
  | { type: 'left'; key: string; isBack: boolean };

export interface OpenedPanel {
  id: string;
  /** Names the console from now on. */
  key: string;
  url: string;
}
