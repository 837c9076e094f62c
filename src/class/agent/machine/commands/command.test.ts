/*
 * Follows commands from the request to the result, mostly with real shells in one temporary folder
 * that the tests share. Where the moment or the kind of a failure matters, a made-up runner takes
 * the place of the real one, with `ProcessPlaces` of its own so that the shared places aren't used
 * up. Real commands that outlast their limit are awaited or cancelled before their test ends,
 * since each would otherwise go on holding a shared place.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { nativeCall } from '../../../../../test/peers/native_call';
import { LocalAgentContextError } from '../../policy/local_errors';
import { nativeCommandArguments, prepareNativeCommand } from './command';
import { prepareCommandWait } from './command_wait';
import { type NativeRunner, UnfinishedNativeRun } from './native_run';
import { ProcessPlaces } from './process_places';

/**
 * The temporary folder may itself be reached through a link. Results name the real path, so the
 * expected one has to be real too.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'agent-commands-')));
afterAll(() => rmSync(folder, { recursive: true }));

const { signal } = new AbortController();
/**
 * `fields` comes last, so a test can replace a required field, even with `undefined`.
 */
const requestOf = (command: unknown, fields: object = {}) => ({
  ...{ command, cwd: '.', missingCapability: 'nothing else builds it', ...fields },
});
const prepare = (command: unknown, fields?: object, call = nativeCall(folder)) =>
  prepareNativeCommand(call, requestOf(command, fields));
/**
 * What `describeFailure` gives for a native command that has no output to tell.
 */
const failed = (code: string, status = 'failed') => ({
  ok: false,
  error: code,
  data: { status, code, exitCode: null, durationMs: 0, truncated: false },
});

test('a request is completed, and bound to the very folder that was looked at', async () => {
  const selected = join(folder, 'selected');
  mkdirSync(selected);
  // `null` counts as a limit that wasn't given, so the usual 30_000 is expected below.
  const prepared = await prepare('pwd', { cwd: 'selected', timeoutMs: null });
  expect(prepared.arguments).toEqual({
    targetRef: nativeCall(folder).snapshot.target,
    command: 'pwd',
    cwd: selected,
    cwdIdentity: expect.stringMatching(/^[0-9a-f]{64}$/),
    missingCapability: 'nothing else builds it',
    timeoutMs: 30_000,
    maxOutputChars: 65_536,
  });
  // The completed arguments are a request too. This time they carry `cwdIdentity`, which has to
  // match the folder found now.
  const again = () => prepareNativeCommand(nativeCall(folder), prepared.arguments);
  expect((await again()).arguments).toEqual(prepared.arguments);
  expect((await prepare('pwd', { cwd: '~' })).arguments).toMatchObject({ cwd: realpathSync(homedir()) });

  // The first folder is moved and not deleted, so its inode number stays taken. The new folder has
  // the same path but can't have the same identity.
  renameSync(selected, join(folder, 'moved'));
  mkdirSync(selected);
  expect(prepared.assertCurrent).toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
  await expect(again()).rejects.toThrow('LOCAL_AGENT_DIRECTORY_INVALID');
  // Nothing had been started, so this failure is a result and not a rejection.
  expect(await prepared.execute(signal)).toEqual(failed('LOCAL_AGENT_DIRECTORY_INVALID'));
});

