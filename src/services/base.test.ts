/*
 * Runs `answer` on one thrown value after another, and compares the result for the page with what
 * was logged. Errors raised on purpose by a domain aren't logged, while system and program errors
 * are.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CodedError, Refusal } from '../common/errors';
import { LocalError } from '../local/local_error';
import { answer } from './base';

afterEach(() => vi.restoreAllMocks());

test('the page hears what a domain means and what the system says, and the log has the rest', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const full = Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  const ours = '操作未完成，程序内部出错。';
  // `toMatchObject` compares just the fields named here, so the rows with a `LocalError` check the
  // code and leave the text open. The `TypeError` with a code shows that having a code isn't
  // enough to get a text of its own.
  const failures: [thrown: unknown, answer: object, logged: boolean][] = [
    [new Refusal('请输入名称'), { error: '请输入名称' }, false],
    [new CodedError('请先登录', 1004), { error: '请先登录', code: 1004 }, false],
    [new LocalError('LOCAL_PROFILE_IN_USE'), { code: 'LOCAL_PROFILE_IN_USE' }, false],
    [new LocalError('LOCAL_FILE_EXISTS'), { code: 'LOCAL_FILE_EXISTS' }, false],
    [full, { error: '磁盘空间不足，请腾出空间后重试' }, true],
    [new TypeError("Cannot read properties of undefined (reading 'id')"), { error: ours }, true],
    [Object.assign(new TypeError('wrong'), { code: 'ERR_INVALID_ARG_TYPE' }), { error: ours }, true],
    [undefined, { error: ours }, true],
  ];
  for (const [thrown, expected, logged] of failures) {
    // All rows share one spy, so calls from the row before have to be forgotten.
    log.mockClear();
    const result = await answer(() => Promise.reject(thrown));
    expect(result).toMatchObject({ ok: false, ...expected });
    // The log gets the thrown value itself, once, even if it is undefined.
    expect(log.mock.calls).toEqual(logged ? [[thrown]] : []);
  }
});
