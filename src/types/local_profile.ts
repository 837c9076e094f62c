import type { Platform as LocalPlatform } from './platform';

export type { LocalPlatform };
export type LocalShell = 'powershell' | 'cmd' | 'posix' | 'custom' | 'wsl';

/** The settings for a shell of this machine. */
export interface LocalProfile {
  name: string;
  platform: LocalPlatform;
  shell: LocalShell;
  executable: string;
  args: string[];
  /**
   * The folder in which the shell starts; null is the home folder. For a WSL distribution it is a Linux path.
   */
  directory: string | null;
  environment: 'inherit' | 'allowlist' | 'minimal';
  /** Names of environment variables, never their values. */
  allowlist: string[];
  enabled: boolean;
  /** The name of the WSL distribution; set only for the shell "wsl". */
  distribution?: string;
}

export interface StoredLocalProfile extends LocalProfile {
  id: string;
  source: 'detected' | 'custom';
}

/** The part `localTerminal` of the document that stores this device's state. */
export interface LocalTerminalState {
  schemaVersion: 1;
  deviceId: string;
  profiles: StoredLocalProfile[];
  /** The profile with this id may have been deleted since. */
  defaultProfileId: string | null;
}
