/** Runs programs for the agent, each until nothing that came from it is left. */
import { stat } from 'node:fs/promises';
import { untilAborted } from '../../../../common/until_aborted';
import { withDeadline } from '../../../../local/deadline';
import type { CommandRequest } from '../../../../native/command/messages';
import { type NativeHelper, nativeHelper } from '../../../process/native_helper';
import type { NativeProcess } from '../../../process/native_process';
import {
  type CommandCaller,
  runSupervisedCommand,
  UnfinishedCommand,
} from '../../../process/supervised_command';
import { LocalAgentContextError } from '../../policy/local_errors';
import {
  type NativeProcessResult,
  type NativeRunner,
  type NativeRunOptions,
  type RunOutput,
  UnfinishedNativeRun,
} from './native_run';
import { ProgramOutput } from './program_output';

const MAX_TIMEOUT_MS = 120_000;
const MAX_OUTPUT_CHARS = 1_048_576;
const MAX_OUTPUT_BYTES = 4_194_304;
/** Most processes to name when a command has left some running. */
const MOST_LEFT = 10;
const MAX_LINE_CHARS = 200;
/** Time limit for one look at the folder, which can be on a dead network drive. */
const LOOK_MS = 5000;

interface RunnerHost {
  helper: Pick<NativeHelper, 'take' | 'giveBack'>;
  supervision: CommandRequest['supervision'];
}

const thisHost: RunnerHost = {
  helper: nativeHelper,
  supervision: process.platform === 'darwin' ? 'program' : 'helper',
};

export const runLocalNativeProcess = nativeRunnerOn(thisHost);

export function nativeRunnerOn(host: RunnerHost): NativeRunner {
  // As the function is async, a failed check rejects the promise and never throws at the caller.
  return async (options) => {
    options.assertCurrent();
    requireLimits(options);
    return new NativeRun(options, host).start();
  };
}

/**
 * The defaults of 1 only let absent limits pass the check; they aren't used for the run. A given
 * 0, 1.5 or NaN is refused.
 */
function requireLimits({ timeoutMs = 1, maxOutputChars, maxOutputBytes = 1 }: NativeRunOptions): void {
  const isWithin = (value: number, most: number) =>
    Number.isSafeInteger(value) && value >= 1 && value <= most;
  const isSound =
    isWithin(timeoutMs, MAX_TIMEOUT_MS) &&
    isWithin(maxOutputChars, MAX_OUTPUT_CHARS) &&
    isWithin(maxOutputBytes, MAX_OUTPUT_BYTES);
  if (!isSound) throw new LocalAgentContextError('LOCAL_AGENT_INVALID_INPUT');
}

async function findFolder(path: string, signal: AbortSignal): Promise<CommandRequest['folder']> {
  // Inode numbers can be larger than a double holds exactly, hence `bigint` here and strings in
  // the request. A failed look, a late one and an aborted one all end as null.
  const entry = await withDeadline(signal, LOOK_MS, () => stat(path, { bigint: true })).catch(() => null);
  if (!entry?.isDirectory()) throw new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID');
  return { path, device: String(entry.dev), inode: String(entry.ino) };
}

/**
 * One object serves one run. `stopping` is its own signal, which the caller's abort, the time
 * limit and trouble with the output all lead to; `stopReason` remembers which came first.
 */
class NativeRun {
  private readonly startedAt = performance.now();
  private readonly output: RunOutput;
  private readonly stopping = new AbortController();
  private left: string[] = [];
  /** Why the program was stopped. Only the first reason counts. */
  private stopReason: Exclude<NativeProcessResult['status'], 'completed'> | null = null;

  constructor(
    private readonly options: NativeRunOptions,
    private readonly host: RunnerHost,
  ) {
    // A UTF-8 character takes at most four bytes, so 1024 characters get 4096 bytes and the
    // default byte limit never cuts text that the character limit would allow.
    const { maxOutputChars: maxChars, maxOutputBytes: maxBytes = 4 * maxChars, strictUtf8 = false } = options;
    this.output = options.output ?? new ProgramOutput({ maxChars, maxBytes, strictUtf8 }, options.onOutput);
  }

