/*
 * Turns two sets of a server's running totals into processor use, network rates and disk traffic.
 * Processor use is a share of the counted processor time and needs no clock, while the other two
 * are divided by the seconds between both uptimes. A figure that can't be worked out is left out
 * without costing the others.
 */
import type { MonitorSample } from '../../types/server_monitor';
import type { Counters } from './counters';
import { percentOf } from './sections';

interface Rates extends Pick<MonitorSample, 'net' | 'diskTraffic'> {
  cpu: Pick<MonitorSample['cpu'], 'usage' | 'usages'>;
}

const SECTOR_BYTES = 512;

/**
 * Works out the rates between two looks at a server, by the server's own clock. Without an earlier look, and
 * where a counter has begun anew, a rate isn't known.
 */
export function ratesBetween(before: Counters | undefined, now: Counters): Rates {
  // Without an earlier uptime this is minus infinity, so the checks for `seconds > 0` below fail
  // and nothing is divided by it.
  const seconds = (now.uptime ?? 0) - (before?.uptime ?? Number.POSITIVE_INFINITY);

  const usages = [...(now.cpu ?? [])].map(([name, { total, idle }]) => {
    const earlier = before?.cpu?.get(name);
    const passed = earlier ? total - earlier.total : 0;
    const rested = earlier ? idle - earlier.idle : 0;
    const isValid = passed > 0 && rested >= 0 && rested <= passed;
    return isValid ? { name, usage: percentOf(passed - rested, passed) } : { name };
  });
  const all = usages.find(({ name }) => name === 'cpu');
  // The `cpu` entry stands for all cores together, so it is kept in the list only when it is the
  // sole entry.
  const cores = usages.length > 1 ? usages.filter((one) => one !== all) : usages;

  const net = (now.net ?? []).map((one) => {
    const earlier = before?.net?.find(({ iface }) => iface === one.iface);
    const rx = earlier ? one.rxBytes - earlier.rxBytes : -1;
    const tx = earlier ? one.txBytes - earlier.txBytes : -1;
    const isValid = seconds > 0 && rx >= 0 && tx >= 0;
    return isValid ? { ...one, rxRate: rx / seconds, txRate: tx / seconds } : one;
  });

  return {
    cpu: { usages: cores, ...(all?.usage !== undefined && { usage: all.usage }) },
    net,
    ...(seconds > 0 &&
      before?.disk &&
      now.disk && { diskTraffic: trafficOf(before.disk, now.disk, seconds) }),
  };
}

function trafficOf(before: NonNullable<Counters['disk']>, now: typeof before, seconds: number) {
  const sectors = { read: 0, write: 0 };
  for (const [name, { reads, writes }] of now) {
    const earlier = before.get(name);
    // A disk that is new or whose counters have fallen adds nothing, so a replaced disk can't pull
    // the sum below zero.
    if (!earlier || reads < earlier.reads || writes < earlier.writes) continue;
    sectors.read += reads - earlier.reads;
    sectors.write += writes - earlier.writes;
  }
  const toRate = (count: number) => Math.round((count * SECTOR_BYTES) / seconds);
  return { read: toRate(sectors.read), write: toRate(sectors.write) };
}
