/*
 * Pins down which paths count as the server's root, and how a path is split into a directory and
 * the one name to archive.
 */
import { expect, test } from 'vitest';
import { getSftpArchiveSource, isSftpRemoteRootPath } from './remote_path';

test.each([
  ['/', true],
  ['//', true],
  ['/./', true],
  ['/srv/..', true],
  ['/var/../', true],
  ['/root', false],
  ['srv/..', false],
  ['C:\\', false],
  ['\\', false],
  ['', false],
])('%j is the root: %s', (path, isRoot) => {
  expect(isSftpRemoteRootPath(path)).toBe(isRoot);
});

test('an archive holds one name, taken from the path as it is written', () => {
  expect(getSftpArchiveSource('/srv/releases/app/')).toEqual({ directory: '/srv/releases', basename: 'app' });
  // The `..` stays, since `link` may be a symbolic link, whose parent needn't be /srv.
  expect(getSftpArchiveSource('/srv/link/../target')).toEqual({
    directory: '/srv/link/..',
    basename: 'target',
  });
  expect(getSftpArchiveSource('name')).toEqual({ directory: '.', basename: 'name' });
  expect(() => getSftpArchiveSource('  ')).toThrow('远程路径不能为空');
  expect(() => getSftpArchiveSource('/var/../')).toThrow('不支持操作远程根目录');
  // The second path normalizes to /srv/, so it passes the root check and is refused for its last
  // name, `..`.
  for (const path of ['/srv/app/.', '/srv/app/../']) {
    expect(() => getSftpArchiveSource(path)).toThrow('远程路径必须指向具体文件或目录');
  }
});
