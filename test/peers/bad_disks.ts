/** File systems that fail: one that has stopped answering, and one that is full. */
import { execFileSync, spawn } from 'node:child_process';
import { accessSync, constants, mkdtempSync, rmdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Takes every request of the kernel and answers the first one alone, which greets. */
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
  process.stdout.write('mounted');
  for (;;) fs.readSync(device, request);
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
  const path = mkdtempSync(join(tmpdir(), 'kv-hung-'));
  const server = spawn(process.execPath, ['-e', FILE_SYSTEM, path], { stdio: ['ignore', 'pipe', 'inherit'] });
  await new Promise((resolve) => server.stdout.once('data', resolve));
  return {
    path,
    end() {
      if (server.killed) return;
      server.kill('SIGKILL');
      execFileSync('umount', ['-l', path]);
      rmdirSync(path);
    },
  };
}

/** It holds a few small files. */
export function smallDisk(): { path: string; end(): void } {
  const path = mkdtempSync(join(tmpdir(), 'kv-small-'));
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=32k', 'small', path]);
  return {
    path,
    end() {
      execFileSync('umount', [path]);
      rmdirSync(path);
    },
  };
}
