/*
 * Checks how runWslPython runs a script in a guest and what becomes of it afterwards: results,
 * failures, limits, cancelling, leftover processes and the places that runs take up. Some tests
 * let a WslLauncher really run Python, others replace its behaviour with a short shell script
 * through answer. Places and distributionEnds are shared by all tests here, so a test that leaves
 * runs unfinished must release them before it ends.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, describe, expect, test } from 'vitest';
import { alive, LEAVES_OUTSIDERS, STARTED_MS } from '../../../../../test/peers/processes';
import { until } from '../../../../../test/peers/until';
import { canBeGuest, GUEST_USERS, WslLauncher } from '../../../../../test/peers/wsl_launcher';
import { LocalAgentContextError } from '../../policy/local_errors';
import { UnfinishedNativeRun } from '../commands/native_run';
import { distributionEnds } from './distribution_ends';
import { probeWslSupport } from './guest_support';
import { launcherEnvironment, pythonArguments, type WslPythonOptions } from './python_request';
import { runWslPython } from './run_python';

const launchers: WslLauncher[] = [];
/**
 * Remembers each launcher, so that the hook below can remove it even when its test fails.
 */
const newLauncher = (...user: ConstructorParameters<typeof WslLauncher>) => {
  const launcher = new WslLauncher(...user);
  launchers.push(launcher);
  return launcher;
};
afterAll(() => {
  for (const launcher of launchers) launcher.remove();
});

/**
 * The given options come last and win over the defaults. The minute of time is generous, so that
 * only tests that shorten it run into the limit.
 */
const optionsOf = ({ executable }: WslLauncher, options: Partial<WslPythonOptions>): WslPythonOptions => ({
  ...{ executable, distribution: 'Ubuntu Work', script: 'emit(input)', input: null, timeoutMs: 60_000 },
  ...{ signal: new AbortController().signal, assertCurrent: () => undefined, ...options },
});

