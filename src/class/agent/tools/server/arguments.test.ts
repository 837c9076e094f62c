/*
 * Pins down which paths and numbers the argument checks accept, and which message each refusal
 * gives.
 */
import { expect, test } from 'vitest';
import { boundedInteger, validateFilePath } from './arguments';

test('a path has only one spelling', () => {
  for (const path of ['/', '/a b', '/..a/.b', "/it's $(id) `x` * \\ 界"])
    expect(validateFilePath(path)).toBe(path);
  // The long path has 1025 characters, one above the limit.
  for (const [path, refusal] of [
    [undefined, '文件路径必须是绝对路径'],
    ['a', '文件路径必须是绝对路径'],
    [`/${'a'.repeat(1024)}`, '文件路径不合法'],
    ['/a\nb', '文件路径不合法'],
    ['/a/', '文件路径必须是规范绝对路径'],
    ['/a//b', '文件路径必须是规范绝对路径'],
    ['/a/../b', '文件路径不能包含相对路径段'],
  ] as const)
    expect(() => validateFilePath(path)).toThrow(refusal);
});

test('only a whole number within its limits counts as one', () => {
  const offset = (value?: unknown) => boundedInteger(value, 5, 0, 9, 'offset');
  expect([offset(), offset(0), offset(9)]).toEqual([5, 0, 9]);
  // `null` is refused like any other value of the wrong type; only `undefined` gets the fallback.
  for (const value of ['1', true, null]) expect(() => offset(value)).toThrow('offset必须是整数');
  for (const value of [-1, 10, 1.5, Number.NaN, Number.POSITIVE_INFINITY])
    expect(() => offset(value)).toThrow('offset必须是 0 到 9 之间的整数');
});
