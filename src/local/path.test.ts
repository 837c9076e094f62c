import { expect, test } from 'vitest';
import { LocalCallerError } from '../class/page_document/caller';
import { LocalError } from './local_error';
import {
  isLocalFilePathWithin,
  localFileErrorCode,
  normalizeLocalFilePath,
  requireLocalFileName,
} from './path';

const REFUSED = null;

function outcome(accept: () => unknown): unknown {
  try {
    return accept();
  } catch (error) {
    expect(error).toBeInstanceOf(LocalError);
    return REFUSED;
  }
}

test.each([
  ['linux', '/中文 空格/a/../b//', '/中文 空格/b'],
  ['linux', '/literal$HOME/%test%/a\\b', '/literal$HOME/%test%/a\\b'],
  ['linux', '//..//', '/'],
  ['linux', `/${'a'.repeat(32_766)}`, `/${'a'.repeat(32_766)}`],
  ['linux', `/${'a'.repeat(32_767)}`, REFUSED],
  ['linux', 'relative', REFUSED],
  ['linux', '/a\0b', REFUSED],
  ['linux', ['/a'], REFUSED],
  ['win32', 'C:/中文/a/../b/', 'C:\\中文\\b'],
  ['win32', 'c:\\', 'c:\\'],
  ['win32', '\\\\?\\C:\\a\\..\\b', 'C:\\b'],
  ['win32', '\\\\?\\UNC\\server\\share\\a\\..', '\\\\server\\share\\'],
  ['win32', '\\\\server\\share', '\\\\server\\share\\'],
  ['win32', 'C:\\CON\\..\\console', 'C:\\console'],
  ['win32', 'C:relative', REFUSED],
  ['win32', '\\root-relative', REFUSED],
  ['win32', '\\\\.\\pipe\\x', REFUSED],
  ['win32', '\\\\?\\GLOBALROOT\\x', REFUSED],
  ['win32', '\\\\?\\UNC\\?\\C:\\x', REFUSED],
  ['win32', '\\\\server', REFUSED],
  ['win32', '\\\\server\\share.\\a', REFUSED],
  ['win32', 'C:\\a:stream', REFUSED],
  ['win32', 'C:\\NUL', REFUSED],
  ['win32', 'C:\\a\\com¹.txt\\b', REFUSED],
  ['win32', 'C:\\a. ', REFUSED],
])('the path on %s: %j', (platform, value, expected) => {
  const path = outcome(() => normalizeLocalFilePath(value, platform));
  expect(path).toBe(expected);
  if (path !== REFUSED) expect(normalizeLocalFilePath(path, platform)).toBe(path);
});

test('a name that the file system would change or refuse is never accepted', () => {
  const refusedEverywhere = ['', '  ', '.', '..', 'a/b', 'a\0', 'a\n', 'a\x7f', '文'.repeat(86), 7];
  const refusedOnWindows = [
    'CON.txt',
    'LPT¹',
    'COM9.a',
    'a.',
    'a ',
    'a\\b',
    'a:stream',
    'a*',
    'a'.repeat(256),
  ];
  const accepted = (platform: string) => (name: unknown) =>
    outcome(() => requireLocalFileName(name, platform)) === name;

  expect(refusedEverywhere.filter(accepted('linux'))).toEqual([]);
  expect(refusedOnWindows.filter(accepted('win32'))).toEqual([]);
  expect([' 中文 $x ', 'a\\b', 'CON', 'a.'].every(accepted('linux'))).toBe(true);
  expect(['a'.repeat(255), 'COM0', 'CONTROL', '..b', '文'.repeat(86)].every(accepted('win32'))).toBe(true);
});

test.each([
  ['linux', '/a', '/a/b', true],
  ['linux', '/a', '/a/..b', true],
  ['linux', '/', '/a', true],
  ['linux', '/a', '/ab', false],
  ['linux', '/a', '/A/b', false],
  ['linux', '/a/b', '/a/b/../c', false],
  ['win32', 'C:\\A', 'c:\\a\\b', true],
  ['win32', 'C:\\', 'c:\\a', true],
  ['win32', '\\\\S\\share', '\\\\s\\share\\a', true],
  ['win32', '\\\\s\\share', '\\\\s\\other\\b', false],
  ['win32', 'C:\\a', 'D:\\a\\b', false],
])('on %s, %s holds %s: %s', (platform, root, candidate, expected) => {
  expect(isLocalFilePathWithin(root, candidate, platform)).toBe(expected);
});

test('a failure leaves the domain as one code', () => {
  const failures: [unknown, string][] = [
    [new LocalError('LOCAL_LIST_EXPIRED'), 'LOCAL_LIST_EXPIRED'],
    [new LocalError('LOCAL_PROFILE_INVALID'), 'LOCAL_PROFILE_INVALID'],
    [Object.assign(new Error('/secret'), { code: 'ENOENT' }), 'LOCAL_FILE_NOT_FOUND'],
    [new LocalCallerError(), 'LOCAL_CALLER_FORBIDDEN'],
    [{ code: 'LOCAL_TRANSFER_LIMIT' }, 'LOCAL_INTERNAL_ERROR'],
    [new Error('/secret'), 'LOCAL_INTERNAL_ERROR'],
    [null, 'LOCAL_INTERNAL_ERROR'],
  ];
  for (const [failure, code] of failures) expect(localFileErrorCode(failure)).toBe(code);
});
