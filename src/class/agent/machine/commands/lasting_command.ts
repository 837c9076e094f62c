import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LeftOperation } from '../../tools/local_execution';
import { CommandOutput } from './command_output';
import {
  type NativeProcessResult,
  type NativeRunOptions,
  type ToldOutput,
  UnfinishedNativeRun,
} from './native_run';

export type CommandRun = (
  caller: Required<Pick<NativeRunOptions, 'signal' | 'output'>>,
) => Promise<NativeProcessResult>;

/** What is reported of a command that still runs. */
export interface CommandAtWork extends Pick<ToldOutput, 'stdout' | 'stderr' | 'truncated'> {
  status: 'running';
  left: LastingCommand;
}

/** For this long after a command has ended, its task can ask for the rest of the output. */
const LAST_WORDS_MS = 60 * 60_000;

/** Commands that nobody is waiting for. No two ever have the same number. */
const commands = new Map<number, LastingCommand>();
let lastNumber = 0;

/**
 * A command that goes on after its time limit, which only ends the wait for it. It runs until it is over or
 * its task is.
 */
export class LastingCommand implements LeftOperation {
  readonly number = ++lastNumber;
  private readonly stopping = new AbortController();
  private readonly output: CommandOutput;
  private readonly result: Promise<NativeProcessResult>;

  constructor(
    readonly runId: string,
    run: CommandRun,
    maxOutputChars: number,
  ) {
    this.output = new CommandOutput(maxOutputChars);
    this.result = run({ signal: this.stopping.signal, output: this.output });
    // A failure reaches those who call `waitFor`.
    this.result.catch(() => {});
  }

  readonly cancel = (): void => this.stopping.abort();

  get settled(): LeftOperation['settled'] {
    return this.result.then(({ status }) =>
      status === 'completed' || status === 'cancelled' ? status : 'failed',
    );
  }

  /** During the wait, `signal` stops the command. */
  async waitFor(limitMs: number, signal: AbortSignal): Promise<NativeProcessResult | CommandAtWork> {
    signal.addEventListener('abort', this.cancel);
    if (signal.aborted) this.cancel();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => resolve(undefined), limitMs).unref();
    });
    commands.delete(this.number);
    try {
      const result = await Promise.race([this.result, late]);
      if (result) return result;
      commands.set(this.number, this);
      const { stdout, stderr, truncated } = this.output.take();
      return { status: 'running', stdout, stderr, truncated, left: this };
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', this.cancel);
    }
  }

  /** Calls back once nothing of the command is left. When nobody can confirm that, it never calls back. */
  whenGone(callback: () => void): void {
    const forget = () => this.forget(callback);
    this.result.then(forget, (error) => {
      if (error instanceof UnfinishedNativeRun) void error.gone.then(forget);
      // The command was never started.
      else if (error instanceof LocalAgentContextError) forget();
    });
  }

  private forget(callback: () => void): void {
    callback();
    setTimeout(() => commands.delete(this.number), LAST_WORDS_MS).unref();
  }
}

/** Finds a command by its number. Only its own task may wait for it. */
export function requireLasting(runId: string, number: number): LastingCommand {
  const command = commands.get(number);
  if (command?.runId !== runId) throw new Refusal(say('AGENT_NO_SUCH_COMMAND', { number }));
  return command;
}

/** The commands of a task that nobody is waiting for, and whose end it hasn't been told. */
export const unfinishedCommands = (runId: string): number[] =>
  [...commands.values()].filter((command) => command.runId === runId).map(({ number }) => number);
