/*
 * Checks how local paths are split and compared on each platform, with the platform passed in, so
 * that the Windows cases run anywhere.
 */
import { expect, test } from 'vitest';
import { isPathIn, isSameLocalPath, localPathRoot } from './local_paths';

// A share's root is server plus share name, with the separator after it only if the path has one.
// Device paths such as `\\.\pipe` have no root, nor does any path while the platform is unknown.
test.each([
  ['linux', '/srv/data', '/'],
  ['darwin', 'srv', ''],
  ['win32', 'C:\\Users\\me', 'C:\\'],
  ['win32', '\\\\?\\d:\\very\\long', '\\\\?\\d:\\'],
  ['win32', '\\\\nas\\media\\films', '\\\\nas\\media\\'],
  ['win32', '\\\\nas\\media', '\\\\nas\\media'],
  ['win32', '\\\\?\\UNC\\nas\\media\\films', '\\\\?\\UNC\\nas\\media\\'],
  ['win32', '\\\\.\\pipe\\name', ''],
  ['win32', 'Users\\me', ''],
  [undefined, '/srv', ''],
] as const)('on %s the root of %s is "%s"', (platform, path, root) => {
  expect(localPathRoot(path, platform)).toBe(root);
});

test('only Windows takes paths of another letter case for the same', () => {
  expect(isSameLocalPath('C:\\Temp', 'c:\\temp', 'win32')).toBe(true);
  expect(isSameLocalPath('/Temp', '/temp', 'darwin')).toBe(false);
});

// For "/srv/database" the first ten characters, "/srv/datab", are compared with "/srv/data/" and
// differ. Roots that already end in a separator, such as "/", don't get a second one.
test.each([
  ['linux', '/srv/data', '/srv/data', true],
  ['linux', '/srv/data/a', '/srv/data', true],
  ['linux', '/srv/data', '/', true],
  ['linux', '/srv/database', '/srv/data', false],
  ['linux', '/srv', '/srv/data', false],
  ['linux', '/SRV/a', '/srv', false],
  ['win32', 'c:\\users\\me', 'C:\\Users', true],
  ['win32', 'C:\\Users', 'C:\\', true],
] as const)('on %s it holds that %s belongs to %s: %s', (platform, path, root, expected) => {
  expect(isPathIn(path, root, platform)).toBe(expected);
});
