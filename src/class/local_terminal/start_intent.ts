import { anySignal } from '../../common/any_signal';
import { annotateLocalTerminalError } from '../../local/diagnostics';
import { localErrorLog } from '../../local/error_log';
import { LocalError, localProfileErrorCode } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { LocalTerminalSnapshot } from '../../types/local_terminal';
import type { TerminalClock } from './clock';
import type { LocalTerminalProfileLease } from './profiles/profiles';
import type { LocalTerminalSession } from './session';

/** The time from the request until the shell must run. */
const START_TIMEOUT_MS = 10_000;

/** A request for a terminal. If the same request arrives several times, all of them get the same outcome. */
export class StartIntent {
  readonly result: Promise<LocalTerminalSnapshot>;
  /** Ends every step of the start when it is canceled, takes too long, or its page document has gone. */
  readonly signal: AbortSignal & Disposable;
  /** What the start is doing, for the error log. */
  stage = 'profile-capture';
  lease: LocalTerminalProfileLease | undefined;
  session: LocalTerminalSession | undefined;
  /** The first reason to stop. Later ones don't replace it. */
  failure: LocalErrorCode | undefined;
  readonly cancelDeadline: () => void;
  private readonly controller = new AbortController();
  private readonly startedAt: number;
  /** Undefined once there is an outcome. */
  private outcome: { resolve(snapshot: LocalTerminalSnapshot): void; reject(error: Error): void } | undefined;

  constructor(
    /** A text that is equal for equal requests. */
    readonly fingerprint: string,
    caller: AbortSignal,
    private readonly clock: TerminalClock,
  ) {
    this.signal = anySignal(caller, this.controller.signal);
    this.result = new Promise((resolve, reject) => {
      this.outcome = { resolve, reject };
    });
    this.startedAt = clock.now();
    this.cancelDeadline = clock.schedule(() => {
      this.cancel('LOCAL_OPERATION_TIMEOUT');
      this.session?.fail('LOCAL_OPERATION_TIMEOUT');
    }, START_TIMEOUT_MS);
  }

  /** From here on the session holds the lease, and reports its own failures. */
  accept(session: LocalTerminalSession): void {
    this.session = session;
    this.stage = 'pty-start';
    this.outcome?.resolve(session.snapshot());
    this.outcome = undefined;
  }

  /** Stops the start at any step. A start that has been accepted keeps its outcome. */
  cancel(code: LocalErrorCode): void {
    this.failure ??= code;
    this.cancelDeadline();
    const error = new LocalError(this.failure);
    // The signal comes first, since the step that stops may add to this error where it was.
    this.controller.abort(error);
    if (!this.session) this.end(error);
  }

  fail(cause: unknown): void {
    this.failure ??= localProfileErrorCode(cause);
    this.cancelDeadline();
    this.end(new LocalError(this.failure, { cause }));
  }

  private end(error: LocalError): void {
    this.lease?.release();
    if (!this.outcome) return;
    annotateLocalTerminalError(error, {
      stage: this.stage,
      ...(this.lease ? { shell: this.lease.profile.shell } : {}),
      startupElapsedMs: Math.max(0, this.clock.now() - this.startedAt),
      startupTimeoutMs: START_TIMEOUT_MS,
    });
    localErrorLog.write({
      operation: '启动终端',
      code: error.code,
      summary: '本机终端启动未完成',
      error,
    });
    this.outcome.reject(error);
    this.outcome = undefined;
  }
}
