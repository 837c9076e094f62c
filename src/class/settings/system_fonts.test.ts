/*
 * Drives the font reader through a fake `execute`, so that no process starts. `readerOn` records
 * what the reader would have run, and the test decides through `end` when and how that query ends.
 * The reader gets as far as `execute` before `read()` returns its promise, so `calls[0]` is there
 * at once, without an await.
 */
import type { ExecFileOptions } from 'node:child_process';
import { expect, test, vi } from 'vitest';
import { createSystemFontReader } from './system_fonts';

interface Call {
  executable: string;
  args: string[];
  options: ExecFileOptions;
  end(error: object | null, output?: string): void;
}

/** Makes a font reader whose query is ended by the test. */
function readerOn(platform: string, environment: NodeJS.ProcessEnv = {}) {
  const calls: Call[] = [];
  const closeInput = vi.fn();
  const read = createSystemFontReader({
    platform,
    environment,
    execute(executable, args, options, ended) {
      const end: Call['end'] = (error, output = '') => ended(error as Error | null, output);
      calls.push({ executable, args, options, end });
      return { stdin: { end: closeInput } };
    },
  });
  return { read, calls, closeInput };
}

async function readOutput(platform: string, output: string) {
  const { read, calls } = readerOn(platform, { SystemRoot: 'C:\\Windows' });
  const families = read();
  calls[0]?.end(null, output);
  return families.catch((error) => error.code);
}

const FAILED = 'SYSTEM_FONTS_READ_FAILED';

// The row with the repeated character has 1,048,576 characters of three bytes: its 3,145,728 bytes
// are over the limit of 2,097,152, though its length is not. Of names that differ only in case,
// the first one stays, so `beta` wins over `BETA`. Unusable entries are skipped one by one and may
// leave an empty list, while output that isn't a JSON array fails as a whole.
test.each([
  ['linux', 'Font, Comma\n\n"Quoted"\r\nSolo', ['"Quoted"', 'Font, Comma', 'Solo']],
  ['linux', '\n  \n', []],
  ['linux', `${'文'.repeat(1024 * 1024)}`, FAILED],
  ['win32', '\ufeff["微软雅黑"]\r\n', ['微软雅黑']],
  [
    'darwin',
    JSON.stringify(['  Zeta  ', 'beta', 'Alpha', 'BETA', ' alpha ', 'New Font 2026', '']),
    ['Alpha', 'beta', 'New Font 2026', 'Zeta'],
  ],
  ['darwin', JSON.stringify(['\tTab', 'a\u200b', 'x'.repeat(81), null, 7, {}, ['a']]), []],
  ['darwin', '', FAILED],
  ['darwin', '"Solo"', FAILED],
  ['darwin', 'null', FAILED],
])('the output of %s: %.40j', async (platform, output, expected) => {
  expect(await readOutput(platform, output)).toEqual(expected);
});

test('the query runs bounded, by absolute path, and learns nothing of the environment that it does not need', async () => {
  const secrets = { PATH: '/bin', TOKEN: 'x', LD_PRELOAD: 'x', NODE_OPTIONS: 'x' };
  const linux = readerOn('linux', { ...secrets, HOME: '/home/me', FONTCONFIG_FILE: '/f' });
  const windows = readerOn('win32', { ...secrets, WINDIR: 'C:\\Windows', LOCALAPPDATA: 'C:\\a' });
  for (const { read, calls } of [linux, windows]) {
    const reading = read();
    // This output suits both formats: an empty JSON array on Windows, one line with a name on
    // Linux.
    calls[0]?.end(null, '[]');
    await reading;
  }
  expect(linux.closeInput).toHaveBeenCalledOnce();
  expect(linux.calls[0]).toMatchObject({
    executable: '/usr/bin/fc-list',
    args: ['--format=%{family[0]}\\n'],
    options: { shell: false, timeout: 8000, maxBuffer: 2_097_152, killSignal: 'SIGKILL', windowsHide: true },
  });
  expect(linux.calls[0]?.options.env).toEqual({ HOME: '/home/me', FONTCONFIG_FILE: '/f' });
  expect(windows.calls[0]?.executable).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  expect(windows.calls[0]?.options.env).toEqual({ WINDIR: 'C:\\Windows', LOCALAPPDATA: 'C:\\a' });
});

// An empty `SystemRoot` still counts as a value for `??`, so the usable `WINDIR` beside it isn't
// tried.
test.each([
  ['aix', {}, 'SYSTEM_FONTS_UNSUPPORTED'],
  ['win32', { SystemRoot: '', WINDIR: 'C:\\Windows' }, FAILED],
  ['win32', { SystemRoot: 'C:\\temp\\..\\Windows' }, FAILED],
])('nothing runs on %s with %j', async (platform, environment, code) => {
  const { read, calls } = readerOn(platform, environment);
  await expect(read()).rejects.toMatchObject({ code });
  expect(calls).toEqual([]);
});

test('whoever comes during a query shares its outcome, and the next one asks again', async () => {
  const { read, calls } = readerOn('linux');
  const both = [read(), read()];
  calls[0]?.end({ killed: true, signal: 'SIGKILL' });
  for (const { reason } of (await Promise.allSettled(both)) as PromiseRejectedResult[]) {
    expect(reason).toMatchObject({ code: 'SYSTEM_FONTS_TIMEOUT', message: 'System fonts are unavailable.' });
    expect(reason.cause).toBeUndefined();
  }

  const [first, second] = [read(), read()];
  // The failure has cleared the shared query, so these two calls start one new query between them.
  expect(calls.length).toBe(2);
  calls[1]?.end(null, 'A');
  // Callers get separate copies of the shared list, so this change must not show up in `second`.
  (await first).push('mine');
  expect(await second).toEqual(['A']);
});
