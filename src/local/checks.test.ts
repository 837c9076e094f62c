/*
 * Checks which program paths are accepted on Linux and Windows and in what normal form, and which
 * code stands for an error of each origin.
 */
import { expect, test } from 'vitest';
import { LocalCallerError } from '../class/page_document/caller';
import { requireLocalAbsolutePath } from './checks';
import { LocalError, localProfileErrorCode } from './local_error';

// Null stands for a refusal. `/100%/$1` passes because a variable needs a letter, underscore or
// brace after `$`, or a name between two percent signs. The drive's colon is at index 1 and the
// search starts at 2, so it finds just the one before `stream`.
test.each([
  ['linux', '/a/../b//', '/b/'],
  ['linux', '~/work', null],
  ['linux', '/a/$HOME', null],
  ['linux', '/a/%X%', null],
  ['linux', '/100%/$1', '/100%/$1'],
  ['win32', 'C:/Program Files/Shell/shell.exe', 'C:\\Program Files\\Shell\\shell.exe'],
  ['win32', '\\\\server\\share\\shell.exe', '\\\\server\\share\\shell.exe'],
  ['win32', '//server/share/shell.exe', null],
  ['win32', '\\\\?\\C:\\shell.exe', null],
  ['win32', '\\\\.\\pipe\\shell', null],
  ['win32', 'C:\\shell.exe:stream', null],
  ['win32', '%WINDIR%\\shell.exe', null],
  ['win32', 'C:relative', null],
])('the program path on %s: %s', (platform, value, expected) => {
  if (expected === null)
    expect(() => requireLocalAbsolutePath(value, platform)).toThrow('LOCAL_PATH_INVALID');
  else expect(requireLocalAbsolutePath(value, platform)).toBe(expected);
});

test('no system error is named outside the domain', () => {
  expect(localProfileErrorCode(Object.assign(new Error('/secret'), { code: 'ENOENT' }))).toBe(
    'LOCAL_INTERNAL_ERROR',
  );
  expect(localProfileErrorCode(new LocalError('LOCAL_FILE_EXISTS'))).toBe('LOCAL_FILE_EXISTS');
  expect(localProfileErrorCode(new LocalCallerError())).toBe('LOCAL_CALLER_FORBIDDEN');
});
