/*
 * Checks which sources and targets are accepted on each platform by path text alone, and where the
 * limit on their number lies.
 */
import { expect, test } from 'vitest';
import { parseLocalTransferSourcePaths, validateLocalTransferLocalPaths } from './paths';

// Containment goes by whole names: "/a" may be copied into "/ab", but not into "/a/b". A file may
// go to the folder it is already in, so "/a/b.txt" into "/a/." passes.
test.each([
  ['linux', ['/a/b.txt'], '/a/.', null],
  ['linux', ['/'], '/a', 'LOCAL_PATH_INVALID'],
  ['linux', ['relative'], '/a', 'LOCAL_PATH_INVALID'],
  ['linux', ['/a'], '/a/b', 'LOCAL_PATH_INVALID'],
  ['linux', ['/a'], '/ab', null],
  ['linux', ['/a', '/a'], '/c', 'LOCAL_REQUEST_INVALID'],
  ['linux', ['/a/b', '/a'], '/c', 'LOCAL_REQUEST_INVALID'],
  ['linux', [], '/c', 'LOCAL_REQUEST_INVALID'],
  ['win32', ['C:\\a', 'c:\\A'], 'D:\\', 'LOCAL_REQUEST_INVALID'],
  ['win32', ['C:\\a:stream'], 'D:\\', 'LOCAL_PATH_INVALID'],
  ['win32', ['E:\\Temp\\a'], 'e:\\temp\\', null],
  ['win32', ['\\\\server\\share\\a'], '\\\\SERVER\\SHARE\\A\\b', 'LOCAL_PATH_INVALID'],
] as const)('on %s %j into %s: %s', (platform, sources, target, code) => {
  const validate = () => validateLocalTransferLocalPaths(sources, target, platform);
  if (code) expect(validate).toThrow(code);
  else expect(validate).not.toThrow();
});

test('whoever copies too many files is told so', () => {
  // One more than the limit; without the first, exactly the 1000 that are still allowed remain.
  const paths = Array.from({ length: 1001 }, (_, at) => `/a/${at}`);
  expect(() => parseLocalTransferSourcePaths(paths, 'linux')).toThrow('LOCAL_TRANSFER_LIMIT');
  expect(parseLocalTransferSourcePaths(paths.slice(1), 'linux')).toHaveLength(1000);
});
