/*
 * Checks the record that carries copied and cut files across the clipboard: how long it lives, how
 * it is encoded and decoded, and which damaged records are refused. Two valid records with a fixed
 * time and nonce are the base, and the refusals come from laying one change at a time over the
 * copy. The clock is passed in where the outcome hangs on it.
 */
import { expect, onTestFinished, test } from 'vitest';
import { speak } from '../../common/say';
import {
  createSftpClipboardPayload,
  decodeSftpClipboardPayload,
  encodeSftpClipboardPayload,
  type PayloadFailure,
  validateSftpClipboardPayload,
} from './clipboard_payload';

const HOUR = 3_600_000;
const now = 1_800_000_000_000;
const times = { createdAt: now, nonce: 'n' };
const copy = createSftpClipboardPayload(
  'terminal:1',
  '7',
  'copy',
  ["/srv/team's $x;y", '/srv/团队/配置 .json'],
  times,
);
const cut = createSftpClipboardPayload('terminal:1', '7', 'cut', ['/a'], times);

test('a record lives a day as a copy and half an hour as a cut, and travels as text or bytes', () => {
  expect([copy.expiresAt - now, cut.expiresAt - now]).toEqual([24 * HOUR, HOUR / 2]);
  const text = encodeSftpClipboardPayload(copy, { now });
  for (const encoded of [text, Buffer.from(text), Buffer.from(`\ufeff${text}`)]) {
    expect(decodeSftpClipboardPayload(encoded, { now })).toEqual(copy);
  }
  // The end is exclusive: at the very millisecond of expiresAt the record no longer counts.
  expect(decodeSftpClipboardPayload(text, { now: copy.expiresAt })).toBeNull();
  // Each path and their number are within the limits, so the record can be made. Together they
  // come to 600 × 8000 = 4,800,000 characters, which encoding refuses.
  const long = Array.from({ length: 600 }, (_, at) => `/${at}`.padEnd(8000, 'x'));
  const large = createSftpClipboardPayload('k', '7', 'copy', long, times);
  expect(() => encodeSftpClipboardPayload(large, { now })).toThrow('SFTP 剪贴板内容超过大小限制');
  for (const content of ['not-json', Buffer.from([0x7b, 0xff, 0x7d]), '']) {
    expect(decodeSftpClipboardPayload(content)).toBeNull();
  }
});

test('whoever copies too much at once is told so in their language', () => {
  speak('en-US');
  // The language is shared by the whole module, and the tests below expect Chinese messages.
  onTestFinished(() => speak('zh-CN'));
  const paths = Array.from({ length: 1001 }, (_, at) => `/${at}`);
  expect(() => createSftpClipboardPayload('k', '7', 'copy', paths)).toThrow('No more than 1,000 files');
});

const path = (one: unknown) => ({ paths: [one] });

// A row holds the expected code and then the changes that must each lead to it. Limits are met
// just past their edge: a cut that lives one millisecond over half an hour, or a path of 8193
// characters.
test.each<[PayloadFailure, ...object[]]>([
  ['unknown-field', { password: 'x' }],
  ['invalid-version', { version: 2 }, { version: '1' }],
  ['invalid-kind', { kind: 'plain-files' }],
  ['invalid-operation', { operation: 'delete' }, { operation: 'toString' }],
  [
    'invalid-connection-key',
    ...['', ' k', 'k\n', 'k'.repeat(257)].map((sourceConnectionKey) => ({ sourceConnectionKey })),
  ],
  ['invalid-session-id', { sourceSessionId: '' }],
  [
    'invalid-paths',
    { paths: [] },
    { paths: '/a' },
    { paths: Array.from({ length: 1001 }, (_, at) => `/${at}`) },
  ],
  [
    'invalid-path',
    ...['a/b', 'C:\\a', '/', '//', '/a/../b', '/a/./b', '/a//b', '/a/', '/a\0', '/a\n', '/a\u0085', null].map(
      path,
    ),
    path(`/${'a'.repeat(8192)}`),
  ],
  ['duplicate-path', { paths: ['/a', '/b', '/a'] }],
  ['invalid-created-at', { createdAt: -1 }, { createdAt: now + 0.5 }],
  ['invalid-expires-at', { expiresAt: 2 ** 53 }],
  [
    'invalid-expiration-range',
    { expiresAt: now },
    { expiresAt: now + 24 * HOUR + 1 },
    { operation: 'cut', expiresAt: now + HOUR / 2 + 1 },
  ],
  ['invalid-nonce', { nonce: '' }, { nonce: 'a\0' }, { nonce: 'n'.repeat(129) }],
  ['created-in-future', { createdAt: now + 300_001, expiresAt: now + HOUR }],
  ['expired', { createdAt: now - HOUR, expiresAt: now }],
])('refused as %s', (code, ...changes) => {
  for (const change of changes) {
    // The second argument names the change that failed, cut short because some paths run to
    // thousands of characters.
    expect(
      validateSftpClipboardPayload({ ...copy, ...change }, { now }),
      JSON.stringify(change).slice(0, 80),
    ).toMatchObject({
      valid: false,
      code,
    });
  }
});

test('what is no record, or lacks a part, is refused too', () => {
  for (const value of [undefined, null, [], 'text']) {
    expect(validateSftpClipboardPayload(value)).toMatchObject({ code: 'not-object' });
  }
  // Taking the nonce out altogether is a missing field, unlike the empty nonce above, which has a
  // code of its own.
  const { nonce: _, ...rest } = copy;
  expect(validateSftpClipboardPayload(rest)).toMatchObject({ message: 'SFTP 剪贴板缺少必要字段' });
});
