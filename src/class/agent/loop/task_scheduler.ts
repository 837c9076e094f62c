import { AgentCancelled } from '../cancellation';

/** Far more work than a server or a provider stands at once. */
const MAX_CONCURRENCY = 32;

/** Works through a list, a few at a time, and gives the results in the order of the list. */
export class BoundedTaskScheduler {
  constructor(private readonly concurrency: number) {
    if (!Number.isInteger(concurrency) || concurrency < 1 || concurrency > MAX_CONCURRENCY)
      throw new RangeError('并发数必须是 1 到 32 之间的整数');
  }

  /**
   * Comes back only when nothing is under way any more, even if something has failed: the others are carried
   * out all the same. The signal only keeps further ones from beginning.
   */
  async run<Input, Result>(
    inputs: readonly Input[],
    work: (input: Input, position: number) => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result[]> {
    const results: Result[] = [];
    const waiting = inputs.entries();
    const workThrough = async () => {
      for (const [position, input] of waiting) {
        if (signal?.aborted) throw new AgentCancelled('Agent 调度已取消');
        results[position] = await work(input, position);
      }
    };
    const workers = Array.from({ length: Math.min(this.concurrency, inputs.length) }, workThrough);
    for (const end of await Promise.allSettled(workers)) if (end.status === 'rejected') throw end.reason;
    return results;
  }
}
