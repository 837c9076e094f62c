import { anySignal } from '../../common/any_signal';
import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';

/** What `FileWork` hands to a piece of work: its signal, and a way to say that a change begins. */
export class FileTask {
  /** True when the system may have begun with the change. */
  isSubmitted = false;

  constructor(
    readonly signal: AbortSignal,
    /** Call this when a long change has made progress, to put off its deadline. */
    readonly goesOn: () => void,
  ) {}

  /** Throws when nobody waits for the work any more. */
  check(): void {
    this.signal.throwIfAborted();
  }

  /** Call this right before a change. If the work is stopped after this, its outcome is unknown. */
  submit(): void {
    this.check();
    this.isSubmitted = true;
  }
}

/**
 * Runs work on files, which may lie on a drive that has gone. A system call can't be stopped, so the caller
 * gets an answer in time, and the work itself goes on to its next check.
 */
export class FileWork {
  readonly #running = new Set<Promise<unknown>>();
  readonly #end = new AbortController();

  constructor(private readonly limitMs: number) {}

  /** `onEnd` is called when the work has ended, or will never begin. */
  async run<T>(caller: AbortSignal, work: (task: FileTask) => Promise<T>, onEnd = () => {}): Promise<T> {
    let task: FileTask | undefined;
    using stop = anySignal(caller, this.#end.signal);
    try {
      return await withDeadline(stop, this.limitMs, (signal, putOff) => {
        task = new FileTask(signal, putOff);
        return this.#track(task, work, onEnd);
      });
    } catch (error) {
      if (!task) onEnd();
      if (task?.isSubmitted && task.signal.aborted) throw new LocalError('LOCAL_OPERATION_OUTCOME_UNKNOWN');
      throw error;
    }
  }

  /** Completes when no system call is running any more. */
  async shutdown(): Promise<void> {
    this.#end.abort(new LocalError('LOCAL_OPERATION_CANCELED'));
    await Promise.allSettled(this.#running);
  }

  async #track<T>(task: FileTask, work: (task: FileTask) => Promise<T>, onEnd: () => void): Promise<T> {
    const running = work(task);
    this.#running.add(running);
    try {
      const result = await running;
      task.check();
      return result;
    } finally {
      this.#running.delete(running);
      onEnd();
    }
  }
}
