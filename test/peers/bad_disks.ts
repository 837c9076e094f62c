/** File systems that fail: one that has stopped answering, one that is full, and one that refuses names. */
import { execFileSync, spawn } from 'node:child_process';
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmdirSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/**
 * Takes every request of the kernel and answers the first one alone, which greets. It ends with the test
 * that has started it, or after half a minute, since whoever looks at the folder waits for that.
 */
const FILE_SYSTEM = `
  const fs = require('node:fs');
  const device = fs.openSync('/dev/fuse', 'r+');
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0';
  require('node:child_process').execFileSync('mount', ['-i', '-t', 'fuse', '-o', options, 'hung', process.argv[1]], {
    stdio: ['ignore', 'ignore', 'ignore', device],
  });
  const request = Buffer.alloc(128 * 1024);
  fs.readSync(device, request);
  const greeting = Buffer.alloc(80);
  greeting.writeUInt32LE(greeting.length, 0);
  request.copy(greeting, 8, 8, 16);
  greeting.writeUInt32LE(7, 16);
  greeting.writeUInt32LE(31, 20);
  greeting.writeUInt32LE(65536, 36);
  fs.writeSync(device, greeting);
  const take = () => fs.read(device, request, 0, request.length, null, take);
  take();
  const end = () => process.kill(process.pid, 'SIGKILL');
  process.stdin.on('end', end).resume();
  setTimeout(end, 30_000);
  process.stdout.write('mounted');
`;

/** Only who may mount can have them. */
export function canMount(): boolean {
  try {
    accessSync('/dev/fuse', constants.R_OK | constants.W_OK);
    return process.getuid?.() === 0;
  } catch {
    return false;
  }
}

/** A call on it returns only when the folder ends. */
export async function hungFolder(): Promise<{ path: string; end(): void }> {
  // Not among the other temporary files, where a mere listing would wait for it.
  const parent = mkdtempSync(join(tmpdir(), 'kv-hung-'));
  const path = join(parent, 'folder');
  mkdirSync(path);
  const server = spawn(process.execPath, ['-e', FILE_SYSTEM, path], { stdio: ['pipe', 'pipe', 'inherit'] });
  await new Promise((resolve) => server.stdout.once('data', resolve));
  return {
    path,
    end() {
      if (server.killed) return;
      server.kill('SIGKILL');
      execFileSync('umount', ['-l', path]);
      rmSync(parent, { recursive: true });
    },
  };
}

/** It holds a few small files, unless it is made larger. */
export const smallDisk = (size = '32k') => memoryDisk('tmpfs', `size=${size}`);

/** It tells nobody its size, like the folders of many a network service. */
export const diskOfNoSize = () => memoryDisk('ramfs', 'rw');

function memoryDisk(type: string, options: string): { path: string; end(): void } {
  const path = mkdtempSync(join(tmpdir(), 'kv-memory-'));
  execFileSync('mount', ['-t', type, '-o', options, 'memory', path]);
  return {
    path,
    end() {
      // A test that has failed may still have something open there.
      execFileSync('umount', ['-l', path]);
      rmdirSync(path);
    },
  };
}

const canMountImages = (): boolean => canMount() && existsSync('/dev/loop-control');

/** A disk of 8 MB, each block of which holds a quarter of a page of memory. */
export function diskOfSmallBlocks(): { path: string; end(): void } {
  const parent = mkdtempSync(join(tmpdir(), 'kv-blocks-'));
  const [path, image] = [join(parent, 'folder'), join(parent, 'image')];
  mkdirSync(path);
  writeFileSync(image, '');
  truncateSync(image, 8 * 1024 * 1024);
  execFileSync('/usr/sbin/mkfs.ext4', ['-q', '-b', '1024', '-m', '0', image]);
  execFileSync('mount', ['-o', 'loop', image, path]);
  return {
    path,
    end() {
      execFileSync('umount', ['-l', path]);
      rmSync(parent, { recursive: true });
    },
  };
}

export const canHaveSmallBlocks = (): boolean => canMountImages() && existsSync('/usr/sbin/mkfs.ext4');

const MOUNT_MEMORY_STICK = '/usr/sbin/mount.exfat-fuse';

export const canHaveMemoryStick = (): boolean => canMountImages() && existsSync(MOUNT_MEMORY_STICK);

/** It ignores the case of names, and allows none with ":" or "?". */
export function memoryStick(): { path: string; end(): void } {
  const parent = mkdtempSync(join(tmpdir(), 'kv-stick-'));
  const [path, image] = [join(parent, 'folder'), join(parent, 'image')];
  mkdirSync(path);
  writeFileSync(image, '');
  truncateSync(image, 8 * 1024 * 1024);
  execFileSync('mkfs.exfat', [image], { stdio: 'ignore' });
  const device = execFileSync('losetup', ['--find', '--show', image], { encoding: 'utf8' }).trim();
  execFileSync(MOUNT_MEMORY_STICK, [device, path], { stdio: 'ignore' });
  return {
    path,
    end() {
      execFileSync('umount', [path]);
      execFileSync('losetup', ['--detach', device]);
      rmSync(parent, { recursive: true });
    },
  };
}
