/** What the parts of a local terminal hand to each other within the main process. */
import type { LocalPlatform } from '../../../types/local_profile';

/** Everything that is needed to start one terminal's program, checked for this start only. */
export interface LocalTerminalLaunch {
  executable: string;
  args: string[];
  /** The program's working folder on this machine. For WSL it is the system's own folder. */
  hostDirectory: string;
  /** The folder in which the shell starts. For WSL it is inside the distribution. */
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
  /** True if all printed text has been delivered, even if the terminal was paused. */
  outputRead: boolean;
}

/** A running pseudo-terminal. */
export interface LocalTerminalPty {
  /** The shell's current folder, or null while it isn't certain. Missing on Windows. */
  readCwd?(): Promise<string | null>;
  /**
   * Whether the shell waits for a command. This starts a process, so ask only when somebody waits for the
   * answer.
   */
  isIdle?(): Promise<boolean>;
  /**
   * Whether the program in the foreground takes several pasted lines as text, where a shell would run each at
   * once.
   */
  takesLinesAsText?(): Promise<boolean>;
  /** The names of the programs that would end with the terminal, where the system tells them. */
  findPrograms?(): Promise<string[]>;
  onData(listener: (text: string) => void): Disposable;
  /**
   * Called once, when the end of the terminal is confirmed: on Linux and macOS that of its shell, on Windows
   * that of its console.
   */
  onExit(listener: (exit: LocalTerminalExit) => void): Disposable;
  onError(listener: (error: unknown) => void): Disposable;
  write(text: string): void;
  resize(cols: number, rows: number): void;
  pause(): void;
  resume(): void;
  /**
   * Hangs up. With `force` also ends a shell that ignores that. May deliver output and the exit before it
   * returns.
   */
  kill(force: boolean, discardOutput?: boolean): void;
}
