/*
 * Runs the registration query against real child processes and its parser against hand-made
 * entries. The query's `spawn` is replaced by one that runs a shell script, so output, exit code
 * and timing are real, while the program and arguments meant for Windows are only recorded. The
 * tests follow a good answer, then failing ones with their error code and diagnostics, and last
 * the parser's rule that one bad entry refuses the whole list.
 */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { expect, test } from 'vitest';
import { getLocalTerminalDiagnostics } from '../../../../local/diagnostics';
import {
  parseLocalEnvironmentWslRegistrations,
  queryLocalEnvironmentWslRegistrations,
} from './wsl_registrations';

/**
 * The upper-case digits let the first test see that ids are answered in lower case.
 */
const registrationId = '0A1B2C3D-0000-4000-8000-00000000000F';
const ubuntu = { registrationId, distribution: 'Ubuntu 开发', basePath: 'C:\\Users\\me\\ubuntu' };
const caller = new AbortController().signal;

/** Asks for the registrations, with a shell script in place of the system's PowerShell. */
function powerShell(script: string, timeoutMs = 20_000) {
  const starts: { program: string; args: string[]; options: SpawnOptions; child: ChildProcess }[] = [];
  const answer = queryLocalEnvironmentWslRegistrations(
    {
      ...{ executable: 'C:\\powershell.exe', systemRoot: 'C:\\Windows', timeoutMs },
      spawn: (program, args, options) => {
        // Only `stdio` is taken from the query's options, because its working folder and
        // environment name Windows folders that `/bin/sh` can't use.
        const child = spawn('/bin/sh', ['-c', script], { stdio: options.stdio });
        starts.push({ program, args, options, child });
        return child;
      },
    },
    caller,
  );
  return { answer, starts };
}

test('Windows is asked by one fixed script, which only reads', async () => {
  const { answer, starts } = powerShell(`printf '%s' '${JSON.stringify([ubuntu])}'`);
  expect(await answer).toEqual([{ ...ubuntu, registrationId: registrationId.toLowerCase() }]);
  const [start] = starts;
  expect(start?.options).toMatchObject({
    shell: false,
    env: { SystemRoot: 'C:\\Windows', WINDIR: 'C:\\Windows', PATH: 'C:\\Windows\\System32' },
  });
  // The last argument holds the script as Base64 of UTF-16LE text, so it has to be decoded before
  // its words can be checked.
  const script = Buffer.from(start?.args.at(-1) ?? '', 'base64').toString('utf16le');
  expect(script).toContain("'Software\\Microsoft\\Windows\\CurrentVersion\\Lxss', $false");
  expect(script).not.toMatch(/\bwsl\b|--|(?:Set|Remove|New|Clear)-Item|SetValue|DeleteSubKey|CreateSubKey/i);
});

// Each row has a script, the end of the error code and the diagnostics expected. The flood row
// sends 262,145 bytes, one more than the 256 KiB allowed.
test.each<[string, string, object]>([
  [
    'echo E_ACCESSDENIED private >&2; exit 1',
    'UNAVAILABLE',
    { exitCode: 1, outputMarkers: ['E_ACCESSDENIED'] },
  ],
  ['echo "[]"; echo warning >&2', 'UNAVAILABLE', { exitCode: 0 }],
  ['echo private', 'UNAVAILABLE', { exitCode: 0 }],
  [`printf '["\\377"]'`, 'UNAVAILABLE', {}],
  ['head -c 262145 /dev/zero; exec sleep 900', 'LIMIT_EXCEEDED', {}],
  ['exec sleep 900', 'TIMED_OUT', {}],
])('what %j answers is no list, and its process has ended', async (script, code, known) => {
  // The sleeping scripts get 500 ms, so the query itself must end them; `undefined` leaves the
  // others the default of 20 seconds.
  const { answer, starts } = powerShell(script, script.includes('sleep') ? 500 : undefined);
  const error: Error = await answer.then(
    () => expect.fail('a list'),
    (failure) => failure,
  );
  expect(error.message).toBe(`LOCAL_AGENT_${code.replace(/^UN/, 'ENVIRONMENT_UN')}`);
  const [child] = starts.map((start) => start.child);
  // A process ended by a signal has no exit code, so either value shows that it is over.
  expect(child?.exitCode ?? child?.signalCode).not.toBeNull();
  const told = [error, error.cause].map((one) => one instanceof Error && getLocalTerminalDiagnostics(one));
  expect(Object.assign({}, ...told)).toMatchObject({
    stage: 'agent-wsl-registry',
    shell: 'powershell',
    ...known,
  });
});

test('one entry that breaks a rule spoils all of them', () => {
  // A valid second entry, so each variant below is refused for its one deviation alone.
  const debian = { ...ubuntu, registrationId: registrationId.replace('0A', '0B'), distribution: 'Debian' };
  expect(parseLocalEnvironmentWslRegistrations([ubuntu, debian])).toHaveLength(2);
  const { basePath: _, ...incomplete } = debian;
  for (const other of [
    incomplete,
    null,
    { ...debian, registrationId },
    { ...debian, registrationId: `{${debian.registrationId}}` },
    { ...debian, distribution: 'UBUNTU 开发' },
    { ...debian, distribution: ' Debian' },
    { ...debian, distribution: null },
    { ...debian, basePath: 'ubuntu' },
    { ...debian, state: 1 },
  ])
    expect(() => parseLocalEnvironmentWslRegistrations([ubuntu, other]), JSON.stringify(other)).toThrow(
      'LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE',
    );
});
