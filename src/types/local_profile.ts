import type { Platform as LocalPlatform } from './platform';

export type { LocalPlatform };
export type LocalShell = 'powershell' | 'cmd' | 'posix' | 'custom' | 'wsl';

/** How a person has set up one shell of this machine. */
export interface LocalProfile {
  name: string;
  platform: LocalPlatform;
  shell: LocalShell;
  executable: string;
  args: string[];
  /** Null is the home folder; inside a WSL distribution it is a Linux path. */
  directory: string | null;
  environment: 'inherit' | 'allowlist' | 'minimal';
  /** Names of environment variables, never their values. */
  allowlist: string[];
  enabled: boolean;
  /** Present for "wsl" only. */
  distribution?: string;
}

export interface StoredLocalProfile extends LocalProfile {
  id: string;
  source: 'detected' | 'custom';
}

/** What the device's document keeps under `localTerminal`. */
export interface LocalTerminalState {
  schemaVersion: 1;
  deviceId: string;
  profiles: StoredLocalProfile[];
  /** Need not name a profile that is still there. */
  defaultProfileId: string | null;
}
