/** Runs programs of ours in WSL distributions. A run ends only when no process that came from it is left. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import { isPlainRecord } from '../../../../rules/records';
import { parseJson } from '../../../parse_json';
import { retireProcess } from '../../../process/retire_process';
import { contextError, LocalAgentContextError } from '../../policy/local_errors';
import { UnfinishedNativeRun } from '../commands/native_run';
import { ProcessPlaces } from '../commands/process_places';
import { distributionEnds } from './distribution_ends';
import {
  launcherEnvironment,
  type PythonRequest,
  pythonArguments,
  type WslPythonOptions,
  writePythonRequest,
} from './python_request';

/** Runs at the same time, in all distributions together. */
const MAX_ACTIVE_RUNS = 8;
/** The guest keeps the time limit itself, and gets this much longer to report it. */
const GRACE_MS = 1500;
const CHECK_MS = 100;
/** The guest takes six seconds at most to end everything. */
const END_MS = 7000;
/** Room for what is sent beside the result itself. */
const FRAME_BYTES = 1024;
const MAX_ERROR_BYTES = 256 * 1024;

/** Error codes that the guest may report. */
const GUEST_CODES: ReadonlySet<unknown> = new Set<LocalAgentContextCode>([
  'LOCAL_AGENT_CANCELLED',
  'LOCAL_AGENT_TIMED_OUT',
  'LOCAL_AGENT_LIMIT_EXCEEDED',
  'LOCAL_AGENT_SECRET_FILE',
  'LOCAL_AGENT_INTERNAL_ERROR',
  'LOCAL_AGENT_DIRECTORY_INVALID',
  'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE',
  'LOCAL_AGENT_CAPABILITY_UNAVAILABLE',
  'LOCAL_AGENT_RESULT_UNKNOWN',
  'LOCAL_AGENT_INVALID_INPUT',
]);

const places = new ProcessPlaces(MAX_ACTIVE_RUNS);

/**
 * Gives what the program emits, once all processes that it has started are gone. Fails with
 * `UnfinishedNativeRun` when nobody can confirm that; the run then keeps its place until the distribution has
 * ended. A distribution that isn't running would be started by this.
 */
