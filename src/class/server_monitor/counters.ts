import type { InterfaceFigures, MemoryFigures } from '../../types/server_monitor';
import { invalidData, SshMonitorError } from './errors';
import { countOf, linesOf, MARKER, percentOf, splitSections } from './sections';

/** What a server has counted since its start, as far as it tells. Two of these records give the rates. */
export interface Counters {
  /** Processor times in clock ticks. The name "cpu" is all cores together, and "cpu0" the first one. */
  cpu?: Map<string, CpuTimes>;
  mem?: MemoryFigures;
  net?: Omit<InterfaceFigures, 'rxRate' | 'txRate'>[];
  /** The sectors of each whole disk by its name. */
  disk?: Map<string, DiskSectors>;
  /** Seconds since the server's start. */
  uptime?: number;
}

export interface CpuTimes {
  total: number;
  idle: number;
}

export interface DiskSectors {
  reads: number;
  writes: number;
}

const FILES = {
  cpu: '/proc/stat',
  mem: '/proc/meminfo',
  net: '/proc/net/dev',
  disk: '/proc/diskstats',
  uptime: '/proc/uptime',
};

/** Reads all files in one command, so that the figures belong to one moment. */
export const SSH_MONITOR_SAMPLE_COMMAND = Object.entries(FILES)
  .flatMap(([name, file]) => [`printf '\\n${MARKER}${name}\\n'`, `cat ${file}`])
  .join('\n');

/** Reads each figure for itself, since a container may lack any of the files. */
export function parseCounters(output: string): Counters {
  const sections = splitSections(output);
  const counters: Counters = {};
  const read = <Name extends keyof Counters>(name: Name, parse: (text: string) => Counters[Name]) => {
    const text = sections.get(name);
    if (!text) return;
    try {
      const figures = parse(text);
      if (figures !== undefined) counters[name] = figures;
    } catch (error) {
      if (!(error instanceof SshMonitorError)) throw error;
    }
  };
  read('cpu', parseCpu);
  read('mem', parseMemory);
  read('net', parseInterfaces);
  read('disk', parseDiskSectors);
  read('uptime', (text) => countOf(text.split(/\s/)[0]));
  if (Object.keys(counters).length === 0) throw invalidData();
  return counters;
}

/** Only lines of processors are read: others have thousands of numbers on a big server. */
const PROCESSOR = /^cpu\d*(?!\S)/;

/** Takes only the first eight numbers, since the later ones are already part of them. */
function parseCpu(text: string): Map<string, CpuTimes> {
  const cpu = new Map<string, CpuTimes>();
  for (const line of linesOf(text)) {
    if (!PROCESSOR.test(line)) continue;
    const [name = '', ...words] = line.split(/\s+/);
    const times = words.slice(0, 8).map((word) => countOf(word) ?? fail());
    const [, , , idle = fail(), waiting = 0] = times;
    cpu.set(name, { total: times.reduce((sum, time) => sum + time, 0), idle: idle + waiting });
  }
  return cpu.has('cpu') ? cpu : fail();
}

function parseMemory(text: string): MemoryFigures {
  const sizes = new Map<string, number>();
  for (const [, name = '', size] of text.matchAll(/^[ \t]*(\w+):[ \t]+(\d+)[ \t]+kB[ \t]*$/gm)) {
    sizes.set(name, Number(size) * 1024);
  }
  const size = (name: string) => sizes.get(name) ?? 0;
  const memTotal = size('MemTotal');
  const cached = size('Buffers') + size('Cached') + size('SReclaimable');
  if (memTotal === 0) throw invalidData();
  // Kernels before 3.14 don't tell how much memory programs could still get, so it is worked out.
  const guess = size('MemFree') + cached - size('Shmem');
  const memAvailable = Math.min(memTotal, Math.max(0, sizes.get('MemAvailable') ?? guess));
  const memUsed = memTotal - memAvailable;
  return { memTotal, memAvailable, cached, memUsed, memUsagePercent: percentOf(memUsed, memTotal) };
}

/** Takes the last colon for the end of a name, since the name of an alias has a colon of its own. */
function parseInterfaces(text: string): Counters['net'] {
  return linesOf(text).flatMap((line) => {
    const nameEnd = line.lastIndexOf(':');
    if (nameEnd < 0) return [];
    const counts = line
      .slice(nameEnd + 1)
      .trim()
      .split(/\s+/)
      .map((word) => countOf(word) ?? fail());
    if (counts.length < 16) throw invalidData();
    const [rxBytes = 0, rxPackets = 0, , , , , , , txBytes = 0, txPackets = 0] = counts;
    return { iface: line.slice(0, nameEnd).trim(), rxBytes, rxPackets, txBytes, txPackets };
  });
}

/**
 * The names of whole disks. What goes to a partition, or through a mapped device, goes to a whole disk too,
 * and must not count twice.
 */
const WHOLE_DISK = /^(?:(?:sd|vd|xvd)[a-z]+|nvme\d+n\d+|mmcblk\d+)$/;

function parseDiskSectors(text: string): Counters['disk'] {
  const disks = new Map<string, DiskSectors>();
  for (const line of linesOf(text)) {
    const words = line.split(/\s+/);
    const name = words[2] ?? '';
    if (!WHOLE_DISK.test(name)) continue;
    if (words.length < 14) throw invalidData();
    disks.set(name, { reads: countOf(words[5]) ?? fail(), writes: countOf(words[9]) ?? fail() });
  }
  return disks.size > 0 ? disks : undefined;
}

function fail(): never {
  throw invalidData();
}
