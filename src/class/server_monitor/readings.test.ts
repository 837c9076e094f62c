import { expect, test } from 'vitest';
import { parseCapacity } from './capacity';
import { parseCounters } from './counters';
import { ratesBetween } from './rates';
import { MARKER } from './sections';
import { parseStatic } from './static_info';

const net = (name: string, rx: number, tx: number) => `${name}: ${rx} 10 0 0 0 0 0 0 ${tx} 20 0 0 0 0 0 0`;
const disk = (name: string, reads: number, writes: number) =>
  `8 0 ${name} 1 0 ${reads} 0 1 0 ${writes} 0 0 0 0`;

/** A small server, as its own files show it. */
const FILES = {
  cpu: 'cpu  100 0 100 700 100 0 0 0 50 0\ncpu0 50 0 50 400 0 0 0 0 50 0\ncpu1 50 0 50 300 100 0 0 0 0 0\nintr 5 0',
  mem: 'MemTotal: 1000 kB\nMemFree: 100 kB\nMemAvailable: 600 kB\nBuffers: 50 kB\nCached: 400 kB\nActive(anon): 7 kB\nSwapTotal: 200 kB\nSwapFree: 150 kB\nHugePages_Total: 0',
  net: `Inter-| Receive | Transmit\n face |bytes packets|bytes\n${net('lo', 500, 500)}\n${net('eth0:1', 1000, 9000)}`,
  disk: ['sda', 'sda1', 'dm-0', 'loop0', 'nvme0n1', 'nvme0n1p1', 'vdb']
    .map((name) => disk(name, 1000, 2000))
    .join('\n'),
  uptime: '90000.50 170000.00',
};

const outputOf = (files: Partial<typeof FILES>) =>
  Object.entries(files)
    .map(([name, text]) => `${MARKER}${name}\n${text}\n`)
    .join('\n');
const read = (changes: Partial<typeof FILES> = {}) => parseCounters(outputOf({ ...FILES, ...changes }));

test('use and rates are what has happened between two looks, by the clock of the server', () => {
  expect(ratesBetween(undefined, read())).toMatchObject({
    cpu: { usage: 0, sampleReady: false },
    net: [{ rxRate: 0 }, { rxRate: 0 }],
    disk: { read: 0, write: 0 },
  });
  const later = read({
    cpu: 'cpu  200 0 100 800 200 0 0 0 90 0\ncpu0 150 0 50 400 0 0 0 0 90 0\ncpu1 50 0 50 400 200 0 0 0 0 0',
    // The loopback's counters have begun anew, and a second card is new.
    net: `${net('lo', 100, 900)}\n${net('eth0:1', 6000, 10_000)}\n${net('eth1', 70_000, 0)}`,
    // Of two disks one has been changed for another.
    disk: `${disk('sda', 1100, 2300)}\n${disk('sda1', 9999, 9999)}\n${disk('vdb', 10, 9999)}`,
    uptime: '90010.50 1',
  });
  const { cpu, net: interfaces, disk: throughput } = ratesBetween(read(), later);
  expect(cpu).toEqual({
    usage: 33.33,
    usages: [
      { name: 'cpu0', usage: 100 },
      { name: 'cpu1', usage: 0 },
    ],
    sampleReady: true,
  });
  expect(interfaces.map(({ iface, rxRate, txRate }) => [iface, rxRate, txRate])).toEqual([
    ['lo', 0, 0],
    ['eth0:1', 500, 100],
    ['eth1', 0, 0],
  ]);
  expect(throughput).toEqual({ read: 100 * 51.2, write: 300 * 51.2 });
});

test('memory that programs could still get is not used, on old kernels too', () => {
  expect(read().mem).toMatchObject({
    memTotal: 1_024_000,
    memUsed: 409_600,
    memUsagePercent: 40,
    swapUsed: 51_200,
    swapUsagePercent: 25,
  });
  const old = 'MemTotal: 1000 kB\nMemFree: 100 kB\nCached: 300 kB\nSReclaimable: 80 kB\nShmem: 30 kB';
  expect(read({ mem: old }).mem).toMatchObject({ memUsagePercent: 55, swapUsagePercent: 0 });
});

test.each<[string, () => unknown]>([
  ['processor times cut short', () => read({ cpu: 'cpu 1 2 3' })],
  ['no line for all cores', () => read({ cpu: 'cpu0 1 2 3 4' })],
  ['an interface with too few counters', () => read({ net: 'eth0: 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15' })],
  ['no memory', () => read({ mem: 'MemTotal: 0 kB' })],
  ['an output that ends early', () => parseCounters(outputOf({ cpu: FILES.cpu, mem: FILES.mem }))],
  ['a disk without size', () => parseCapacity('1B-blocks Used Avail\n0 0 0')],
  ['a complaint among the sizes', () => parseCapacity('1B-blocks Used Avail\n10 5 5\ndf: /mnt: error')],
])('%s is no reading', (_, parse) => {
  expect(parse).toThrow('服务器监控数据格式无效');
});

test('what a server says of itself is read, never run, and may be missing', () => {
  const text = `${MARKER}os\nPRETTY_NAME="x"\nNAME='Old $(reboot)'\nVERSION="12 (book"worm)"\n\n${MARKER}model\nmodel name\t: Some CPU @ 2.00GHz`;
  expect(parseStatic(text)).toEqual({
    name: 'Old $(reboot)',
    version: '12 (book"worm)',
    modelName: 'Some CPU @ 2.00GHz',
  });
  expect(parseStatic(`${MARKER}os\n\n${MARKER}model`)).toEqual({ name: '', version: '', modelName: '' });
  expect(parseCapacity('1B-blocks Used Avail\n  100 30 60\n 100 20 80\n')).toEqual({
    totalSize: 200,
    totalUsed: 50,
    totalAvail: 140,
    totalPercent: 25,
  });
});
