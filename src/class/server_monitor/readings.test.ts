/*
 * Checks how the text that a server prints becomes figures: counters and the rates between two
 * looks, disk use, and the facts about the system. The counter tests build a whole output from
 * `FILES`, with single parts replaced, and pass it through `parseCounters`. The disk tests go
 * through `disksIn` and `parseDisks` in the same order as the sampler does.
 */
import { expect, test } from 'vitest';
import { parseCounters } from './counters';
import { disksIn, parseDisks } from './disks';
import { ratesBetween } from './rates';
import { MARKER } from './sections';
import { parseStatic } from './static_info';

const net = (name: string, rx: number, tx: number) => `${name}: ${rx} 10 0 0 0 0 0 0 ${tx} 20 0 0 0 0 0 0`;
const disk = (name: string, reads: number, writes: number) =>
  `8 0 ${name} 1 0 ${reads} 0 1 0 ${writes} 0 0 0 0`;

/** The figures of a small server, as its own files show them. */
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
  const first = ratesBetween(undefined, read());
  expect([first.cpu.usage, first.net[1]?.rxRate, first.diskTraffic]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  const later = read({
    cpu: 'cpu  200 0 100 800 200 0 0 0 90 0\ncpu0 150 0 50 400 0 0 0 0 90 0\ncpu1 50 0 50 400 200 0 0 0 0 0',
    // The loopback's counters have begun anew, and a second card is new.
    net: `${net('lo', 100, 900)}\n${net('eth0:1', 6000, 10_000)}\n${net('eth1', 70_000, 0)}`,
    // One of the two disks has been replaced.
    disk: `${disk('sda', 1100, 2300)}\n${disk('sda1', 9999, 9999)}\n${disk('vdb', 10, 9999)}`,
    uptime: '90010.50 1',
  });
  const { cpu, net: interfaces, diskTraffic } = ratesBetween(read(), later);
  // For all cores 300 ticks have passed, 100 each of user, idle and waiting time. Waiting counts
  // as rest, so the use is 100 / 300. The ninth number grew by 40 but isn't added, or the result
  // would be 41.18.
  expect(cpu).toEqual({
    usage: 33.33,
    usages: [
      { name: 'cpu0', usage: 100 },
      { name: 'cpu1', usage: 0 },
    ],
  });
  // In ten seconds `eth0:1` received 5000 bytes and sent 1000. One fallen counter is enough to
  // drop both rates of `lo`, though its sent bytes rose.
  expect(interfaces.map(({ iface, rxRate, txRate }) => [iface, rxRate, txRate])).toEqual([
    ['lo', undefined, undefined],
    ['eth0:1', 500, 100],
    ['eth1', undefined, undefined],
  ]);
  // Only `sda` counts, with 100 sectors read and 300 written: 100 * 512 / 10 gives 5120 bytes a
  // second. The partition `sda1` would count the same traffic twice, and the counters of `vdb`
  // have fallen.
  expect(diskTraffic).toEqual({ read: 100 * 51.2, write: 300 * 51.2 });
});

test('memory that programs could still get is not used, on old kernels too', () => {
  expect(read().mem).toMatchObject({
    memTotal: 1_024_000,
    memAvailable: 614_400,
    memUsagePercent: 40,
    // Buffers count as a part of the cache, as `free` shows it.
    cached: 460_800,
  });
  const old = 'MemTotal: 1000 kB\nMemFree: 100 kB\nCached: 300 kB\nSReclaimable: 80 kB\nShmem: 30 kB';
  // Without `MemAvailable` it is estimated as 100 free + 300 cached + 80 reclaimable - 30 shared =
  // 450 kB, which leaves 55 percent used.
  expect(read({ mem: old }).mem).toMatchObject({ memUsagePercent: 55 });
});

test.each<[string, Partial<typeof FILES>]>([
  ['processor times cut short', { cpu: 'cpu 1 2 3' }],
  ['no line for all cores', { cpu: 'cpu0 1 2 3 4' }],
  ['an interface with too few counters', { net: 'eth0: 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15' }],
  ['no memory', { mem: 'MemTotal: 0 kB' }],
  ['no disk of its own', { disk: disk('loop0', 1, 1) }],
  ['a file that is missing', { uptime: '' }],
])('%s costs that figure alone', (_, changes) => {
  const [missing = ''] = Object.keys(changes);
  const others = Object.keys(FILES).filter((name) => name !== missing);
  // A figure that can't be read must have no key at all, since a key holding undefined would still
  // be listed here. The order of the keys is compared too.
  expect(Object.keys(read(changes))).toEqual(others);
});

