import type { CoreUsage, InterfaceFigures } from '../../types/server_monitor';
import type { Counters } from './counters';
import { percentOf } from './sections';

interface Rates {
  cpu: { usage: number; usages: CoreUsage[]; sampleReady: boolean };
  net: InterfaceFigures[];
  disk: { read: number; write: number };
}

const SECTOR_BYTES = 512;

/**
 * What has happened between two looks at a server, by the server's own clock. Without an earlier look, and
 * where a counter has begun anew, a rate is zero.
 */
export function ratesBetween(before: Counters | undefined, now: Counters): Rates {
  const seconds = before ? now.uptime - before.uptime : 0;

  const usages = [...now.cpu].map(([name, { total, idle }]) => {
    const earlier = before?.cpu.get(name);
    const passed = earlier ? total - earlier.total : 0;
    const rested = earlier ? idle - earlier.idle : 0;
    const isValid = seconds > 0 && passed > 0 && rested >= 0 && rested <= passed;
    return { name, usage: isValid ? percentOf(passed - rested, passed) : 0, isValid };
  });
  const all = usages.find(({ name }) => name === 'cpu');
  const cores = usages.length > 1 ? usages.filter((one) => one !== all) : usages;

  const net = now.net.map((one) => {
    const earlier = before?.net.find(({ iface }) => iface === one.iface);
    const rx = earlier ? one.rxBytes - earlier.rxBytes : 0;
    const tx = earlier ? one.txBytes - earlier.txBytes : 0;
    const isValid = seconds > 0 && rx >= 0 && tx >= 0;
    return { ...one, rxRate: isValid ? rx / seconds : 0, txRate: isValid ? tx / seconds : 0 };
  });

  const disk = { read: 0, write: 0 };
  for (const [name, { reads, writes }] of seconds > 0 ? now.disk : []) {
    const earlier = before?.disk.get(name);
    if (!earlier || reads < earlier.reads || writes < earlier.writes) continue;
    disk.read += reads - earlier.reads;
    disk.write += writes - earlier.writes;
  }
  const toRate = (sectors: number) => (sectors === 0 ? 0 : Math.round((sectors * SECTOR_BYTES) / seconds));

  return {
    cpu: {
      usage: all?.usage ?? 0,
      usages: cores.map(({ name, usage }) => ({ name, usage })),
      sampleReady: all?.isValid ?? false,
    },
    net,
    disk: { read: toRate(disk.read), write: toRate(disk.write) },
  };
}
