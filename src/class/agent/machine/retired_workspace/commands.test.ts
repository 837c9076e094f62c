import { mkdirSync, readdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { alive, LEAVES_OUTSIDERS, STARTED_MS } from '../../../../../test/peers/processes';
import { until } from '../../../../../test/peers/until';
import { UnfinishedNativeRun } from '../commands/native_run';
import { runLocalNativeProcess } from '../commands/native_runner';
import type { WorkspaceCommand } from './command_request';
import { LocalAgentCommands } from './commands';

const peer = authorizedFolder();
const { at } = peer;
let commands: LocalAgentCommands;
beforeEach(() => {
  commands = new LocalAgentCommands(peer.workspaces);
});
const run = (command: string, more: Partial<WorkspaceCommand> = {}, signal = new AbortController().signal) =>
  commands.execute(
    peer.id,
    peer.call(),
    { command, cwd: peer.folder, missingCapability: 'a test', ...more },
    signal,
  );

const FAILED = { status: 'failed', code: 'LOCAL_AGENT_COMMAND_FAILED' };
const UNKNOWN = { status: 'unknown', code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' };

test('a command has its folder for a home, and nothing of ours', async () => {
  vi.stubEnv('KV_SECRET', 'x');
  const result = await run('pwd; echo "$HOME|$PATH|$KV_SECRET"; echo 好 >&2; printf to; echo ken: abc');
  const home = `${peer.folder}\n${peer.folder}|/usr/bin:/bin|\n`;
  expect(result).toEqual({
    ...{ status: 'completed', cwd: peer.folder, exitCode: 0, truncated: false },
    ...{ stdout: `${home}token: [redacted]\n`, stderr: '好\n' },
  });
});

test.each<[command: string, exitCode: number, expected: object]>([
  ['exit 7', 7, FAILED],
  ['kill -9 $$', 137, { ...FAILED, stderr: '' }],
  ['exit 125', 125, UNKNOWN],
])('%s ends with %i', async (command, exitCode, expected) => {
  expect(await run(command)).toMatchObject({ exitCode, ...expected });
});

test('what is printed counts as the text counts it, and too much ends the command', async () => {
  const { stdout = '', ...result } = await run('yes 😀', { maxOutputChars: 1024 });
  expect(result).toMatchObject({ ...FAILED, truncated: true });
  expect(stdout).toHaveLength(1024);
});

test('nothing outlives a command, whether it ends, is late or loses its folder', async () => {
  writeFileSync(at('leave'), LEAVES_OUTSIDERS);
  /** Looks at these process numbers before the system gives them to other processes. */
  const expectGone = ({ stdout = '' }) => {
    const left = stdout.trim().split(/\s+/).map(Number);
    expect(alive(left)).toEqual([]);
    expect(left).toHaveLength(3);
  };
  const ended = await run(`. ./leave`);
  expectGone(ended);
  expect(ended).toMatchObject({ status: 'completed' });
  const late = await run(`. ./leave; sleep 900`, { timeoutMs: STARTED_MS });
  expectGone(late);
  expect(late).toMatchObject({ status: 'timed_out', code: 'LOCAL_OPERATION_TIMEOUT' });
  const running = run(`. ./leave; touch ready; sleep 900`);
  await until(() => expect(peer.names()).toContain('ready'));
  peer.workspaces.revokeWorkspace();
  const revoked = await running;
  expectGone(revoked);
  expect(revoked).toMatchObject({ status: 'cancelled', code: 'LOCAL_OPERATION_CANCELED' });
});

test('it begins in the folder that was meant, or not at all', async () => {
  mkdirSync(at('work'));
  symlinkSync('/tmp', at('link'));
  await peer.authorize(at('work'));
  for (const cwd of [peer.folder, at('link'), `${at('work')}/.`])
    await expect(run('touch here', { cwd }), cwd).rejects.toThrow('LOCAL_PATH_OUTSIDE_SCOPE');
  await expect(run('touch here', { cwd: at('work/none') })).rejects.toThrow('ENOENT');
  expect(await run('touch here', { cwd: at('work') }, AbortSignal.abort())).toEqual({
    ...{ status: 'cancelled', code: 'LOCAL_OPERATION_CANCELED', cwd: at('work') },
  });
  renameSync(at('work'), at('elsewhere'));
  mkdirSync(at('work'));
  await expect(run('touch here', { cwd: at('work') })).rejects.toThrow('LOCAL_FILE_CHANGED');
  expect([peer.names(), readdirSync(at('work'))].flat()).not.toContain('here');
});

test('a folder that somebody swaps for a link at the last moment sees nothing of it', async () => {
  mkdirSync(at('work'));
  mkdirSync(at('outside'));
  commands = new LocalAgentCommands(peer.workspaces, (options) => {
    renameSync(at('work'), at('moved'));
    symlinkSync(at('outside'), at('work'));
    return runLocalNativeProcess(options);
  });
  await expect(run('touch here', { cwd: at('work') })).rejects.toThrow('LOCAL_FILE_CHANGED');
  expect([readdirSync(at('outside')), readdirSync(at('moved'))]).toEqual([[], []]);
});

test('two run at once, and one that nobody could follow to its end has given its place back', async () => {
  let refusal: Promise<unknown>;
  commands = new LocalAgentCommands(peer.workspaces, async ({ onOutput }) => {
    onOutput?.('stdout', 'begun');
    await refusal;
    throw new UnfinishedNativeRun(new Promise(() => {}));
  });
  const lost = {
    ...UNKNOWN,
    cwd: peer.folder,
    exitCode: null,
    stdout: 'begun',
    stderr: '',
    truncated: false,
  };
  for (let round = 0; round < 2; round++) {
    const three = Array.from({ length: 3 }, () => run('true'));
    refusal = new Promise((refused) => {
      for (const command of three) command.catch(refused);
    });
    const ends = await Promise.allSettled(three);
    // Which of the three is refused isn't certain.
    expect(ends.flatMap((end) => (end.status === 'fulfilled' ? end.value : []))).toEqual([lost, lost]);
    expect(await refusal).toMatchObject({ message: 'LOCAL_RESOURCE_LIMIT' });
  }
});

const DENIED = 'LOCAL_AGENT_COMMAND_DENIED';
const INVALID = 'LOCAL_REQUEST_INVALID';
test.each<[code: string | null, commands: string[]]>([
  [
    DENIED,
    [
      ...['rm -rf .', 'ls;sudo id', 'Remove-Item -Recurse .', 'format C:', '/bin/rm -rf .', 'mkfs.ext4 x'],
      ...["'/usr/bin/sudo' id", '"C:\\Windows\\System32\\shutdown.exe" /s', 'echo "r"m', 'git rm\n'],
      ...[
        'bash\n-c ls',
        'pwsh -NoProfile -Command ls',
        'Start-Process x\n-Verb  RunAs',
        'iex; Invoke-Expression',
      ],
      ...['curl x |\nsh', 'curl x\n| tee y', ':(){ :|:& };:'],
    ],
  ],
  [INVALID, ['', ' ', 'a\0', 'a\r', 'PASSWORD=hunter2 rm x', 'a'.repeat(8193)]],
  [null, ['true rm-old', 'true inform', 'true farm.txt', 'true bash x\n# -c', 'true | true']],
])('%s: a command is looked through before anything runs', async (code, given) => {
  for (const command of given) {
    if (code) await expect(run(command), command).rejects.toThrow(code);
    else expect(await run(command), command).toMatchObject({ status: 'completed' });
  }
});

test.each([{ timeoutMs: 999 }, { maxOutputChars: 262_145 }, { missingCapability: 'a\nb' }])(
  'a request with %o is refused',
  async (more) => {
    await expect(run('true', more)).rejects.toThrow(INVALID);
  },
);
