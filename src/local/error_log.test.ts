/*
 * Runs the error log in a temporary folder on the real file system and reads back what it wrote.
 * Each test gets a fresh folder, and a new log object stands for a new run of the program, since
 * an object is initialised only once. The cases cover the content of a record, the change from one
 * run to the next, the size limit and files that the log refuses to use.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { annotateLocalTerminalError, LocalTerminalProcessDiagnostics } from './diagnostics';
import { LocalErrorLog } from './error_log';

const appPath = resolve(import.meta.dirname, '../..');
const entry = { operation: '启动终端', code: 'LOCAL_PTY_START_FAILED', summary: '本机终端启动未完成' };

let userData = '';
let folder = '';
const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'kv-log-'));
  folder = join(userData, 'logs/local-terminal');
  warn.mockClear();
});
afterEach(() => rmSync(userData, { recursive: true }));

function openLog(): LocalErrorLog {
  const log = new LocalErrorLog();
  log.initialize({ userData, appPath, version: '3.2.0' });
  return log;
}
const current = () => readFileSync(join(folder, 'error.log'), 'utf8');

test('one failure, reported by every layer, gives one record with all that is known of it', () => {
  const log = openLog();
  // The second line of the message looks like a stack frame, which is why the trace's header is
  // cut off by the length of the message and not at its first line break.
  const inner = Object.assign(new Error('listen token=abc\n    at /home/secret'), {
    code: 'EACCES',
    spawnargs: ['--private'],
  });
  const watched = new LocalTerminalProcessDiagnostics('wsl-directory', 10_000);
  // The measured time is replaced by 7 so that the record can be compared exactly.
  annotateLocalTerminalError(inner, { ...watched.snapshot(2147942405, null), elapsedMs: 7 });
  const outer = annotateLocalTerminalError(new Error(entry.code, { cause: inner }), {
    stage: 'launch-prepare',
    startupElapsedMs: 12.5,
  });
  log.write({ ...entry, error: outer });
  // This error is new, but its cause was marked as written with the first report, so no second
  // record follows.
  log.write({ ...entry, code: 'LOCAL_INTERNAL_ERROR', error: new Error('again', { cause: inner }) });

  const lines = current().split('\n');
  expect(lines[0]).toMatch(
    /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} [+-]\d\d:\d\d\] \[ERROR\] \[本地终端\]$/,
  );
  // The outer error adds only a stack, as its message repeats the code; the system code and the
  // cause come from the inner one.
  expect(lines.filter((line) => !/^\s+at |^\[|^系统环境/.test(line))).toEqual([
    '软件版本：3.2.0',
    'Shell：wsl',
    '操作：启动终端',
    '错误码：LOCAL_PTY_START_FAILED',
    '错误摘要：本机终端启动未完成',
    '失败阶段：wsl-directory',
    '启动总耗时：12.5 ms',
    '阶段耗时：7 ms',
    '阶段时限：10000 ms',
    '进程退出码：2147942405 (0x80070005)',
    '退出信号：无',
    '输出字节数：stdout=0, stderr=0',
    '输出诊断标记：未识别到稳定错误码或已知原因',
    '输出摘要截断：否',
    '错误堆栈：',
    '系统错误码：EACCES',
    '底层原因：listen token=<redacted>',
    '错误堆栈：',
    '',
    '-'.repeat(60),
    '',
    '',
  ]);
  expect(current()).toContain('<app>/src/local/error_log.test.ts:');
  expect(current()).not.toMatch(/private|file:/);
});

test('the agent writes no message but a bare code, and a reader of data never what it read', () => {
  const log = openLog();
  const cause = new Error('LOCAL_FILE_NOT_FOUND', { cause: new Error('C:\\Users\\name') });
  // The outer message equals the entry's code and the innermost is no bare code, so only the
  // middle one gives a cause line.
  log.write({ ...entry, scope: 'agent-environment', error: new Error(entry.code, { cause }) });
  try {
    JSON.parse('{"private": x}');
  } catch (error) {
    log.write({ ...entry, error });
  }
  const causes = current().match(/^(?:\[.*|底层原因.*)$/gm);
  expect(causes?.[0]).toContain('[本机 Agent]');
  expect(causes?.slice(1)).toEqual([
    '底层原因：LOCAL_FILE_NOT_FOUND',
    expect.stringContaining('[本地终端]'),
    '底层原因：数据解析失败（原始内容已省略）',
  ]);
  expect(current()).not.toMatch(/name$|private/m);
});

test('the disk holds two runs, and ordinary refusals leave no record', () => {
  new LocalErrorLog().write(entry);
  expect(existsSync(folder)).toBe(false);

  const first = openLog();
  first.write(entry);
  // If this second call acted, it would move the records away and leave an empty file.
  first.initialize({ userData, appPath, version: 'other' });
  expect(current()).not.toMatch(/底层原因|错误堆栈/);
  const records = current();

  const second = openLog();
  for (const code of ['LOCAL_OPERATION_CANCELED', 'LOCAL_SESSION_EXITED']) second.write({ ...entry, code });
  expect(current()).toBe('');
  expect(readFileSync(join(folder, 'error.previous.log'), 'utf8')).toBe(records);
  expect(statSync(join(folder, 'error.log')).mode & 0o777).toBe(0o600);
  // A third run overwrites the older file instead of adding another.
  openLog();
  expect(readdirSync(folder).sort()).toEqual(['error.log', 'error.previous.log']);
});

test('a storm of failures stops at the limit', () => {
  const log = openLog();
  // The messages alone come to 9 million characters, and each error is a new object, so none is
  // skipped as already reported.
  for (let count = 0; count < 1000; count++) log.write({ ...entry, error: new Error('x'.repeat(9000)) });
  const { size } = statSync(join(folder, 'error.log'));
  expect(size).toBeGreaterThan(4 * 1024 * 1024);
  expect(size).toBeLessThanOrEqual(5 * 1024 * 1024);
  // The first record that didn't fit has set the count to the limit, so even a short one is no
  // longer written.
  log.write(entry);
  expect(statSync(join(folder, 'error.log')).size).toBe(size);
});

test('a link or folder in the place of a log file turns it off with one warning', () => {
  mkdirSync(folder, { recursive: true });
  const other = join(userData, 'other');
  writeFileSync(other, 'mine');
  symlinkSync(other, join(folder, 'error.log'));
  openLog().write(entry);
  expect(readFileSync(other, 'utf8')).toBe('mine');

  rmSync(join(folder, 'error.log'));
  writeFileSync(join(folder, 'error.log'), 'last run');
  // The previous file is checked before the rename, so the last run's records stay where they are.
  mkdirSync(join(folder, 'error.previous.log'));
  openLog().write(entry);
  expect(current()).toBe('last run');
  expect(warn).toHaveBeenCalledTimes(2);

  rmSync(folder, { recursive: true });
  const log = openLog();
  rmSync(join(folder, 'error.log'));
  mkdirSync(join(folder, 'error.log'));
  // Appending to a folder fails: the first call warns and turns the log off, and the second
  // returns at once.
  log.write(entry);
  log.write(entry);
  expect(warn).toHaveBeenCalledTimes(3);
});
