import { withDeadline } from '../../local/deadline';
import { LocalError } from '../../local/local_error';
import type { ListingOperations } from '../../native/operations';
import { nativeHelper } from '../process/native_helper';
import { type Input, type NativeProcess, NoNativeAnswer, type Output } from '../process/native_process';

/** What hangs for so long is a drive that has gone. */
const ANSWER_LIMIT_MS = 5000;
/** A process that still works when nobody waits any more is ended after this time. */
const RELEASE_LIMIT_MS = 1000;
/** Not even a kill ends a call on some dead drives; beyond this many the machine is spared. */
const MAX_READERS = 32;

let readers = 0;

/** Looks into folders, in a process of the helper that it has for itself until it is released. */
export class FolderReader {
  readonly #process: NativeProcess;
  #answer: Promise<unknown> = Promise.resolve();

  constructor() {
    if (readers >= MAX_READERS) throw new LocalError('LOCAL_RESOURCE_LIMIT');
    this.#process = nativeHelper.take();
    readers += 1;
  }

  /** One question at a time. It fails at once when the signal fires or the answer takes too long. */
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

  /** Settles when no folder is held any more. */
  async release(): Promise<void> {
    const limit = setTimeout(() => void this.#process.kill(), RELEASE_LIMIT_MS);
    try {
      await this.#answer;
      if (await this.#process.ask('closeListing', undefined)) nativeHelper.giveBack(this.#process);
      else await this.#process.kill();
    } catch {
      // It has let go of everything by ending.
      await this.#process.kill();
    } finally {
      clearTimeout(limit);
      readers -= 1;
    }
  }
}

/** A single question, such as one ahead of a change. */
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
