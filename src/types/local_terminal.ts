/** Messages between the page and the main process about local shells and terminals. */
import type { LocalErrorCode } from './local_error_code';
import type { LocalPlatform, LocalProfile, LocalShell, StoredLocalProfile } from './local_profile';
import type { LocalWslDiscovery } from './local_wsl';

export type LocalProfileAvailability =
  { status: 'available' } | { status: 'unavailable'; code: LocalErrorCode };

export interface LocalTerminalProfileEntry extends StoredLocalProfile {
  isDefault: boolean;
  availability: LocalProfileAvailability;
}

export interface LocalTerminalProfileList {
  deviceId: string;
  /** "local:" and the device id. */
  resourceId: string;
  platform: LocalPlatform;
  profiles: LocalTerminalProfileEntry[];
  defaultProfileId: string | null;
  wsl: LocalWslDiscovery;
}

export interface LocalTerminalProfileParams {
  profile: LocalProfile;
  setAsDefault: boolean;
}

export interface LocalTerminalStartParams {
  /** A new UUID for each terminal. A repeated request with the same id gives the same terminal. */
  requestId: string;
  /** Null stands for the default profile. */
  profileId: string | null;
  /** Null stands for the profile's own folder. */
  workingDirectory: string | null;
  rows: number;
  cols: number;
}

export type LocalTerminalState = 'opening' | 'running' | 'exited' | 'stopped' | 'error';

/** The state of a terminal at one moment. */
export interface LocalTerminalSnapshot {
  deviceId: string;
  resourceId: string;
  sessionId: string;
  requestId: string;
  profileId: string;
  shell: LocalShell;
  /** Set only for the shell "wsl". */
  distribution: string | null;
  state: LocalTerminalState;
  /** Where the shell started, which says nothing about where it is now. */
  initialDirectory: string;
  /** The folder that the shell is in now, as the system tells it; null when it is unknown. */
  cwd: string | null;
  cwdSource: 'process' | 'unavailable';
  homeDirectory: string | null;
  rows: number;
  cols: number;
  createdAt: number;
  endedAt: number | null;
  /** The number of the last event that was sent; 0 before the first. */
  sequence: number;
}

export interface LocalTerminalDisconnectParams {
  /** A start that has no session id yet is cancelled by its request's id. */
  target: { sessionId: string } | { requestId: string };
  force: boolean;
  /** Sends no further output, for a terminal that nobody looks at. */
  discardOutput?: boolean;
}

export type LocalTerminalEventDetail =
  | { type: 'status'; state: 'opening' | 'running' }
  /** At most 64 KiB of output, never cut within a character. The page acknowledges it once it is drawn. */
  | { type: 'data'; data: string }
  /** The last output and its terminal size, for a page that takes over the terminal. */
  | { type: 'replay'; data: string; rows: number; cols: number }
  | { type: 'cwd'; cwd: string | null; cwdSource: 'process' | 'unavailable'; distribution: string | null }
  | { type: 'error'; code: LocalErrorCode; error: string }
  | {
      type: 'exit';
      state: 'exited' | 'stopped' | 'error';
      exitCode: number | null;
      signal: number | null;
      endedAt: number;
      /** False when output was dropped, or may have been. */
      outputComplete: boolean;
    };

/** An event of a session. `sequence` counts all its events from 1, without gaps. */
export type LocalTerminalEvent = LocalTerminalEventDetail & {
  deviceId: string;
  sessionId: string;
  requestId: string;
  sequence: number;
  timestamp: number;
};
