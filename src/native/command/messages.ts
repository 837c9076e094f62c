import type { NodeIdentity } from '../operations';

export interface CommandRequest {
  executable: string;
  args: readonly string[];
  /** Text that the command can read from descriptor 3. Never used on Windows. */
  script?: string | undefined;
  /** All variables of the command: none of the helper's own are added. */
  environment: Record<string, string>;
  /** The command starts in exactly this folder, or not at all. */
  folder: NodeIdentity & { path: string };
  /**
   * Who ends what the command leaves behind. Only on Linux does the helper get the processes whose parent has
   * died. Elsewhere the program follows the session from outside.
   */
  supervision: 'helper' | 'program';
  /**
   * When an output is longer than this, its middle may be dropped, so that it holds nobody up. Without a
   * value, all output is told.
   */
  keptBytes?: number | undefined;
}

/** The id of a process and when it started, as `OwnedProcesses` keeps them. */
export type ListedProcess = [pid: number, started: string];

export interface PrintedNews {
  stream: 'stdout' | 'stderr';
  /** Base64, since a read may end in the middle of a character. */
  bytes: string;
  /** Present when a part was dropped right before these bytes: the number of line ends in it. */
  missingLines?: number;
}

export type CommandNews =
  | PrintedNews
  /** The helper and all processes of the command, so that the program can end them should the helper die. */
  | { processes: ListedProcess[] }
  /** The command has ended by itself. These are the command lines of processes that would have run on. */
  | { left: string[] }
  /** Something of the command can't be ended. The answer comes when it has gone by itself. */
  | { unfinished: true };

export interface CommandEnd {
  /** Null when the command didn't end by itself, or never started. */
  exitCode: number | null;
}
