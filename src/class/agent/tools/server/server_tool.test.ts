/*
 * Feeds plain result objects to `failureOf`, without a server, to pin down what counts as a
 * failure and which words describe it.
 */
import { expect, test } from 'vitest';
import { failureOf } from './server_tool';

test('a failure is told in the words of the server, or by its code', () => {
  const ended = { stdout: '', stderr: '', exitCode: 0, signal: '', durationMs: 1, truncated: false };
  const failure = (fields: object, partWillDo = false) => failureOf({ ...ended, ...fields }, { partWillDo });
  expect(failure({ stderr: 'a warning' })).toBeUndefined();
  expect(failure({ exitCode: 3, stderr: 'no engine' })).toBe('no engine');
  expect(failure({ exitCode: 3 })).toBe('命令退出码：3');
  expect(failure({ exitCode: null, signal: 'TERM' })).toBe('命令退出码：TERM');

  // Code 1 with output passes only under `partWillDo`. Without output, or with code 2, it stays a
  // failure, told by stderr.
  const partly = { exitCode: 1, stdout: '/a\n', stderr: "'/b': Permission denied" };
  expect(failure(partly)).toBe(partly.stderr);
  expect(failure(partly, true)).toBeUndefined();
  expect(failure({ ...partly, stdout: '' }, true)).toBe(partly.stderr);
  expect(failure({ ...partly, exitCode: 2 }, true)).toBe(partly.stderr);
});
