import pLimit from 'p-limit';
import type { PanelFigures, PanelLoads } from '../../types/panel';
import { PanelRequestError } from './errors';

/** From the end of one round to the start of the next, so that slow panels never pile up. */
const PAUSE_MS = 3000;

export interface PollTarget {
  id: string;
  fetch(signal: AbortSignal): Promise<unknown>;
}

/** Asks all its targets in rounds, a few at a time, and tells each round as a whole. */
export class MonitorScheduler {
  /** Stays for all series: a target that is still being asked when its series ends keeps its place. */
  private readonly limit: ReturnType<typeof pLimit>;
  private series = new AbortController();
  private next: NodeJS.Timeout | undefined;

  constructor(atOnce = 5) {
    this.limit = pLimit(atOnce);
  }

  /** Takes the place of whatever ran before. */
  start(targets: PollTarget[], onUpdate: (loads: PanelLoads[]) => void): void {
    this.stop();
    this.series = new AbortController();
    void this.run(targets, onUpdate, this.series.signal);
  }

  stop(): void {
    this.series.abort();
    clearTimeout(this.next);
  }

  private async run(
    targets: PollTarget[],
    onUpdate: (loads: PanelLoads[]) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const loads = await Promise.all(targets.map((target) => this.limit(() => ask(target, signal))));
    if (signal.aborted) return;
    try {
      onUpdate(loads);
    } catch (error) {
      console.error('面板监控推送失败，已停止本轮监控', error);
      return;
    }
    if (!signal.aborted)
      this.next = setTimeout(() => void this.run(targets, onUpdate, signal), PAUSE_MS).unref();
  }
}

async function ask({ id, fetch }: PollTarget, signal: AbortSignal): Promise<PanelLoads> {
  try {
    signal.throwIfAborted();
    return { id, status: 'success', data: (await fetch(signal)) as PanelFigures, message: '成功' };
  } catch (error) {
    const known = error instanceof PanelRequestError ? error : new PanelRequestError('面板负载读取失败');
    return { id, status: 'error', message: known.message, code: known.code };
  }
}