// Lengths and numbers lie one step outside their range: 8193 characters where 8192 are allowed,
// 999 ms where 1000 is the least. An unknown field is refused as well, instead of being ignored.
test.each<[object]>([
  [{ command: ' ' }],
  [{ command: 'a\0b' }],
  [{ command: 'x'.repeat(8193) }],
  [{ timeoutMs: 999 }],
  [{ maxOutputChars: 262_145 }],
  [{ environment: {} }],
  [{ cwd: undefined }],
  [{ missingCapability: null }],
  [{ missingCapability: ' ' }],
  [{ missingCapability: 'x'.repeat(501) }],
  [{ missingCapability: 'a\nb' }],
  [{ targetRef: { kind: 'local' } }],
])('%j is refused', async (fields) => {
  await expect(prepare('true', fields)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
});

test('nothing is prepared for another environment', async () => {
  const { target } = nativeCall(folder).snapshot;
  // The id is well formed but belongs to something else. A malformed reference would fail earlier,
  // as invalid input.
  const other = { ...target, environmentId: target.deviceId };
  await expect(prepare('true', { targetRef: other })).rejects.toThrow('LOCAL_AGENT_CONTEXT_MISMATCH');
  const call = nativeCall(folder);
  // Only the snapshot says `wsl` here; the folder is refused unless both the snapshot and the
  // environment are native.
  const inWsl = { ...call, snapshot: { ...call.snapshot, environmentKind: 'wsl' as const } };
  await expect(prepare('true', {}, inWsl)).rejects.toThrow('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
});

test('no shell reads settings of the person, nor shows its command to other users', async () => {
  // Both kinds of quotes, a variable and a character outside the basic plane would show any change
  // made by quoting or encoding.
  const command = `echo "$HOME"; 'a' 🙂`;
  const argumentsOf = (shell: Parameters<typeof nativeCommandArguments>[0]) =>
    nativeCommandArguments(shell, command).args;
  expect(argumentsOf('bash').slice(0, 3)).toEqual(['--noprofile', '--norc', '-c']);
  expect(argumentsOf('zsh')[0]).toBe('-f');
  expect(argumentsOf('cmd')).toEqual(['/d', '/s', '/c', command]);
  // The encoded command is the last argument, so the reversed list begins with it and names the
  // options backwards.
  const [encoded = '', ...options] = argumentsOf('powershell').toReversed();
  expect(options).toEqual(['-EncodedCommand', '-NonInteractive', '-NoProfile', '-NoLogo']);
  // PowerShell expects base64 of UTF-16LE text. The command stands unchanged at the end, on a new
  // line after whatever precedes it.
  expect(Buffer.from(encoded, 'base64').toString('utf16le').endsWith(`\n${command}`)).toBe(true);

  // `hunter2` occurs only in a shell comment, so it is printed only if the text of the command
  // shows up in the standard input or among the arguments of the shell. The listing of open
  // descriptors must not contain 3.
  const told = await (await prepare('cat; cat /proc/$$/cmdline; echo; ls /proc/$$/fd # hunter2')).execute(
    signal,
  );
  const { stdout } = told.data as { stdout: string };
  expect(stdout).toContain('eval');
  expect(stdout).not.toMatch(/hunter2|^3$/m);
});

test('a command runs once, without the keys of this program', async () => {
  // Beside keys, these include variables that would change how Node.js or bash starts.
  const hidden = { OPENAI_API_KEY: 'k', GITHUB_TOKEN: 't', NODE_OPTIONS: '--no-warnings', BASH_ENV: '/x' };
  for (const [name, value] of Object.entries(hidden)) vi.stubEnv(name, value);
  try {
    // The variables go to the error output, so that the standard output can be compared exactly.
    const prepared = await prepare('echo 中文🙂; env >&2');
    const result = await prepared.execute(signal);
    expect(result).toMatchObject({
      ok: true,
      data: { status: 'completed', exitCode: 0, stdout: '中文🙂\n', cwd: folder },
    });
    const { stderr } = result.data as { stderr: string };
    // Proves that the shell did get an environment; an empty one would pass the next check for
    // nothing.
    expect(stderr).toContain(`\nHOME=`);
    for (const name of Object.keys(hidden)) expect(stderr).not.toContain(name);
    // The operation is used up, although its first run succeeded.
    expect(await prepared.execute(signal)).toEqual(failed('LOCAL_AGENT_REQUEST_CONFLICT'));
  } finally {
    vi.unstubAllEnvs();
  }
});

test('a command that prints more than there is room for runs to its end, and both ends are told', async () => {
  // 1024 is the least room that a request may ask for. The late lines show that the command wasn't
  // stopped when it was full.
  const long = 'seq 1000000; echo late >&2; echo 好; exit 3';
  const { ok, data } = await (await prepare(long, { maxOutputChars: 1024 })).execute(signal);
  expect({ ok, data }).toMatchObject({ ok: false, data: { exitCode: 3, truncated: true, stderr: 'late\n' } });
  const lines = (data as { stdout: string }).stdout.split('\n');
  // The line with the dots stands for the part left out, and its first number tells how many lines
  // that were.
  const gap = lines.findIndex((line) => line.includes('...'));
  const told = Number(/\d+/.exec(lines[gap] ?? ''));
  expect([lines[0], ...lines.slice(-3)]).toEqual(['1', '1000000', '好', '']);
  // A line that is cut in two is counted in both parts.
  expect(lines.length + told).toBeGreaterThanOrEqual(1_000_002);
  // The whole output splits into 1,000,002 parts: a million numbers, 好, and the empty part after
  // the last newline. The notice about the gap and a cut line may add a few, up to 1,000,006.
  expect(lines.length + told).toBeLessThan(1_000_007);

  // More than the usual 65,536 characters. Losing some output doesn't make a command fail that
  // exits with 0.
  const done = await (await prepare('seq 100000')).execute(signal);
  expect(done).toMatchObject({ ok: true, data: { status: 'completed', exitCode: 0, truncated: true } });
});

test('of an endless output each wait tells the newest', async () => {
  const call = nativeCall(folder);
  // `yes $$` repeats the process number of the shell without end, so every line is digits and the
  // pattern below can tell whether the text ends in whole lines.
  const prepared = await prepare('yes $$', { timeoutMs: 1000 }, call);
  const begun = await prepared.execute(signal);
  const { running } = begun.data as { running: number };
  const later = await (await prepareCommandWait(call, { running, timeoutMs: 1000 })).execute(signal);
  const news = { status: 'running', truncated: true, stdout: expect.stringMatching(/\d\n\d+\n$/) };
  for (const { data } of [begun, later]) expect(data).toMatchObject(news);
  // Nothing else would end this command, and its place stays taken until it is gone.
  prepared.left?.()?.cancel();
  expect(await prepared.left?.()?.settled).toBe('cancelled');
});

test('the limit ends the wait and not the command, which its task can wait for and end', async () => {
  const call = nativeCall(folder);
  // The command waits for a file that the test creates, so it surely outlasts its limit. The final
  // `read` finds no input and fails, which gives the exit code 1.
  const command = 'echo one; until [ -e go ]; do sleep 0.1; done; echo two; read line';
  const prepared = await prepare(command, { timeoutMs: 1000 }, call);
  const begun = await prepared.execute(signal);
  expect(begun).toMatchObject({ ok: true, data: { status: 'running', cwd: folder } });
  const { running, stdout } = begun.data as { running: number; stdout: string };
  const wait = (runId = call.runId) => prepareCommandWait({ ...call, runId }, { running, timeoutMs: 60_000 });
  // The number of a command counts only within the run that started it.
  await expect(wait('another')).rejects.toThrow('没有编号为');
  // Only now can the command go on; until here it had to be running for the refusal above to mean
  // anything.
  writeFileSync(join(folder, 'go'), '');
  const ended = await (await wait()).execute(signal);
  expect(ended).toMatchObject({ data: { status: 'failed', exitCode: 1 } });
  // Each word is told once, however slowly the first one came.
  expect(stdout + (ended.data as { stdout: string }).stdout).toBe('one\ntwo\n');
  // Once its end has been told, the number is no longer known.
  await expect(wait()).rejects.toThrow('没有编号为');

  const endless = await prepare('sleep 900', { timeoutMs: 1000 }, call);
  await endless.execute(signal);
  const left = endless.left?.();
  left?.cancel();
  expect(await left?.settled).toBe('cancelled');
});

test('a command that could not even start within its limit gives its place back', async () => {
  // Holds the `reject` of the latest start, so the test decides when that start fails.
  let fail = (_error: Error) => {};
  const run: NativeRunner = () =>
    new Promise((_, reject) => {
      fail = reject;
    });
  const host = { run, places: new ProcessPlaces(1) };
  const command = async () =>
    prepareNativeCommand(nativeCall(folder), requestOf('true', { timeoutMs: 1000 }), host);
  // The start is still pending after 1000 ms, so the call answers `running` and the only place
  // stays taken.
  expect(await (await command()).execute(signal)).toMatchObject({ data: { status: 'running' } });
  expect(await (await command()).execute(signal)).toEqual(failed('LOCAL_AGENT_LIMIT_EXCEEDED'));
  fail(new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE'));
  // Gives the rejection a turn to be handled, which frees the place.
  await Promise.resolve();
  expect(await (await command()).execute(signal)).toMatchObject({ data: { status: 'running' } });
});

test('two commands run at once; one of which something is left keeps its place as long', async () => {
  // Calling one of these says that the rest of that run is gone.
  const ends: (() => void)[] = [];
  const run: NativeRunner = vi.fn(async () => {
    throw new UnfinishedNativeRun(new Promise((resolve) => ends.push(resolve)));
  });
  const host = { run, places: new ProcessPlaces(2) };
  const command = async () => prepareNativeCommand(nativeCall(folder), requestOf('true'), host);
  for (let count = 0; count < 2; count += 1)
    await expect((await command()).execute(signal)).rejects.toThrow(UnfinishedNativeRun);
  const third = await command();
  expect(await third.execute(signal)).toEqual(failed('LOCAL_AGENT_LIMIT_EXCEEDED'));
  // The third command was refused before the runner was asked.
  expect(run).toHaveBeenCalledTimes(2);
  ends[0]?.();
  await Promise.resolve();
  // The call was refused, first for lack of a place and then by a stop, but not used up.
  expect(await third.execute(AbortSignal.abort())).toEqual(failed('LOCAL_AGENT_CANCELLED', 'cancelled'));
  // An error with a code of ours means that nothing is at work, so the place is given back.
  vi.mocked(run).mockRejectedValueOnce(new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE'));
  expect(await third.execute(signal)).toEqual(failed('LOCAL_AGENT_CAPABILITY_UNAVAILABLE'));
  // After an unforeseen error nobody knows whether the command ran. Its place stays taken, and
  // with the second unfinished run both are, hence the refusal below.
  vi.mocked(run).mockRejectedValueOnce(new TypeError('unforeseen'));
  await expect((await command()).execute(signal)).rejects.toThrow('LOCAL_AGENT_RESULT_UNKNOWN');
  expect(await (await command()).execute(signal)).toEqual(failed('LOCAL_AGENT_LIMIT_EXCEEDED'));
});
