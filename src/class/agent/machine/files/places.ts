import { untilAborted } from '../../../../common/until_aborted';
import { LocalAgentContextError } from '../../policy/local_errors';
import { UnfinishedNativeRun } from '../commands/native_run';

/**
 * How long a call is still waited for after its cancel. The helper's processes are killed sooner than that.
 */
const END_LIMIT_MS = 15_000;

/**
 * Limits how many calls work on files at once. A call's place is free again when none of its processes runs
 * any more. That can be long after the call: a process that hangs on a dead drive outlives its own kill.
 */
export class FilePlaces {
  private taken = 0;
  private readonly changing = new Set<string>();

  constructor(private readonly most: number) {}

  /**
   * `changes` is the key of the file that the work changes. Meanwhile other changes with that key are
   * refused.
   */
  async work<T>(signal: AbortSignal, work: () => Promise<T>, changes?: string): Promise<T> {
    const isBusy = changes !== undefined && this.changing.has(changes);
    if (isBusy || this.taken === this.most) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
    this.taken++;
    if (changes !== undefined) this.changing.add(changes);
    const free = () => {
      this.taken--;
      if (changes !== undefined) this.changing.delete(changes);
    };
    const result = work();
    result.then(free, (error) =>
      error instanceof UnfinishedNativeRun ? void error.gone.then(free) : free(),
    );
    return untilGivenUp(signal, result);
  }
}

async function untilGivenUp<T>(signal: AbortSignal, result: Promise<T>): Promise<T> {
  const givenUp = new AbortController();
  let limit: NodeJS.Timeout | undefined;
  const startLimit = () => {
    const gone = result.then(
      () => {},
      () => {},
    );
    limit = setTimeout(() => givenUp.abort(new UnfinishedNativeRun(gone)), END_LIMIT_MS).unref();
  };
  if (signal.aborted) startLimit();
  else signal.addEventListener('abort', startLimit, { once: true });
  try {
    return await untilAborted(givenUp.signal, result);
  } finally {
    clearTimeout(limit);
    signal.removeEventListener('abort', startLimit);
  }
}
