import type { ShellCapabilities } from '../shell/types';

/** What the main process passes to the page's bridge when it installs it. */
export interface BridgeSetup {
  /** Only documents with this origin get the program's objects. */
  origin: string;
  platform: string;
  capabilities: ShellCapabilities;
  /** For each object of the page, its channel prefix and its operations. */
  services: Record<string, { service: string; operations: string[] }>;
  /** Keys that the program handles if the page doesn't. */
  accelerators: string[];
}

/**
 * The function by which a document calls the main process before it has a connection. The bridge removes it
 * from the global scope at once.
 */
export const BINDING = '__kvBridge';
/** Asks for a connection for the document. */
export const ASK_FOR_CONNECTION = 'connect';
/** Reports that the bridge has held a close back. */
export const CLOSE_HELD = 'close-held';

/**
 * The function by which a site's guard reports that the person leaves the site by key, or that the site has
 * got the focus. "on" leads to what follows in the window, "back" to what comes before.
 */
export const SITE_BINDING = '__kvSite';
export const SITE_ENTERED = 'entered';

/** Functions that the main process calls in the document. The page doesn't use them. */
export const CONNECT = '__kvConnect';
export const LET_CLOSE = '__kvLetClose';
/** The place where `getPathForFile` puts the file that the main process has to look at. */
export const FILE_SLOT = '__kvFile';

/** Calls that the bridge itself makes. The shell answers them. */
export const SHELL_CHANNELS = {
  filePath: 'shell:file-path',
  openUrl: 'shell:open-url',
  accelerator: 'shell:accelerator',
  grip: 'shell:grip',
  paste: 'shell:paste',
  toggleMaximize: 'shell:toggle-maximize',
} as const;
