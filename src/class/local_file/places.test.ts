/*
 * Fills the limits of Places step by step, with paths on a small disk and outside it, where a disk
 * can be mounted.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canMount, smallDisk } from '../../../test/peers/bad_disks';
import { Places } from './places';

test.runIf(canMount())('a disk that keeps all its places leaves the others theirs', () => {
  const page = { webContentsId: 1, rendererGenerationId: 'page' };
  const places = new Places(4, 2);
  const disk = smallDisk();
  try {
    const onDisk = () => places.take(page, join(disk.path, 'folder/file'));
    const [first] = [onDisk(), onDisk()];
    expect(onDisk).toThrow('LOCAL_RESOURCE_LIMIT');
    places.take(page, `${disk.path}-beside`);
    first?.[Symbol.dispose]();
    onDisk();
    // Two places on the disk, one beside it and this one reach the total of four, so another page
    // is refused its first.
    places.take(page, '/');
    expect(() => places.take({ ...page, rendererGenerationId: 'other' }, '/')).toThrow(
      'LOCAL_RESOURCE_LIMIT',
    );
  } finally {
    disk.end();
  }
});
