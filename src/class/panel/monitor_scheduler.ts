import pLimit from 'p-limit';
import { say } from '../../common/say';
import type { PanelFigures, PanelLoads } from '../../types/panel';
import { PanelRequestError } from './errors';

/** The pause between a panel's answer and the next question. */
const PAUSE_MS = 3000;
/**
 * A question that takes longer than this gives its place to another one, or a few dead panels would hold up
 * all others.
 */
const QUICK_MS = 1000;

export interface PollTarget {
  id: string;
  fetch(signal: AbortSignal): Promise<PanelFigures>;
}

/** Asks all targets again and again, a few at a time, and reports each answer as it arrives. */
export class MonitorScheduler {
  /** Shared by all series, since a target that is still being asked when its series ends keeps its place. */
  private readonly limit: ReturnType<typeof pLimit>;
  private series = new AbortController();

  constructor(atOnce = 5) {
    this.limit = pLimit(atOnce);
  }

  /** Starts a new series, and ends the one before. */
  start(targets: PollTarget[], onUpdate: (loads: PanelLoads[]) => void): void {
    this.stop();
    const series = new AbortController();
    this.series = series;
    const tell = (loads: PanelLoads) => {
      try {
        onUpdate([loads]);
      } catch (error) {
        console.error('面板监控推送失败，已停止本轮监控', error);
        series.abort();
      }
    };
    for (const target of targets) void this.follow(target, tell, series.signal);
  }

  stop(): void {
    this.series.abort();
  }

  private async follow(
    target: PollTarget,
    tell: (loads: PanelLoads) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const loads = await this.askInTurn(target, signal);
    if (signal.aborted) return;
    tell(loads);
    setTimeout(() => {
      if (!signal.aborted) void this.follow(target, tell, signal);
    }, PAUSE_MS).unref();
  }

  private askInTurn(target: PollTarget, signal: AbortSignal): Promise<PanelLoads> {
    return new Promise((answer) => {
      void this.limit(async () => {
        const asking = ask(target, signal);
        void asking.then(answer);
        const late = new Promise((over) => setTimeout(over, QUICK_MS).unref());
        await Promise.race([asking, late]);
      });
    });
  }
}

async function ask({ id, fetch }: PollTarget, signal: AbortSignal): Promise<PanelLoads> {
  try {
    signal.throwIfAborted();
    return { id, status: 'success', data: await fetch(signal), message: '成功' };
  } catch (error) {
    const known =
      error instanceof PanelRequestError ? error : new PanelRequestError(say('PANEL_LOAD_UNREADABLE'));
    return { id, status: 'error', message: known.message, code: known.code };
  }
}
