import { anySignal } from '../../../../common/any_signal';
import { untilAborted } from '../../../../common/until_aborted';
import { LocalAgentEnvironmentError } from './environment_errors';

interface Job<Result> {
  key: string | null;
  /** How many callers still wait for the job. */
  callers: number;
  controller: AbortController;
  /** Fails at once when the job is given up. */
  outcome: Promise<Result>;
  /** Resolves when all work of the job has ended, with or without success. */
  ended: Promise<void>;
}

const MAX_PENDING = 64;

/**
 * Looks at the machine one at a time. Callers who ask for the same share one look: at the whole machine, or
 * at one environment by its id. A look is given up when nobody waits for it any more or its time is over, and
 * the next one begins only when its work has really ended.
 */
export class EnvironmentJobs<Result> {
  private job: Job<Result> | null = null;
  private pending = 0;
  private readonly closing = new AbortController();
  private closed: Promise<void> | null = null;

  /** The limit holds for each job, and for the wait behind one. */
  constructor(private readonly timeoutMs: number) {}

  /** Aborted by `close`. */
  get end(): AbortSignal {
    return this.closing.signal;
  }

  async run(
    key: string | null,
    caller: AbortSignal,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    this.check(caller);
    if (this.pending >= MAX_PENDING) throw new LocalAgentEnvironmentError('LOCAL_AGENT_LIMIT_EXCEEDED');
    this.pending += 1;
    try {
      // A job without callers is about to fail, so a new caller waits for the next one.
      while (this.job && (this.job.key !== key || this.job.callers === 0)) {
        await this.waitBehind(this.job, caller);
        this.check(caller);
      }
      this.job ??= this.start(key, work);
      return await join(this.job, caller);
    } finally {
      this.pending -= 1;
    }
  }

  /** Ends the running job and refuses new ones. Resolves when the last work has ended. */
  close(): Promise<void> {
    this.closed ??= this.job?.ended ?? Promise.resolve();
    const reason = callerGone();
    this.closing.abort(reason);
    this.job?.controller.abort(reason);
    return this.closed;
  }

  private check(caller: AbortSignal): void {
    caller.throwIfAborted();
    this.end.throwIfAborted();
  }

  private async waitBehind({ ended }: Job<Result>, caller: AbortSignal): Promise<void> {
    const limit = new AbortController();
    const timer = this.limit(limit);
    using stop = anySignal(caller, this.end, limit.signal);
    try {
      await untilAborted(stop, ended);
    } finally {
      clearTimeout(timer);
    }
  }

  private start(key: string | null, work: (signal: AbortSignal) => Promise<Result>): Job<Result> {
    const controller = new AbortController();
    const timer = this.limit(controller);
    // The work begins only once `this.job` is set, because it may ask for that.
    const result = Promise.resolve().then(() => work(controller.signal));
    const end = () => {
      clearTimeout(timer);
      this.job = null;
    };
    const ended = result.then(end, end);
    return { key, callers: 0, controller, outcome: untilAborted(controller.signal, result), ended };
  }

  private limit(controller: AbortController): NodeJS.Timeout {
    const stop = () => controller.abort(new LocalAgentEnvironmentError('LOCAL_AGENT_TIMED_OUT'));
    return setTimeout(stop, this.timeoutMs).unref();
  }
}

async function join<Result>(job: Job<Result>, caller: AbortSignal): Promise<Result> {
  const leave = () => {
    job.callers -= 1;
    if (job.callers === 0) job.controller.abort(callerGone());
  };
  job.callers += 1;
  caller.addEventListener('abort', leave, { once: true });
  try {
    return await job.outcome;
  } finally {
    caller.removeEventListener('abort', leave);
    // A caller who asked for one environment goes on to use it, and must not collide with a look that still
    // goes on.
    if (job.key !== null) await job.ended;
    caller.throwIfAborted();
  }
}

const callerGone = () => new LocalAgentEnvironmentError('LOCAL_AGENT_CALLER_INVALID');
