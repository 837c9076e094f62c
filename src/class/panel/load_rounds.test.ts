/*
 * Checks the scheduler that reports a whole round at once, under fake timers so that its pauses
 * take no real time. The targets are plain objects that answer, fail or hang as the test needs,
 * and the callback records what the page would be told.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PanelLoads } from '../../types/panel';
import { PanelRequestError } from './errors';
import { MonitorScheduler } from './load_rounds';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Moves no time, but lets the promises that are ready settle.
 */
const turn = () => vi.advanceTimersByTimeAsync(0);

test('a new series takes the place of the old one, whose targets that still wait are never asked', async () => {
  // With a single place, 'queued' has to wait behind 'slow'.
  const rounds = new MonitorScheduler(1);
  const told: PanelLoads[][] = [];
  const asked: string[] = [];
  const target = (id: string, answer: (signal: AbortSignal) => Promise<unknown> = async () => id) => ({
    id,
    fetch(signal: AbortSignal) {
      asked.push(id);
      return answer(signal);
    },
  });
  const never = (signal: AbortSignal) =>
    new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
  rounds.start([target('slow', never), target('queued')], (loads) => told.push(loads));
  await turn();
  // This aborts the old series, which makes 'slow' reject and give up its place. 'queued' then
  // gets its turn but finds the signal aborted before it would fetch.
  rounds.start([target('new')], (loads) => told.push(loads));
  await turn();
  expect(told).toEqual([[{ id: 'new', status: 'success', data: 'new', message: '成功' }]]);
  await vi.advanceTimersByTimeAsync(3000);
  rounds.stop();
  await vi.advanceTimersByTimeAsync(9000);
  // The second 'new' comes from the round after the pause of 3000 ms; stopping cleared the timer
  // of a third.
  expect(asked).toEqual(['slow', 'new', 'new']);
});

test('a panel that fails costs the others nothing, and a page that cannot be told ends the series', async () => {
  const rounds = new MonitorScheduler();
  const told = vi.fn<(loads: PanelLoads[]) => void>();
  const fail = (error: Error) => ({ id: error.message, fetch: () => Promise.reject(error) });
  const targets = [
    fail(new PanelRequestError('unbound', 'PANEL_IP_NOT_BOUND')),
    fail(new Error('other')),
    { id: 'well', fetch: async () => ({ cpu: {} }) },
  ];
  // The three answers arrive as one list in the order of the targets. A known error keeps its
  // message and code, and another one gets the general text.
  rounds.start(targets, told);
  await turn();
  expect(told).toHaveBeenCalledWith([
    { id: 'unbound', status: 'error', message: 'unbound', code: 'PANEL_IP_NOT_BOUND' },
    { id: 'other', status: 'error', message: '面板负载读取失败', code: 'PANEL_REQUEST_FAILED' },
    { id: 'well', status: 'success', data: { cpu: {} }, message: '成功' },
  ]);
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  told.mockImplementation(() => {
    throw new Error('no page');
  });
  await vi.advanceTimersByTimeAsync(30_000);
  // Unbroken rounds would make eleven calls by now: one at the start and ten in 30 seconds. The
  // second call throws, and no further round is planned.
  expect(told).toHaveBeenCalledTimes(2);
  complaint.mockRestore();
});
