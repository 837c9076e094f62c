/*
 * Checks the scheduler that follows each target by itself and reports an answer as soon as it
 * arrives. Fake timers step through its two delays: the time after which a slow question gives up
 * its place, and the pause before a target is asked again.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PanelLoads } from '../../types/panel';
import { PanelRequestError } from './errors';
import { MonitorScheduler, type PollTarget } from './monitor_scheduler';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const turn = () => vi.advanceTimersByTimeAsync(0);
/**
 * Settles only when the series is ended, like a panel that accepts a question and never answers.
 */
const never = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));

test('a new series takes the place of the old one, whose targets that still wait are never asked', async () => {
  const polling = new MonitorScheduler(1);
  const told: PanelLoads[][] = [];
  const asked: string[] = [];
  const target = (id: string, answer: PollTarget['fetch'] = async () => ({ sys: { platform: id } })) => ({
    id,
    fetch(signal: AbortSignal) {
      asked.push(id);
      return answer(signal);
    },
  });
  polling.start([target('slow', never), target('queued')], (loads) => told.push(loads));
  await turn();
  // Ending the old series rejects 'slow' at once, so its place is free without waiting for the
  // time limit. 'queued' is then turned away before its fetch.
  polling.start([target('new')], (loads) => told.push(loads));
  await turn();
  expect(told).toEqual([
    [{ id: 'new', status: 'success', data: { sys: { platform: 'new' } }, message: '成功' }],
  ]);
  await vi.advanceTimersByTimeAsync(3000);
  polling.stop();
  await vi.advanceTimersByTimeAsync(9000);
  expect(asked).toEqual(['slow', 'new', 'new']);
});

test('panels that fail or hang cost the others nothing, and a page that cannot be told ends the series', async () => {
  // Two places, so that the two hanging targets can fill them all.
  const polling = new MonitorScheduler(2);
  const told = vi.fn<(loads: PanelLoads[]) => void>();
  const fail = (error: Error) => ({ id: error.message, fetch: () => Promise.reject(error) });
  const targets = [
    fail(new PanelRequestError('unbound', 'PANEL_IP_NOT_BOUND')),
    fail(new Error('other')),
    { id: 'hangs', fetch: never },
    { id: 'hangs too', fetch: never },
    { id: 'well', fetch: async () => ({ cpu: {} }) },
  ];
  polling.start(targets, told);
  // The two failures are told at once, and then the hanging targets hold both places until 1000 ms
  // have passed. 'well' is asked then, and its answer is in by 2000 ms, before the first pause of
  // 3000 ms ends.
  await vi.advanceTimersByTimeAsync(2000);
  // The hanging targets are absent, since they haven't answered and a slow question isn't reported
  // as an error.
  expect(told.mock.calls.map(([answers]) => answers)).toEqual([
    [{ id: 'unbound', status: 'error', message: 'unbound', code: 'PANEL_IP_NOT_BOUND' }],
    [{ id: 'other', status: 'error', message: '面板负载读取失败', code: 'PANEL_REQUEST_FAILED' }],
    [{ id: 'well', status: 'success', data: { cpu: {} }, message: '成功' }],
  ]);
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  told.mockImplementation(() => {
    throw new Error('no page');
  });
  await vi.advanceTimersByTimeAsync(30_000);
  // The fourth call is the first one that throws, when a failed target is asked again after its
  // pause. That aborts the series for all targets, so the others, which have timers of their own,
  // stay silent too.
  expect(told).toHaveBeenCalledTimes(4);
  complaint.mockRestore();
});
