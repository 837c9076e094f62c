import { LocalError } from '../../local/local_error';
import type { ChangingOperations, OperationName, ReadingOperations } from '../../native/operations';
import type { LocalErrorCode } from '../../types/local_error_code';
import { afterSilence } from './after_silence';
import { type Input, NativeProcess, NoNativeAnswer, type OnNews, type Output } from './native_process';

/** If an operation reports nothing for this long, it hangs, for example in a network folder that has gone. */
const SILENCE_LIMIT_MS = 10_000;
/** If a killed process still exists after this time, such a folder holds it. */
const END_LIMIT_MS = 2000;
/** For operations without a time limit: the longest time that a timer can wait. */
export const NO_SILENCE_LIMIT_MS = 2 ** 31 - 1;
/**
 * An idle process is kept for this long. A start takes 50 to 100 ms, which a person who goes from folder to
 * folder should notice only once.
 */
const IDLE_MS = 30_000;
const MAX_IDLE = 4;

export interface NativeCall<N extends OperationName> {
  signal: AbortSignal;
  onNews?: OnNews<N>;
  /**
   * What a cancel does to a running operation: either its process is killed, or, for work that must not be
   * interrupted, it is asked to stop at the next safe point. A process that hangs is killed in any case.
   */
  onCancel?: 'kill' | 'ask';
  silenceMs?: number;
  /**
   * Called if the killed process is held by a network share that has gone. The operation then only settles
   * when the share is back, if ever.
   */
  onStuck?: () => void;
}

/** The error codes for an operation whose process gave no answer. */
interface StopCodes {
  canceled: LocalErrorCode;
  timedOut: LocalErrorCode;
  died: LocalErrorCode;
  faulty: LocalErrorCode;
}

const READING: StopCodes = {
  canceled: 'LOCAL_OPERATION_CANCELED',
  timedOut: 'LOCAL_OPERATION_TIMEOUT',
  died: 'LOCAL_FILE_UNSUPPORTED',
  faulty: 'LOCAL_INTERNAL_ERROR',
};
const CHANGING: StopCodes = {
  canceled: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  timedOut: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  died: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  faulty: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
};

/**
 * The processes of the native helper. Each running operation has its own, so that one which hangs or is
 * killed affects no other. An idle process is used again, and ends after a while. After a kill, an operation
 * settles only when its process has gone, so that it can change nothing any more.
 */
export class NativeHelper {
  readonly #idle = new Map<NativeProcess, NodeJS.Timeout>();
  #keepers = 0;

  read<N extends keyof ReadingOperations>(operation: N, input: Input<N>, call: NativeCall<N>) {
    return this.#run(operation, input, call, READING);
  }

  change<N extends keyof ChangingOperations>(operation: N, input: Input<N>, call: NativeCall<N>) {
    return this.#run(operation, input, call, CHANGING);
  }

  /** Whether the helper works on this machine. */
  async isAvailable(): Promise<boolean> {
    try {
      const process = this.take();
      const loaded = await process.loaded;
      if (loaded) this.giveBack(process);
      return loaded;
    } catch {
      // There is no system folder in which the helper could be started.
      return false;
    }
  }

  /** Keeps one process ready, so that nobody waits for its start. Gives the function that ends this. */
  keepReady(): () => void {
    this.#keepers += 1;
    this.#standReady();
    let isKept = true;
    return () => {
      if (isKept) this.#keepers -= 1;
      isKept = false;
    };
  }

  /** Gives a process to a caller with several questions, until it is given back or killed. */
  take(): NativeProcess {
    const process = [...this.#idle.keys()].find((idle) => idle.isAlive) ?? this.#start();
    this.#forget(process);
    process.keepProgramOpen(true);
    return process;
  }

  /** Takes a process back. It must hold nothing open any more. */
  giveBack(process: NativeProcess): void {
    process.keepProgramOpen(false);
    if (!process.isAlive) this.#standReady();
    else if (this.#idle.size >= MAX_IDLE) process.dismiss();
    else this.#rest(process);
  }

  #standReady(): void {
    if (this.#keepers === 0 || this.#idle.size > 0) return;
    const process = this.#start();
    process.keepProgramOpen(false);
    this.#rest(process);
  }

  #rest(process: NativeProcess): void {
    const end = setInterval(() => {
      if (this.#keepers > 0 && this.#idle.size === 1) return;
      this.#forget(process);
      process.dismiss();
    }, IDLE_MS);
    this.#idle.set(process, end.unref());
  }

  #start(): NativeProcess {
    const process = new NativeProcess();
    void process.gone.then(() => this.#forget(process));
    return process;
  }

  #forget(process: NativeProcess): void {
    clearInterval(this.#idle.get(process));
    this.#idle.delete(process);
  }

  async #run<N extends OperationName>(
    operation: N,
    input: Input<N>,
    { signal, onNews, onCancel = 'kill', silenceMs = SILENCE_LIMIT_MS, onStuck = () => {} }: NativeCall<N>,
    codes: StopCodes,
  ): Promise<Output<N>> {
    if (signal.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
    const process = this.take();
    let isAsked = false;
    const stopped: { code?: LocalErrorCode } = {};
    const stop = (reason: keyof StopCodes) => {
      stopped.code ??= (isAsked ? codes : READING)[reason];
      const stuck = setTimeout(onStuck, END_LIMIT_MS).unref();
      void process.kill().then(() => clearTimeout(stuck));
    };
    const listen = () => afterSilence(silenceMs, () => stop('timedOut'));
    let silence = listen();
    const cancel = () => (isAsked && onCancel === 'ask' ? process.cancel() : stop('canceled'));
    signal.addEventListener('abort', cancel, { once: true });
    try {
      if (!(await process.loaded)) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
      isAsked = true;
      const output = await process.ask(operation, input, async (news) => {
        // While the helper waits for `onNews`, its silence doesn't count.
        clearInterval(silence);
        try {
          return await onNews?.(news);
        } finally {
          silence = listen();
        }
      });
      if (!stopped.code) return output;
    } catch (error) {
      // A faulty process may still be working on this operation, so it isn't used for the next one.
      if (error instanceof NoNativeAnswer) stop(error.reason);
      if (!stopped.code) throw error;
    } finally {
      clearInterval(silence);
      signal.removeEventListener('abort', cancel);
      if (!stopped.code) this.giveBack(process);
    }
    await process.gone;
    throw new LocalError(stopped.code);
  }
}

export const nativeHelper = new NativeHelper();