describe.skipIf(!canBeGuest).each(GUEST_USERS)('as %s', (user) => {
  const launcher = newLauncher(user);
  const run = (script: string, options: Partial<WslPythonOptions> = {}) =>
    runWslPython(optionsOf(launcher, { script, ...options }));

  test('text comes back whole, from the very guest that was asked for', async () => {
    // Mixes what quoting or encoding could damage: multi-byte characters, a surrogate pair, shell
    // characters and a line separator. One round is 22 bytes in UTF-8, so 4000 make 88,000, more
    // than the 64 KiB that a Linux pipe usually holds.
    const input = `中文🙂\n'"$()\`\\ \u2028`.repeat(4000);
    expect(await run('emit(input)', { input })).toBe(input);

    const support = await probeWslSupport(launcher.executable, 'Ubuntu Work');
    const guestIdentity = support?.guestIdentity;
    expect(guestIdentity).toMatch(/^[0-9a-f]{64}$/);
    // Shows that the script runs as the expected user and sees exactly the safe environment, with
    // nothing inherited from the launcher.
    const script =
      'import os; emit([guest_identity, os.getuid() == 0, os.environ == safe_environment, sorted(os.environ)])';
    const names = ['HOME', 'LANG', 'LC_ALL', 'PATH', 'SHELL', 'TEMP', 'TMP', 'TMPDIR'];
    const expected = [guestIdentity, user === 'root', true, names];
    expect(await run(script, { expectedIdentity: guestIdentity })).toEqual(expected);
    // This identity has a valid form, so it isn't refused as invalid input but because the guest
    // has another one.
    const other = run(script, { expectedIdentity: '0'.repeat(64) });
    await expect(other).rejects.toThrow('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
  });

  // Each row gives a name, the last line of the script, options and the expected error. Without an
  // error, the result must be 1.
  test.each([
    ['ends', 'emit(1)', {}, undefined],
    ['fails', 'raise Exception("private")', {}, 'LOCAL_AGENT_INTERNAL_ERROR'],
    ['is stopped', 'time.sleep(900)', {}, 'LOCAL_AGENT_CANCELLED'],
    ['takes too long', 'time.sleep(900)', { timeoutMs: STARTED_MS }, 'LOCAL_AGENT_TIMED_OUT'],
    ['ends its whole group', 'os.kill(0, signal.SIGTERM); emit(1)', {}, undefined],
  ])('nothing is left of a program that %s', async (name, end, options, code) => {
    const caller = new AbortController();
    const file = join(launcher.folder, randomUUID());
    const input = { file, command: LEAVES_OUTSIDERS };
    // The command writes the ids of three processes to the file before the script reaches its own
    // end, whichever way that is.
    const script = `
import os, signal, subprocess, time
with open(input["file"], "w") as file:
    subprocess.call(["/bin/sh", "-c", input["command"]], stdout=file, env=safe_environment)
${end}`;
    const running = run(script, { input, signal: caller.signal, ...options });
    // The rejection is caught at once. It may come while the ids are still awaited, and would then
    // count as unhandled.
    const outcome = running.catch(({ message }) => message);
    // The file may be missing or half-written at first, so reading is repeated until all three
    // lines are there.
    const ids = await until(() => {
      const lines = readFileSync(file, 'utf8').trim().split('\n');
      expect(lines).toHaveLength(3);
      return lines.map(Number);
    });
    // Aborting waits for the ids, so that there surely are processes to be cleaned up.
    if (name === 'is stopped') caller.abort();
    expect(await outcome).toBe(code ?? 1);
    // Nothing is awaited in between: the processes must be gone by the time the run settles.
    expect(alive(ids)).toEqual([]);
  });

  test('no process of a program gets at its way to the host', async () => {
    // A child process tries to open the standard output and the memory of the script and of its
    // parent, which makes four attempts. Any error other than a refused permission would end the
    // child with a failure and so fail the run.
    const spy = `
import os, subprocess
parents = [os.getpid(), os.getppid()]
attempts = ['/proc/{}/{}'.format(pid, way) for pid in parents for way in ('fd/1', 'mem')]
code = """
import sys
for path in sys.argv[1:]:
    try: open(path, 'r+b', 0); print('open')
    except PermissionError: print('refused')
"""
emit(subprocess.check_output(['/usr/bin/python3', '-c', code] + attempts, env=safe_environment).decode().split())`;
    expect(await run(spy)).toEqual(Array(4).fill('refused'));
  });
});

describe.skipIf(!canBeGuest)('a program', () => {
  const launcher = newLauncher();
  const run = (options: Partial<WslPythonOptions>) => runWslPython(optionsOf(launcher, options));

  // The last column lacks the common prefix of the codes. A message of an exception gets through
  // only when it is a known code; anything else becomes an internal error, so private text doesn't
  // reach the caller.
  test.each<[string, string, Partial<WslPythonOptions>, string]>([
    ['whose result is too long', 'emit("x" * 10000)', { maxOutputBytes: 1024 }, 'LIMIT_EXCEEDED'],
    ['that gives nothing', 'pass', {}, 'INTERNAL_ERROR'],
    ['that gives what is no data', 'emit(float("nan"))', {}, 'INTERNAL_ERROR'],
    ['that names its failure', 'raise Exception("LOCAL_AGENT_DIRECTORY_INVALID")', {}, 'DIRECTORY_INVALID'],
    ['that makes one up', 'raise Exception("LOCAL_AGENT_PRIVATE")', {}, 'INTERNAL_ERROR'],
    ['that ends at once', 'import os; os._exit(0)', {}, 'INTERNAL_ERROR'],
  ])('%s fails', async (_, script, options, code) => {
    await expect(run({ script, ...options })).rejects.toThrow(`LOCAL_AGENT_${code}`);
  });

  test('has one result, whatever it does then', async () => {
    // The first emit settles the result. Neither the second one nor the exception after it may
    // change that.
    const script = `
emit(1)
try: emit(2)
finally: raise Exception("late")`;
    expect(await run({ script })).toBe(1);
  });

  test('may finish what it would else leave half-done, when it does so at once', async () => {
    const caller = new AbortController();
    const mark = join(launcher.folder, randomUUID());
    // On the signal the script ends its loop, takes another 0.1 seconds and writes its line. The
    // long sleep after that has to be cut short by force.
    const script = `
import signal, time
stops = []
signal.signal(signal.SIGRTMIN, lambda *_: stops.append(True))
file = open(input, "w")
while not stops: time.sleep(0.01)
time.sleep(0.1)
print("finished", file=file, flush=True)
time.sleep(900)`;
    const running = run({ script, input: mark, signal: caller.signal }).catch(({ message }) => message);
    // The script opens the file after it has set its handler, so once the file exists the signal
    // can't come too early.
    await until(() => expect(existsSync(mark)).toBe(true));
    caller.abort();
    expect(await running).toBe('LOCAL_AGENT_CANCELLED');
    expect(readFileSync(mark, 'utf8')).toBe('finished\n');
  });

  test('ends when its call is no longer wanted, and never begins for one that was not', async () => {
    // Three cases share this switch: a call that is unwanted from the start, one given up right
    // after it was made, and one given up while its script is at work.
    let isWanted = false;
    const assertCurrent = () => {
      if (!isWanted) throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    };
    const mark = join(launcher.folder, randomUUID());
    const options = { assertCurrent, input: mark, script: 'open(input, "w"); import time; time.sleep(900)' };
    await expect(run(options)).rejects.toThrow('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    isWanted = true;
    const late = run(options);
    // Changes before the run can hear from its launcher, so the script must not have begun and the
    // mark must be missing.
    isWanted = false;
    await expect(late).rejects.toThrow('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    expect(existsSync(mark)).toBe(false);
    isWanted = true;
    const running = run(options).catch(({ message }) => message);
    await until(() => expect(existsSync(mark)).toBe(true));
    isWanted = false;
    expect(await running).toBe('LOCAL_AGENT_AUTHORIZATION_REVOKED');
  });
});

// The numeric rows lie one past a limit, such as 255 bytes where 256 is the least, or 16,777,217
// where 16 MiB is the most. The last row has a launcher without an absolute path.
test.each<[string, Partial<WslPythonOptions>]>([
  ['time', { timeoutMs: 130_001 }],
  ['room', { maxOutputBytes: 255 }],
  ['more room', { maxOutputBytes: 16_777_217 }],
  ['name', { distribution: 'x'.repeat(257) }],
  ['blank', { distribution: ' Ubuntu' }],
  ['option', { distribution: '--help' }],
  ['path', { distribution: 'a/b' }],
  ['program', { script: 'x'.repeat(200_001) }],
  ['identity', { expectedIdentity: 'A'.repeat(64) }],
  ['launcher', { executable: 'wsl.exe' }],
])('no launcher is started with a wrong %s', async (_, options) => {
  // Starting this launcher would fail with another error, so getting invalid input shows that the
  // options are checked first.
  const request = runWslPython(optionsOf({ executable: '/missing' } as WslLauncher, options));
  await expect(request).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
});

// In all three cases the go-ahead was never given, so it is certain that no script ran. The
// failure can therefore be reported as unavailable and not as an unknown result. The second script
// prints "no" and a line end, two bytes for each character.
test.each([
  ['does nothing', 'exit 1'],
  ['tells in UTF-16 why it failed', `printf 'n\\0o\\0\\r\\0\\n\\0'; exit 255`],
  ['is lost before the go-ahead', `read -r _; printf '{"phase":"starting"}'; kill -9 $$`],
])('a launcher that %s means that nothing can be run there', async (_, script) => {
  const launcher = newLauncher();
  launcher.answer(script);
  // Each failed run has given its place back.
  for (let count = 0; count < 9; count += 1)
    await expect(runWslPython(optionsOf(launcher, {}))).rejects.toThrow('UNAVAILABLE');
  // The probe turns these failures into null instead of throwing, also when there is no launcher
  // at all.
  expect(await probeWslSupport(launcher.executable, 'Ubuntu')).toBeNull();
  expect(await probeWslSupport('/missing', 'Ubuntu')).toBeNull();
});

test.runIf(canBeGuest)('a launcher that waits for the end of its input holds up nobody', async () => {
  const launcher = newLauncher();
  // Drops the three arguments meant for the launcher, runs the Python command that follows, and
  // then stays until its input is closed. The result must arrive nevertheless.
  launcher.answer('shift 3; "$@"; exec /bin/cat');
  expect(await runWslPython(optionsOf(launcher, { input: 'x' }))).toBe('x');
});

test('what may still be at work keeps its place until its distribution has ended', async () => {
  const launcher = newLauncher();
  // The launcher reads the two lines and the go-ahead, and then is gone.
  launcher.answer(`read -r _; read -r _; echo '{"phase":"starting"}'; exec /usr/bin/head -c 1 >/dev/null`);
  const run = (distribution: string) => runWslPython(optionsOf(launcher, { distribution }));
  const lost: UnfinishedNativeRun[] = [];
  // Seven runs are lost in Ubuntu and the eighth in Debian. Together they take all the places, so
  // the next run is refused.
  for (let count = 0; count < 8; count += 1)
    lost.push((await run(count < 7 ? 'Ubuntu' : 'Debian').catch((error) => error)) as UnfinishedNativeRun);
  for (const error of lost) expect(error).toBeInstanceOf(UnfinishedNativeRun);
  await expect(run('Ubuntu')).rejects.toThrow('LOCAL_AGENT_LIMIT_EXCEEDED');
  // The look finds only Ubuntu running, so Debian has ended and its one place becomes free.
  distributionEnds.beginLook()(['Ubuntu']);
  await lost[7]?.gone;
  // This look begins before the next run and is completed after it. Its empty list releases the
  // seven older runs in Ubuntu, which are awaited below; the newer one is not among them.
  const late = distributionEnds.beginLook();
  await expect(run('Ubuntu')).rejects.toThrow(UnfinishedNativeRun);
  late([]);
  await Promise.all(lost.map(({ gone }) => gone));
  // Now each run fails by itself at the launcher. Getting that error instead of the exceeded limit
  // shows that there is room again.
  launcher.answer('exit 1');
  for (let count = 0; count < 7; count += 1)
    await expect(run('Ubuntu')).rejects.toThrow('CAPABILITY_UNAVAILABLE');
  // A look begun after all the runs covers the remaining one, too, so no place stays taken for
  // other tests.
  distributionEnds.beginLook()([]);
});

test('the launcher of Windows gets three variables, and a program that its command line leaves as it is', () => {
  // The last argument is the loader itself. Quotes, backslashes, dollar and percent signs could be
  // changed on the way through a command line, so it must do without them.
  expect(pythonArguments('Ubuntu').at(-1)).not.toMatch(/["\\$%]/);
  const SystemRoot = 'C:\\Windows';
  // The system root lies two levels above the launcher: System32 is the first, C:\\Windows the
  // second.
  expect(launcherEnvironment('C:\\Windows\\System32\\wsl.exe', 'win32')).toEqual({
    ...{ SystemRoot, WINDIR: SystemRoot, PATH: 'C:\\Windows\\System32' },
  });
});

test('the programs for distributions are read by Python 3.6, too', () => {
  const names = readdirSync(import.meta.dirname, { recursive: true }).map(String);
  const files = names.filter((name) => name.endsWith('.py'));
  // Guards against a search that finds nothing, with which the check below would pass without
  // having read a program.
  expect(files.length).toBeGreaterThan(5);
  // Only the syntax is checked against 3.6, by whatever Python is installed here. Calls to newer
  // library functions would go unnoticed.
  const check =
    'import ast, sys\nfor path in sys.argv[1:]: ast.parse(open(path).read(), path, feature_version=(3, 6))';
  // The names are relative to this folder, hence cwd. A syntax error ends Python with a failure,
  // which makes this call throw.
  execFileSync('/usr/bin/python3', ['-c', check, ...files], { cwd: import.meta.dirname });
});
