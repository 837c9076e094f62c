import type { ShellCapabilities } from '../shell/types';

/** What the main process tells the page's bridge when it installs it. */
export interface BridgeSetup {
  /** Only documents of this origin get the program's objects. */
  origin: string;
  platform: string;
  capabilities: ShellCapabilities;
  /** Page object name to its channel prefix and operations. */
  services: Record<string, { service: string; operations: string[] }>;
  /** The function through which a document asks for its connection. */
  binding: string;
}

/** The name under which the main process finds the waiting document's `connect`. */
export const CONNECT = '__connect';
/** Where `getPathForFile` leaves the file that the main process is to look at. */
export const FILE_SLOT = '__file';

/** Calls of the bridge itself, answered by the shell. */
export const SHELL_CHANNELS = { filePath: 'shell:file-path', openUrl: 'shell:open-url' } as const;
