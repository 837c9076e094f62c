/*
 * Checks the path rules for upload and download targets, the keys under which local files are
 * claimed, and the claims themselves. The platform is passed in by hand, so Windows and Linux
 * cases stand side by side in the tables. Rows go through `outcome`, which makes the expected
 * refusal a value that a table can hold.
 */
import { expect, test } from 'vitest';
import { TransferError } from '../../common/transfer_error';
import {
  normalizeLocalTransferClaimTarget,
  resolveSftpDownloadTarget,
  resolveSftpUploadTarget,
  TargetClaims,
} from './targets';

const REFUSED = Symbol('refused');

/**
 * Only a `TransferError` with this one code counts as a refusal. Any other error is thrown again,
 * so a crash in a resolver fails the test instead of passing for a refused path.
 */
function outcome(resolve: () => string): string | symbol {
  try {
    return resolve();
  } catch (error) {
    if (error instanceof TransferError && error.code === 'SFTP_TRANSFER_INVALID') return REFUSED;
    throw error;
  }
}

// The server's directory follows POSIX rules on both platforms, while the source follows those of
// the named one. A root has no last part, and `/tmp/..` ends in `..`, which isn't resolved first.
// In the last row the directory has 8191 characters and the joined target would have 8193.
test.each([
  ['win32', '/srv//target/../target', 'C:\\Users\\me\\report.txt', '/srv/target/report.txt'],
  ['win32', '/srv', 'C:/Users/me/folder/', '/srv/folder'],
  ['win32', '/srv', 'C:\\', REFUSED],
  ['linux', '/srv\\literal', '/tmp/file\\name.txt', '/srv\\literal/file\\name.txt'],
  ['linux', '/srv', '/', REFUSED],
  ['linux', '/srv', '/tmp/..', REFUSED],
  ['linux', 'srv', '/tmp/a', REFUSED],
  ['linux', '/srv', 'tmp/a', REFUSED],
  ['linux', '/srv', '/tmp/a\nb', REFUSED],
  ['linux', `/${'d'.repeat(8190)}`, '/tmp/a', REFUSED],
])('on %s an upload into %j of %j', (platform, directory, source, target) => {
  expect(outcome(() => resolveSftpUploadTarget(directory, source, platform))).toBe(target);
});

// `con.txt` is refused on Windows and fine on Linux: the names are judged by the platform they are
// written on.
test.each([
  ['win32', 'C:\\downloads', 'data.txt', 'C:\\downloads\\data.txt'],
  ...['..\\victim.txt', 'C:secret', 'data.txt:stream', 'NUL', 'con.txt', 'COM1', 'trail.', 'trail '].map(
    (name) => ['win32', 'C:\\downloads', name, REFUSED] as const,
  ),
  ['linux', '/downloads/', 'con.txt', '/downloads/con.txt'],
  ['linux', '/', ' a\\b ', '/ a\\b '],
  ...['', '.', '..', '../victim.txt', 'a\nb'].map((name) => ['linux', '/downloads', name, REFUSED] as const),
] as const)('on %s a download into %j of %j', (platform, directory, name, target) => {
  expect(outcome(() => resolveSftpDownloadTarget(directory, name, platform))).toBe(target);
});

// The first pair both become `c:\data\x.txt`: the `\\?\` prefix goes, `..` is resolved and case is
// dropped. With `UNC\` the prefix turns into `\\`. On Linux case counts, so `X` stays `X`.
test('spellings of one local file have one claim, and other files have others', () => {
  const key = (path: string) => normalizeLocalTransferClaimTarget(path, 'win32');
  expect(key('\\\\?\\C:\\Data\\x.txt')).toBe(key('c:\\data\\sub\\..\\X.TXT'));
  expect(key('\\\\?\\UNC\\Server\\share\\x')).toBe(key('\\\\server\\share\\X'));
  expect(normalizeLocalTransferClaimTarget('/data/./x', 'linux')).toBe('/data/x');
  expect(normalizeLocalTransferClaimTarget('/data/X', 'linux')).toBe('/data/X');
});

test('targets are claimed together or not at all, each in its scope', () => {
  const claims = new TargetClaims();
  const held = claims.claim(['server', '/a']);
  // A refused claim must leave nothing behind. Were `/b` kept here, the claim of `/b` and `/c` two
  // lines on would be null.
  expect(claims.claim(['server', '/b'], ['server', '/a'])).toBeNull();
  expect(claims.claim(['server', '/b'], ['server', '/b'])).toBeNull();
  expect(claims.claim(['server', '/b'], ['server', '/c'])).toHaveLength(2);
  expect(claims.claim(['other', '/a'])).not.toBeNull();
  claims.release(held ?? []);
  expect(claims.claim(['server', '/a'])).not.toBeNull();
});
