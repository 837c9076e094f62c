/** What the pieces of a local terminal hand to each other within the main process. */
import type { LocalPlatform } from '../../../types/local_profile';

/** All that is needed to start one terminal's program, checked for this start alone. */
export interface LocalTerminalLaunch {
  executable: string;
  args: string[];
  /** The program's working folder on this machine; for WSL it is the system's own. */
  hostDirectory: string;
  /** Where the shell starts; for WSL it lies inside the distribution. */
  initialDirectory: string;
  /** The program's whole environment. */
  environment: Record<string, string>;
  platform: LocalPlatform;
}

export interface Disposable {
  dispose(): void;
}

export interface LocalTerminalExit {
  exitCode: number | null;
  signal: number | null;
  /** All that was printed has been delivered, also when the terminal was paused. */
  outputRead: boolean;
}

/** A running pseudo-terminal. */
export interface LocalTerminalPty {
  /** The shell's folder, or null while it can't be told for certain. Absent on Windows. */
  readCwd?(): Promise<string | null>;
  /** Whether the shell waits for a command. Costs a process, so it is for somebody who waits for the answer. */
  isIdle?(): Promise<boolean>;
  /** Whoever has it takes several lines as text, where a shell would run each at once. */
  takesLinesAsText?(): Promise<boolean>;
  onData(listener: (text: string) => void): Disposable;
  /** Comes once, when the terminal is known to have ended: on Linux and macOS its shell, on Windows its console. */
  onExit(listener: (exit: LocalTerminalExit) => void): Disposable;
  onError(listener: (error: unknown) => void): Disposable;
  write(text: string): void;
  resize(cols: number, rows: number): void;
  pause(): void;
  resume(): void;
  /** Hangs up, and with force ends a shell that doesn't heed it. May deliver output and exit before it returns. */
  kill(force: boolean, discardOutput?: boolean): void;
}
