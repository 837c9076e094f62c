/*
 * Runs the argument checks against values on both sides of their limits. The first test takes what
 * just fits or is left out, and the table pairs each check with a refusal text and the values that
 * must cause it.
 */
import { expect, test } from 'vitest';
import {
  boundedResourceOffset,
  boundedResourceRead,
  requireResourceTarget,
  validateOverwrite,
  validatePosixMode,
  validateResourceContent,
  validateResourcePath,
  validateTransferBuffer,
} from './file_input';

const MOST_BYTES = 8 * 1024 * 1024;
const host = { kind: 'terminal', connectionId: 'a' } as const;

test('what is fine is taken, and what is left out has its usual value', () => {
  // The third path has exactly 4096 characters, the most allowed. In the last one, names that
  // merely begin with dots pass, because only the whole names "." and ".." are refused.
  for (const path of ['/', '/var/log/app.log', `/${'a'.repeat(4095)}`, '/…/..a'])
    expect(validateResourcePath(path)).toBe(path);
  expect([boundedResourceRead(undefined), boundedResourceRead(undefined, 9), boundedResourceRead(1)]).toEqual(
    [16_000, 9, 1],
  );
  expect([boundedResourceOffset(undefined), boundedResourceOffset(2 ** 40)]).toEqual([0, 2 ** 40]);
  expect(validateResourceContent('界')).toEqual({ content: '界', bytes: 3 });
  expect([validateOverwrite(undefined), validateOverwrite(true)]).toEqual([false, true]);
  // The number 644 is read by its decimal digits as octal, not by its value, so it gives 0o644.
  expect(['0644', ' 755 ', 644].map(validatePosixMode)).toEqual([
    { text: '0644', mode: 0o644 },
    { text: '0755', mode: 0o755 },
    { text: '0644', mode: 0o644 },
  ]);
  expect(validateTransferBuffer(Buffer.alloc(MOST_BYTES))).toHaveLength(MOST_BYTES);
  // The copy is another object than the bound one, so this passes only because targets are
  // compared by key.
  expect(requireResourceTarget({ ...host }, 'terminal', [host])).toEqual(host);
});

// Several values miss by one step: 21,846 characters of three bytes make 65,538, two over 65,536.
// The number 1777 has valid octal digits but exceeds 0o777, so it gets the second refusal for
// modes.
test.each<[(value: unknown) => unknown, string, unknown[]]>([
  [validateResourcePath, 'path 必须是合法的绝对路径', ['', 'a', 1, '/a\n', `/${'a'.repeat(4096)}`]],
  [validateResourcePath, 'path 路径格式无效', ['/tmp//a', '/tmp/a/', '//']],
  [validateResourcePath, 'path 不能包含相对路径段', ['/tmp/../etc/passwd', '/.']],
  [boundedResourceRead, 'limit 必须是 1 到 16000 之间的整数', [0, 16_001, 1.5, '10', false, null]],
  [boundedResourceOffset, 'offset 必须是合法的非负整数', [-1, 1.5, '1', true, 2 ** 40 + 1]],
  [validateResourceContent, 'content 必须是 UTF-8 文本字符串', [undefined, 1]],
  [validateResourceContent, 'content 不能超过 65536 字节', ['界'.repeat(21_846)]],
  [validateResourceContent, 'content 不能包含 NUL 字节', ['a\0']],
  [validateOverwrite, 'overwrite 必须是布尔值', [1, 'true', null]],
  [validatePosixMode, 'mode 必须是八进制权限', ['', '8', '75', '00755', 0.5, null]],
  [validatePosixMode, 'mode 不能包含特殊位', ['4755', 1777]],
  [validateTransferBuffer, 'transfer content must be bytes', ['a']],
  [validateTransferBuffer, 'transfer content exceeds 8388608 bytes', [Buffer.alloc(MOST_BYTES + 1)]],
  [
    (ref) => requireResourceTarget(ref as typeof host, 'terminal', [host]),
    '工具需要 terminal 目标资源',
    [undefined, { ...host, kind: 'ftp' }],
  ],
  [
    (ref) => requireResourceTarget(ref as typeof host, 'terminal', [host]),
    '目标资源不属于当前 Agent 运行',
    [{ ...host, connectionId: 'b' }],
  ],
])('%o refuses with "%s"', (check, refusal, values) => {
  for (const value of values) expect(() => check(value)).toThrow(refusal);
});
