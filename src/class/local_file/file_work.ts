import { anySignal } from '../../common/any_signal';
import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';

/** One piece of work, as it sees itself. */
export class FileTask {
  /** Whether the system may have begun with a change. */
  isSubmitted = false;

  constructor(
    readonly signal: AbortSignal,
    /** To be called when the system has got on with a long change. */
    readonly goesOn: () => void,
  ) {}

  /** Fails when nobody waits for the work any more. */
  check(): void {
    this.signal.throwIfAborted();
  }

  /** The last thing ahead of a change: whoever stops the work from now on can't tell what came of it. */
  submit(): void {
    this.check();
    this.isSubmitted = true;
  }
}

/**
 * Work on files, which may lie on a drive that has gone. A call of the system can't be stopped, so whoever
 * waits is answered in time, and the work itself goes on to its next check.
 */
export class FileWork {
  readonly #running = new Set<Promise<unknown>>();
  readonly #end = new AbortController();

  constructor(private readonly limitMs: number) {}

  /** `onEnd` is called when the work can do nothing any more, also when it has not begun. */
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

  /** Completes when no call of the system is under way any more. */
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