test('an answer without any figure is none', () => {
  // In the sampler this error comes before `last` is set, so such an answer can't become the base
  // of the next rates.
  expect(() => parseCounters('Welcome!')).toThrow('服务器监控数据格式无效');
});

/** Gives each disk as "mount percent". */
function shownDisks(mounts: string[], sizes: string[]): string[] {
  const disks = disksIn(mounts.join('\n'));
  // The device name has a space in it, so columns can't be found by counting words from the left.
  const rows = sizes.map((row) => `/dev/some disk ${row}`);
  const output = ['Filesystem 1024-blocks Used Available Capacity Mounted on', ...rows].join('\n');
  return parseDisks(output, disks).map(({ mount, percent }) => `${mount} ${percent}`);
}

// Each case gives the mounts, the rows of `df` and the disks expected. `\040` is how the mount
// table writes a space, while `df` prints the space itself. In the pool each file system has its
// own used space but all share the free space, so /tank is (200 + 100) / (300 + 200) = 60 percent.
// In the last case the later mount on /data covers the local disk, so a question about that path
// would reach the share.
test.each<[string, string[], string[], string[]]>([
  [
    'the fullest first, and neither packages nor shares',
    [
      '/dev/sda2 / ext4 rw',
      '/dev/loop1 /snap/core squashfs ro',
      '/dev/loop2 /snap/old ext4 ro',
      'nas:/share /mnt/share nfs4 rw',
      '/dev/sdb1 /mnt/my\\040data ext4 rw',
      'tmpfs /run tmpfs rw',
    ],
    ['1000 400 551 43% /', '500 499 0 100% /mnt/my data', '7 7 0 100% /snap/core'],
    ['/mnt/my data 100', '/ 43'],
  ],
  [
    'a disk once for all its subvolumes',
    ['/dev/sda2 /home btrfs rw', '/dev/sda2 / btrfs rw', '/dev/sda1 /boot/efi vfat rw'],
    ['1000 100 900 10% /home', '1000 100 900 10% /', '10 1 9 10% /boot/efi'],
    ['/ 10', '/boot/efi 10'],
  ],
  [
    'a container by its root, though single files of it are mounts',
    ['overlay / overlay rw', '/dev/vda1 /etc/hosts ext4 rw', '/dev/vdb1 /data ext4 rw'],
    ['10000 5000 5000 50% /', '10000 5001 4999 51% /etc/hosts', '10000 9000 1000 90% /data'],
    ['/data 90', '/ 50'],
  ],
  [
    'the file systems of a pool together',
    ['tank/home /tank/home zfs rw', 'tank /tank zfs rw'],
    ['400 200 200 50% /tank/home', '300 100 200 34% /tank'],
    ['/tank 60'],
  ],
  [
    'what a share hides is not asked for',
    ['/dev/sda1 / ext4 rw', '/dev/sdb1 /data ext4 rw', 'nas:/data /data nfs rw'],
    ['10 5 5 50% /', '10 9 1 90% /data'],
    ['/ 50'],
  ],
])('disks: %s', (_, mounts, sizes, shown) => {
  expect(shownDisks(mounts, sizes)).toEqual(shown);
});

test('what a server says of itself is read, never run, and may be missing', () => {
  // `PRETTY_NAME` comes first to show that `NAME` is matched only at the start of a line. Just the
  // outer pair of quotes is removed, so the one inside the version stays.
  const text = `${MARKER}os\nPRETTY_NAME="x"\nNAME='Old $(reboot)'\nVERSION="12 (book"worm)"\n\n${MARKER}model\nmodel name\t: Some CPU @ 2.00GHz`;
  expect(parseStatic(text)).toEqual({
    name: 'Old $(reboot)',
    version: '12 (book"worm)',
    modelName: 'Some CPU @ 2.00GHz',
    routeInterface: '',
  });
  // `VERSION_ID` steps in when there is no `VERSION`. The empty model part loses its line break to
  // the next marker, so `splitSections` drops it. Of two routes the first counts.
  expect(parseStatic(`${MARKER}os\nVERSION_ID=3.20\n${MARKER}model\n${MARKER}route\neth0\neth1`)).toEqual({
    name: '',
    version: '3.20',
    modelName: '',
    routeInterface: 'eth0',
  });
});
