/** What a run of a program for the agent on this machine takes and gives. */
import { LocalAgentContextError } from '../../policy/local_errors';
import type { CommandOutput } from './command_output';
import type { ProcessEnvironment } from './process_environment';

export interface NativeRunOptions {
  /** The program's absolute path. */
  executable: string;
  args: readonly string[];
  /** Text that the program can read from descriptor 3. */
  script?: string | undefined;
  cwd: string;
  environment: ProcessEnvironment;
  signal: AbortSignal;
  /** Called before the program starts: it stays unstarted when this throws. */
  assertCurrent: () => void;
  /** Without a time limit, only the signal ends the program. */
  timeoutMs?: number;
  /** Most characters of both outputs together. The program is ended when it prints more. */
  maxOutputChars: number;
  maxOutputBytes?: number;
  /** Refuse output that isn't UTF-8, instead of putting a mark in its place. */
  strictUtf8?: boolean;
  onOutput?: (stream: 'stdout' | 'stderr', text: string) => void;
  /** Takes the output instead, without the limits above: the program goes on, however much it prints. */
  output?: CommandOutput;
}

/** Takes all that a program prints. */
export interface RunOutput {
  /** Whether more output is still of use. When it isn't, there is no point in letting the program go on. */
  readonly isOpen: boolean;
  add(stream: 'stdout' | 'stderr', bytes: Buffer, missingLines?: number): void;
  /** Called when no more output comes. */
  finish(): void;
  take(): ToldOutput;
}

export interface ToldOutput {
  stdout: string;
  stderr: string;
  truncated: boolean;
  /** True when some of the output wasn't UTF-8. Then none of it is given. */
  outputInvalid: boolean;
}

export interface NativeProcessResult extends ToldOutput {
  status: 'completed' | 'failed' | 'cancelled' | 'timed_out';
  /** Null when the program didn't end by itself. */
  exitCode: number | null;
  durationMs: number;
  /** Command lines of the processes that the program had left running. They were ended, too. */
  endedInBackground?: string[];
}

/** Settles when the program and all that it has started are gone; else it fails with `UnfinishedNativeRun`. */
export type NativeRunner = (options: NativeRunOptions) => Promise<NativeProcessResult>;

/**
 * Something of the program may still be at work. The place that is held for it is given back when `gone`
 * resolves.
 */
export class UnfinishedNativeRun extends LocalAgentContextError {
  constructor(readonly gone: Promise<void>) {
    super('LOCAL_AGENT_RESULT_UNKNOWN');
  }
}
