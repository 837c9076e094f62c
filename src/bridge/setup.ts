import type { ShellCapabilities } from '../shell/types';

/** What the main process tells the page's bridge when it installs it. */
export interface BridgeSetup {
  /** Only documents of this origin get the program's objects. */
  origin: string;
  platform: string;
  capabilities: ShellCapabilities;
  /** Page object name to its channel prefix and operations. */
  services: Record<string, { service: string; operations: string[] }>;
  /** Keys that the program acts on when the page has no use for them. */
  accelerators: string[];
}

/**
 * The function through which a document speaks before it has a connection. The bridge takes it out
 * of the global scope at once.
 */
export const BINDING = '__kvBridge';
/** Asks for the document's connection. */
export const ASK_FOR_CONNECTION = 'connect';
/** Reports that the bridge has held a close back. */
export const CLOSE_HELD = 'close-held';

/**
 * By this a site's guard says that the person leaves it by key, "on" to what follows in the window or "back" to what
 * comes before, or that it has the keys.
 */
export const SITE_BINDING = '__kvSite';
export const SITE_ENTERED = 'entered';

/** What the main process calls in the document; none of it is meant for the page. */
export const CONNECT = '__kvConnect';
export const LET_CLOSE = '__kvLetClose';
/** Where `getPathForFile` leaves the file that the main process is to look at. */
export const FILE_SLOT = '__kvFile';

/** Calls of the bridge itself, answered by the shell. */
export const SHELL_CHANNELS = {
  filePath: 'shell:file-path',
  openUrl: 'shell:open-url',
  accelerator: 'shell:accelerator',
  grip: 'shell:grip',
  paste: 'shell:paste',
  toggleMaximize: 'shell:toggle-maximize',
} as const;
