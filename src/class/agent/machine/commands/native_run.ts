/** What whoever runs programs for the agent on this machine takes and gives. */
import { LocalAgentContextError } from '../../policy/local_errors';
import type { CommandOutput } from './command_output';
import type { ProcessEnvironment } from './process_environment';

export interface NativeRunOptions {
  /** The program's absolute path. */
  executable: string;
  args: readonly string[];
  /** What the program finds at descriptor 3. */
  script?: string | undefined;
  cwd: string;
  environment: ProcessEnvironment;
  signal: AbortSignal;
  /** Called before the program starts: it stays unstarted when this throws. */
  assertCurrent: () => void;
  /** Without one, only the signal ends it. */
  timeoutMs?: number;
  /** For both outputs together. The program is ended when it prints more. */
  maxOutputChars: number;
  maxOutputBytes?: number;
  /** Refuse what is no UTF-8, instead of marking the place. */
  strictUtf8?: boolean;
  onOutput?: (stream: 'stdout' | 'stderr', text: string) => void;
  /** Takes what is printed in place of all that: the program goes on, however much that is. */
  output?: CommandOutput;
}

/** What becomes of all that a program prints. */
export interface RunOutput {
  /** Whether more of it counts. When it doesn't, there is no point in letting the program go on. */
  readonly isOpen: boolean;
  add(stream: 'stdout' | 'stderr', bytes: Buffer, missingLines?: number): void;
  /** Nothing more comes. */
  finish(): void;
  take(): ToldOutput;
}

export interface ToldOutput {
  stdout: string;
  stderr: string;
  truncated: boolean;
  /** Some of it was no UTF-8, so that none is given. */
  outputInvalid: boolean;
}

export interface NativeProcessResult extends ToldOutput {
  status: 'completed' | 'failed' | 'cancelled' | 'timed_out';
  /** Null when the program didn't end by itself. */
  exitCode: number | null;
  durationMs: number;
  /** What the program has left running, by its command lines: it was ended, too. */
  endedInBackground?: string[];
}

/** Settles when the program and all that it has started are gone; else it fails with `UnfinishedNativeRun`. */
export type NativeRunner = (options: NativeRunOptions) => Promise<NativeProcessResult>;

/** Something of the program may still be at work. Whoever holds a place for it gives that back when it is `gone`. */
export class UnfinishedNativeRun extends LocalAgentContextError {
  constructor(readonly gone: Promise<void>) {
    super('LOCAL_AGENT_RESULT_UNKNOWN');
  }
}
