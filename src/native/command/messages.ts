import type { NodeIdentity } from '../operations';

export interface CommandRequest {
  executable: string;
  args: readonly string[];
  /** What the command finds at descriptor 3. Never on Windows. */
  script?: string | undefined;
  /** All of it: nothing of the helper's own is added. */
  environment: Record<string, string>;
  /** The command starts in exactly this folder, or not at all. */
  folder: NodeIdentity & { path: string };
  /**
   * Who ends what the command leaves behind. Only Linux gives the helper those whose parent has died; elsewhere the
   * program follows the session from outside.
   */
  supervision: 'helper' | 'program';
  /** Of each output that is longer, the middle may be dropped, so that it holds nobody up. Without it all is told. */
  keptBytes?: number | undefined;
}

/** Process id to start, as `OwnedProcesses` keeps them. */
export type ListedProcess = [pid: number, started: string];

export interface PrintedNews {
  stream: 'stdout' | 'stderr';
  /** Base64, since a read may end in the middle of a character. */
  bytes: string;
  /** Present where a part was dropped ahead of it, which held so many ends of lines. */
  missingLines?: number;
}

export type CommandNews =
  | PrintedNews
  /** The helper and all that the command has running, for who has to end it should the helper die. */
  | { processes: ListedProcess[] }
  /** The command has ended by itself, and these would have run on. */
  | { left: string[] }
  /** Something of the command can't be ended. The answer comes when it has gone by itself. */
  | { unfinished: true };

export interface CommandEnd {
  /** Null when the command didn't end by itself, or never started. */
  exitCode: number | null;
}
