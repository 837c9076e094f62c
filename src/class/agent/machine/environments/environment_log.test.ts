/*
 * Checks what reaches the error log when environments can't be found, and which code the page
 * gets. A real log is opened in a temporary folder, and a helper returns only the text that one
 * report has added. So the tests can share one log file, though no error object may be used for
 * two of them, because the log writes each error once.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { localErrorLog } from '../../../../local/error_log';
import { LocalAgentEnvironmentError, localAgentEnvironmentErrorCode } from './environment_errors';
import { logLocalAgentEnvironmentError, setLocalAgentEnvironmentStage } from './environment_log';

let userData = '';
beforeAll(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-environment-log-'));
  localErrorLog.initialize({ userData, appPath: userData, version: '1' });
});
afterAll(() => rmSync(userData, { recursive: true }));

/**
 * Read before the first report too, so the file must exist as soon as the log is initialized.
 */
const whole = () => readFileSync(join(userData, 'logs/local-terminal/error.log'), 'utf8');
/** What reporting adds to the log. */
function added(report: () => void): string {
  const before = whole().length;
  report();
  return whole().slice(before);
}

test('a failure is written once, with the innermost step', () => {
  const { signal } = new AbortController();
  const error = new LocalAgentEnvironmentError('LOCAL_AGENT_TIMED_OUT');
  // The step kept for the signal wins over the one in the report's context, because it is spread
  // last.
  setLocalAgentEnvironmentStage(signal, { stage: 'agent-shell-check', shell: 'posix' });
  const report = () => logLocalAgentEnvironmentError(error, { stage: 'agent-environment-setup' }, signal);
  const record = added(report);
  for (const line of [
    '[本机 Agent]',
    'Shell：posix',
    '错误码：LOCAL_AGENT_TIMED_OUT',
    '失败阶段：agent-shell-check',
  ])
    expect(record).toContain(line);
  // The same error object again, as when an outer layer reports it too, adds nothing.
  expect(added(report)).toBe('');

  setLocalAgentEnvironmentStage(signal, null);
  // This must be a new error: the first one would add nothing, and the check for a missing step
  // would pass for the wrong reason.
  const later = new Error('later');
  expect(added(() => logLocalAgentEnvironmentError(later, {}, signal))).not.toContain('失败阶段');
});

// The system's code gets a line of its own, while the main code falls back to the internal one.
// The second value is no `Error`, so a fixed message takes its place.
test.each([
  ['a system error', Object.assign(new Error('private text'), { code: 'EACCES' }), '系统错误码：EACCES'],
  ['something else that was thrown', { message: 'private text', token: 'private text' }, '错误摘要：'],
])('of %s no text is written', (_, thrown, line) => {
  const record = added(() => logLocalAgentEnvironmentError(thrown, { stage: 'agent-native-capabilities' }));
  expect(record).toContain('错误码：LOCAL_AGENT_INTERNAL_ERROR');
  expect(record).toContain(line);
  expect(record).not.toContain('private');
});

// These are plain errors, so the code alone decides, not the class.
test('whoever has gone or called it off leaves no record', () => {
  const codes = ['LOCAL_CALLER_FORBIDDEN', 'LOCAL_AGENT_CALLER_INVALID', 'LOCAL_AGENT_CANCELLED'];
  for (const code of [...codes, 'LOCAL_AGENT_INVALID_INPUT', 'LOCAL_OPERATION_CANCELED'])
    expect(added(() => logLocalAgentEnvironmentError(Object.assign(new Error('x'), { code }), {}))).toBe('');
});

test('the page is told no code but those that were meant for it', () => {
  const withCode = (code: string) => Object.assign(new Error('x'), { code });
  const told = [
    new LocalAgentEnvironmentError('LOCAL_AGENT_TIMED_OUT'),
    withCode('LOCAL_CALLER_FORBIDDEN'),
    withCode('LOCAL_WSL_QUERY_TIMEOUT'),
  ].map(localAgentEnvironmentErrorCode);
  expect(told).toEqual(['LOCAL_AGENT_TIMED_OUT', 'LOCAL_CALLER_FORBIDDEN', 'LOCAL_AGENT_INTERNAL_ERROR']);
});