  async start(): Promise<NativeProcessResult> {
    const { signal, timeoutMs } = this.options;
    const cancel = () => this.stop('cancelled');
    signal.addEventListener('abort', cancel);
    // A signal that is already aborted fires no event any more, so the stop has to be made by
    // hand.
    if (signal.aborted) cancel();
    // Without `timeoutMs` no timer is set, and `limit` stays undefined.
    const limit = timeoutMs && setTimeout(() => this.stop('timed_out'), timeoutMs);
    try {
      return this.resultOf(await this.run());
    } catch (error) {
      throw error instanceof UnfinishedCommand ? new UnfinishedNativeRun(error.gone) : error;
    } finally {
      if (limit) clearTimeout(limit);
      signal.removeEventListener('abort', cancel);
    }
  }

  private resultOf(exitCode: number | null): NativeProcessResult {
    return {
      status: this.stopReason ?? (exitCode === 0 ? 'completed' : 'failed'),
      exitCode,
      ...this.output.take(),
      durationMs: Math.round(performance.now() - this.startedAt),
      ...(this.left.length > 0 && { endedInBackground: this.left }),
    };
  }

  private async run(): Promise<number | null> {
    const { signal } = this.stopping;
    // Stopped before the start: no helper is taken, and the null exit code goes with the reason
    // already noted.
    if (signal.aborted) return null;
    const { helper: helpers } = this.host;
    const helper = takeHelper(helpers);
    let request: CommandRequest;
    try {
      request = await this.prepare(helper);
    } catch (error) {
      // Nothing was started yet, so the helper can go back. After a stop the error is dropped,
      // since `stopReason` already tells the outcome; otherwise the caller gets it.
      helpers.giveBack(helper);
      if (signal.aborted) return null;
      throw error;
    }
    const onOutput: CommandCaller['onOutput'] = (...printed) => this.keep(() => this.output.add(...printed));
    const onLeft = (lines: string[]) => {
      this.left = lines.slice(0, MOST_LEFT).map((line) => line.slice(0, MAX_LINE_CHARS));
    };
    const exitCode = await runSupervisedCommand(helper, request, { signal, onOutput, onLeft });
    // Reached only when the command's end is known. If the line above throws, the helper isn't
    // given back.
    helpers.giveBack(helper);
    // Must come before `resultOf` takes the output: the decoder's remainder is added here, and if
    // that closes the output, an exit code of 0 still becomes `failed`.
    this.keep(() => this.output.finish());
    return exitCode;
  }

  private async prepare(helper: NativeProcess): Promise<CommandRequest> {
    const { signal } = this.stopping;
    const { executable, args, script, environment, cwd, assertCurrent, output } = this.options;
    if (!(await untilAborted(signal, helper.loaded))) throw unavailable();
    const folder = await findFolder(cwd, signal);
    // `assertCurrent` may look at the same folder without a time limit, so it comes after the folder has
    // answered.
    assertCurrent();
    // A stop that came while the folder was looked at ends the preparation here, and `run` turns
    // the error into a null exit code.
    signal.throwIfAborted();
    const { supervision } = this.host;
    return { executable, args, script, environment, folder, supervision, keptBytes: output?.keptBytes };
  }

  private keep(take: () => void): void {
    try {
      take();
      if (!this.output.isOpen) this.stop('failed');
    } catch {
      // The listener can't take the output.
      this.stop('failed');
    }
  }

  private stop(reason: NonNullable<typeof this.stopReason>): void {
    // When the time limit strikes and the caller aborts a moment later, the result stays
    // `timed_out`.
    this.stopReason ??= reason;
    this.stopping.abort();
  }
}

function takeHelper(helpers: RunnerHost['helper']): NativeProcess {
  // Whatever the reason no helper can be had, the caller sees the same error as for one that fails
  // to load.
  try {
    return helpers.take();
  } catch {
    throw unavailable();
  }
}

const unavailable = () => new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
