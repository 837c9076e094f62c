import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';
import type { ListingOperations } from '../../native/operations';
import { nativeHelper } from '../process/native_helper';
import { type Input, type NativeProcess, NoNativeAnswer, type Output } from '../process/native_process';

/** If a folder doesn't answer for this long, its drive has gone. */
const ANSWER_LIMIT_MS = 5000;
/** After this time a process is ended that still works though nobody waits for it. */
const RELEASE_LIMIT_MS = 1000;
/** On some dead drives not even a kill ends a system call, so the number of processes is limited. */
const MAX_READERS = 32;

let readers = 0;

/** Looks into folders, with a helper process of its own until it is released. */
export class FolderReader {
  readonly #process: NativeProcess;
  #answer: Promise<unknown> = Promise.resolve();

  constructor() {
    if (readers >= MAX_READERS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    this.#process = nativeHelper.take();
    readers += 1;
  }

  /** Ask one question at a time. Throws at once when the signal fires or the answer takes too long. */
  async ask<N extends keyof ListingOperations>(
    operation: N,
    input: Input<N>,
    signal: AbortSignal,
  ): Promise<Output<N>> {
    const answer = this.#process.ask(operation, input);
    this.#answer = answer.catch(() => undefined);
    try {
      return await withDeadline(signal, ANSWER_LIMIT_MS, () => answer);
    } catch (error) {
      if (!(error instanceof NoNativeAnswer)) throw error;
      throw new LocalError(error.reason === 'died' ? 'LOCAL_FILE_UNSUPPORTED' : 'LOCAL_INTERNAL_ERROR');
    }
  }

  /** Settles when the process holds no folder any more. */
  async release(): Promise<void> {
    const limit = setTimeout(() => void this.#process.kill(), RELEASE_LIMIT_MS);
    try {
      await this.#answer;
      if (await this.#process.ask('closeListing', undefined)) nativeHelper.giveBack(this.#process);
      else await this.#process.kill();
    } catch {
      // The process has no answer, so it is ended, which also closes its folders.
      await this.#process.kill();
    } finally {
      clearTimeout(limit);
      readers -= 1;
    }
  }
}

/** Asks a single question, such as the one before a change. */
export async function askFolder<N extends keyof ListingOperations>(
  operation: N,
  input: Input<N>,
  signal: AbortSignal,
): Promise<Output<N>> {
  const reader = new FolderReader();
  try {
    return await reader.ask(operation, input, signal);
  } finally {
    void reader.release();
  }
}