export async function runWslPython(options: WslPythonOptions): Promise<unknown> {
  options.assertCurrent();
  if (options.signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
  const request = writePythonRequest(options);
  const release = places.claim();
  try {
    const data = await new PythonRun(options, request).outcome;
    release();
    return data;
  } catch (error) {
    if (error instanceof UnfinishedNativeRun) void error.gone.then(release);
    else release();
    throw error;
  }
}

/** The program has failed, and none of its processes is left. */
export class FailedPythonRun extends LocalAgentContextError {
  constructor(
    code: LocalAgentContextCode,
    /** What the program has still emitted when it was stopped. */
    readonly lastWords: unknown,
  ) {
    super(code);
  }
}

class PythonRun {
  readonly outcome: Promise<unknown>;
  private readonly launcher: ChildProcessWithoutNullStreams;
  private readonly output: Buffer[] = [];
  private outputBytes = 0;
  private errorBytes = 0;
  private isOutputLost = false;
  private hasFirstLine = false;
  /** True once the guest was told to run the program. */
  private isReleased = false;
  /** Why the run was cancelled. Only the first reason counts. */
  private cancelCode: LocalAgentContextCode | undefined;
  private resolve: (data: unknown) => void = () => undefined;
  private reject: (error: unknown) => void = () => undefined;
  private endLimit: NodeJS.Timeout | undefined;
  private readonly limit: NodeJS.Timeout;
  private readonly check: NodeJS.Timeout;

  constructor(
    private readonly options: WslPythonOptions,
    private readonly request: PythonRequest,
  ) {
    this.launcher = launch(options);
    this.outcome = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    this.limit = setTimeout(() => this.cancel('LOCAL_AGENT_TIMED_OUT'), request.timeoutMs + GRACE_MS).unref();
    this.check = setInterval(() => this.isWanted(), CHECK_MS).unref();
    options.signal.addEventListener('abort', this.stop);
    this.listen();
    this.launcher.stdin.write(request.text);
  }

  private readonly stop = () => this.cancel('LOCAL_AGENT_CANCELLED');

  private listen(): void {
    const { launcher } = this;
    launcher.stdout.on('data', (bytes: Buffer) => this.read(bytes));
    launcher.stdout.on('error', () => {
      this.isOutputLost = true;
      this.cancel('LOCAL_AGENT_INTERNAL_ERROR');
    });
    // The launcher's messages can be in any language, so they are counted but never read.
    launcher.stderr.on('data', (bytes: Buffer) => {
      this.errorBytes += bytes.length;
      if (this.errorBytes > MAX_ERROR_BYTES) this.cancel('LOCAL_AGENT_LIMIT_EXCEEDED');
    });
    launcher.stderr.on('error', () => this.cancel('LOCAL_AGENT_INTERNAL_ERROR'));
    // The launcher ended before it had read everything. The `close` event below tells more.
    launcher.stdin.on('error', () => undefined);
    launcher.on('error', () => {
      const hasStarted = launcher.pid !== undefined;
      this.fail(hasStarted ? this.unfinished() : contextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE'));
    });
    launcher.on('close', () => this.finish());
  }

  private read(bytes: Buffer): void {
    this.outputBytes += bytes.length;
    if (this.outputBytes > this.request.maxOutputBytes + FRAME_BYTES) {
      this.isOutputLost = true;
      this.output.length = 0;
      this.cancel('LOCAL_AGENT_LIMIT_EXCEEDED');
      return;
    }
    this.output.push(bytes);
    if (!bytes.includes('\n')) return;
    // The second line is the last one. The launcher may wait for the end of its input before it ends itself.
    if (this.hasFirstLine) this.launcher.stdin.end();
    else this.start();
  }

  /**
   * With its first line, the supervisor says that it found everything as it should be. Only then may the
   * program run.
   */
  private start(): void {
    this.hasFirstLine = true;
    const [line = ''] = this.text.split('\n', 1);
    const frame = parseJson(line);
    if (frame === undefined) this.cancel('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
    if (!isStart(frame) || this.cancelCode || !this.isWanted()) return;
    this.isReleased = true;
    this.launcher.stdin.write('G');
  }

  private get text(): string {
    return Buffer.concat(this.output).toString();
  }

  /** Whether the work is still wanted. Cancels it when it isn't. */
  private isWanted(): boolean {
    try {
      this.options.assertCurrent();
      return true;
    } catch (error) {
      const isKnown = error instanceof LocalAgentContextError;
      this.cancel(isKnown ? error.code : 'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
      return false;
    }
  }

  /** Closes the guest's input, which makes it end all of its work and report that. */
  private cancel(code: LocalAgentContextCode): void {
    if (this.cancelCode) return;
    this.cancelCode = code;
    this.launcher.stdin.end();
    this.endLimit = setTimeout(() => {
      retireProcess(this.launcher);
      this.fail(this.unfinished());
    }, END_MS).unref();
  }

  private finish(): void {
    try {
      const data = this.readData();
      this.settle();
      this.resolve(data);
    } catch (error) {
      this.fail(error);
    }
  }

  private readData(): unknown {
    const result = this.isOutputLost ? undefined : readResult(this.text);
    // Launchers also print why they could start nothing. Without the go-ahead, nothing of ours has run.
    if (!this.isReleased && result?.cleaned === undefined)
      throw contextError(this.cancelCode ?? 'LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
    if (result?.cleaned !== true) throw this.unfinished();
    const code = this.cancelCode ?? (result.ok === true ? undefined : guestCode(result.code));
    if (code) throw new FailedPythonRun(code, result.data);
    return result.data;
  }

  /** The error for a run that may still have something at work. */
  private unfinished(): UnfinishedNativeRun {
    return new UnfinishedNativeRun(distributionEnds.next(this.options.distribution));
  }

  private fail(error: unknown): void {
    this.settle();
    this.reject(error);
  }

  private settle(): void {
    clearTimeout(this.limit);
    clearTimeout(this.endLimit);
    clearInterval(this.check);
    this.options.signal.removeEventListener('abort', this.stop);
    this.launcher.stdin.destroy();
  }
}

function launch({ executable, distribution }: WslPythonOptions): ChildProcessWithoutNullStreams {
  try {
    return spawn(executable, pythonArguments(distribution), {
      env: launcherEnvironment(executable),
      windowsHide: true,
    });
  } catch {
    throw contextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  }
}

const isStart = (frame: unknown) => isPlainRecord(frame) && frame.phase === 'starting';

/** The last frame, when the guest has written what it should and nothing else. */
function readResult(text: string): Record<string, unknown> | undefined {
  const frames = text.trim().split('\n').map(parseJson);
  const result = frames.length === 2 && isStart(frames[0]) ? frames[1] : frames[0];
  const isWhole = frames.length === 1 || (frames.length === 2 && isStart(frames[0]));
  return isWhole && isPlainRecord(result) ? result : undefined;
}

const guestCode = (code: unknown): LocalAgentContextCode =>
  GUEST_CODES.has(code) ? (code as LocalAgentContextCode) : 'LOCAL_AGENT_INTERNAL_ERROR';
