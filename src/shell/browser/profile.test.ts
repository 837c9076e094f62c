/*
 * Checks on a small, filled disk that a view's folder fails loudly when its settings can't be
 * written, while the main profile carries on without them and catches up later. Both tests run
 * only where such a disk can be mounted.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { isPrepared, prepareProfile, prepareViewFolder } from './profile';

test.runIf(canMount())('no site is shown whose way through the proxy could not be written down', () => {
  const disk = smallDisk();
  try {
    const rest = join(disk.path, 'rest');
    expect(() => writeFileSync(rest, Buffer.alloc(1024 * 1024))).toThrow('ENOSPC');
    expect(() => prepareViewFolder(disk.path, 1, 4000)).toThrow('ENOSPC');
    rmSync(rest);
    // A file left by the failed attempt would be taken for finished settings, so this also shows
    // that it was removed.
    const preferences = join(disk.path, prepareViewFolder(disk.path, 1, 4000), 'Preferences');
    expect(readFileSync(preferences, 'utf8')).toContain('127.0.0.1:4000');
  } finally {
    disk.end();
  }
});

test.runIf(canMount())(
  'a profile that was begun on a full disk gets its settings at a later start',
  async () => {
    const disk = smallDisk();
    try {
      const rest = join(disk.path, 'rest');
      expect(() => writeFileSync(rest, Buffer.alloc(1024 * 1024))).toThrow('ENOSPC');
      await prepareProfile(disk.path);
      expect(isPrepared(disk.path)).toBe(false);
      rmSync(rest);
      // The file as the browser has written it meanwhile.
      writeFileSync(join(disk.path, 'Default/Preferences'), '{"browser":{}}');
      await prepareProfile(disk.path);
      expect(isPrepared(disk.path)).toBe(true);
    } finally {
      disk.end();
    }
  },
);
