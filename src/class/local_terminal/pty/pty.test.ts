/*
 * Runs real shells in real pseudo-terminals on Linux and checks what they print, how they end and
 * what the terminal tells about them. `startShell` starts one in a temporary folder and gathers
 * its text, exits and errors in `seen`, which the tests poll, since everything arrives
 * asynchronously. Many typed commands are written so that their echo can't be mistaken for their
 * output. The last test starts no shell and looks only at how arguments for Windows are built.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  closeSync,
  constants,
  existsSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { canMount, hungFolder } from '../../../../test/peers/bad_disks';
import { follow } from '../../../../test/peers/processes';
import { until } from '../../../../test/peers/until';
import { closeForgottenTerminals, openTerminals } from './open_terminals';
import { spawnLocalTerminalPty } from './pty';
import { buildLocalTerminalPtyArguments } from './pty_arguments';
import type { LocalTerminalExit, LocalTerminalPty } from './types';

let folder = '';
beforeAll(() => {
  // Our own changes to the library may be newer than the installed packages, so it is built again.
  execFileSync(process.execPath, ['scripts/build_pty.mjs']);
  // The kernel reports a folder with its links resolved, so the path is resolved here too;
  // otherwise the comparisons with `readCwd` would fail where the temporary folder is reached
  // through a link.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'kv-pty-')));
});
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Terminals that haven't reported their exit yet. They are closed by force after each test, so a
 * failed test leaves no shell behind, even one that ignores the hang-up.
 */
const open = new Set<LocalTerminalPty>();
afterEach(() => {
  for (const pty of open) pty.kill(true);
  open.clear();
});

/** Starts a real shell, and collects everything that it prints. */
async function startShell(args = ['--norc', '--noprofile'], executable = '/bin/bash') {
  const launch = {
    executable,
    args,
    hostDirectory: folder,
    initialDirectory: folder,
    environment: { HOME: folder, PATH: '/usr/bin:/bin', PS1: '> ', TERM: 'xterm-256color' },
    platform: 'linux' as const,
  };
  const pty = await spawnLocalTerminalPty(launch, { rows: 24, cols: 80 });
  open.add(pty);
  const seen = { text: '', exits: [] as LocalTerminalExit[], errors: [] as unknown[] };
  pty.onData((text) => {
    seen.text += text;
  });
  pty.onExit((exit) => {
    open.delete(pty);
    seen.exits.push(exit);
  });
  pty.onError((error) => seen.errors.push(error));
  const waitFor = (text: string | RegExp) => until(() => expect(seen.text).toMatch(text));
  return { pty, seen, waitFor };
}

const masterSides = (pid: number) =>
  readdirSync(`/proc/${pid}/fd`).filter((fd) => {
    try {
      return readlinkSync(`/proc/${pid}/fd/${fd}`).includes('ptmx');
    } catch {
      // The file was closed after the list was made.
      return false;
    }
  });

test('no other program holds a terminal: neither the next shell nor any child of ours', async () => {
  await startShell();
  const { pty, seen, waitFor } = await startShell();
  pty.write('echo pid=$$.\r');
  // The echo of the typed line holds `pid=$$.`, so digits can come only from the shell's own
  // output.
  await waitFor(/pid=\d+\./);
  expect(masterSides(Number(/pid=(\d+)\./.exec(seen.text)?.[1]))).toEqual([]);
  const child = spawn('/bin/sleep', ['9']);
  expect(masterSides(child.pid ?? 0)).toEqual([]);
  child.kill();
  // Two shells are open, so this process must hold at least two master sides. That proves the
  // search can find them, and gives the empty lists above their meaning.
  expect(masterSides(process.pid).length).toBeGreaterThan(1);
});

test('a shell may open as many files as the other programs of the person, and ask for more', async () => {
  vi.stubEnv('KV_OPEN_FILES', '500');
  const { seen } = await startShell(['-c', 'ulimit -Sn; ulimit -n 600; ulimit -Sn']);
  vi.unstubAllEnvs();
  await until(() => expect(seen.exits).toHaveLength(1));
  // `ulimit -n` without -S sets the hard limit as well, so 600 works only if the hard limit was
  // above the 500 given at the start. The terminal turns each line feed into CR LF.
  expect(seen.text).toBe('500\r\n600\r\n');
});

test('terminals that the library leaves open on macOS are closed, and no others', () => {
  const before = openTerminals();
  // Each open of `/dev/ptmx` makes a new terminal. Only the first of the three is declared as
  // needed, so the other two must be closed. O_NOCTTY keeps them from becoming the controlling
  // terminal of this process.
  const [needed = 0] = [1, 2, 3].map(() => openSync('/dev/ptmx', constants.O_RDWR | constants.O_NOCTTY));
  closeForgottenTerminals(before, [needed, null]);
  expect(new Set(openTerminals())).toEqual(new Set([...before, needed]));
  closeSync(needed);
});

test('the folder is told only while the shell itself waits at its prompt', async () => {
  const { pty, seen, waitFor } = await startShell();
  const run = async (line: string, prompt = '> ') => {
    seen.text = '';
    pty.write(`${line}\r`);
    // The echo of the line is skipped, as it may contain the prompt: `PS1="inner> " bash --norc`
    // shows `inner> ` within its first 12 characters, and the slice drops all 25.
    await until(() => expect(seen.text.slice(line.length).endsWith(prompt)).toBe(true));
  };
  await waitFor('> ');
  expect(await pty.readCwd?.()).toBe(folder);
  await run('mkdir "中 文"; cd "中 文"');
  expect(await pty.readCwd?.()).toBe(join(folder, '中 文'));
  await run('PS1="inner> " bash --norc', 'inner> ');
  expect(await pty.readCwd?.()).toBeNull();
  await run('exit');
  // This removes the folder that the shell is in. The kernel then appends " (deleted)" to its
  // path, and as no such folder exists, the answer is null until the shell moves elsewhere.
  await run('rmdir ../*; true');
  expect(await pty.readCwd?.()).toBeNull();
  await run('cd /');
  expect(await pty.readCwd?.()).toBe('/');
  pty.kill(false);
  expect(await pty.readCwd?.()).toBeNull();
});

// The loops consist of builtins, so the shell has no child and stays in the foreground itself. The
// folder reader alone can't tell this from waiting at the prompt; `isIdle` also needs the
// terminal's modes and what the process waits for.
test.for<[string, string, string]>([
  ['bash', '--norc', 'while read -r line; do echo "$line"; done'],
  ['bash', '--norc', 'while read -rsn1 key; do echo "$key"; done'],
  ['zsh', '-f', 'ask() { read answer }; ask'],
  ['fish', '--no-config', 'while true; end'],
  ['dash', '-i', 'while :; do :; done'],
  ['dash', '-i', 'while read line; do echo "$line"; done'],
  ['busybox', 'ash', 'while read line; do echo "$line"; done'],
])('%s %s is at work in `%s`, and idle at its prompt', async ([name, plain, loop], { skip }) => {
  const executable = `/usr/bin/${name}`;
  skip(!existsSync(executable), 'not installed');
  const { pty, waitFor } = await startShell([plain], executable);
  const idle = (expected: boolean) => until(async () => expect(await pty.isIdle?.()).toBe(expected));
  await waitFor(/[>#] /);
  await idle(true);
  // The quotes vanish when the shell runs the line, so `begun` appears in the output but not in
  // the echo.
  pty.write(`echo beg''un; ${loop}\r`);
  await waitFor('begun');
  await idle(false);
  pty.write('\x03');
  await idle(true);
  pty.write('half a li');
  await idle(true);
});

test('a shell whose file cannot be opened keeps only its own terminal waiting', async ({ skip }) => {
  skip(!canMount(), 'only who may mount has a share that hangs');
  const share = await hungFolder();
  const { seen } = await startShell([], join(share.path, 'shell'));
  // The second shell must reach its prompt while the first still hangs, which shows that starting
  // a shell doesn't block this process.
  await startShell().then(({ waitFor }) => waitFor('> '));
  expect(seen.exits).toEqual([]);
  share.end();
  await until(() => expect(seen.exits).toHaveLength(1));
});

test('a shell that ends by itself tells its code once, and no error', async () => {
  const { seen } = await startShell(['-c', 'echo last words; exit 7']);
  await until(() => expect(seen.exits).toEqual([{ exitCode: 7, signal: 0, outputRead: true }]));
  expect(seen.text).toBe('last words\r\n');
  expect(seen.errors).toEqual([]);
});

test('everything that a program has printed comes before its exit, also while the terminal rests', async () => {
  const { pty, seen } = await startShell(['-c', 'seq 1 300000']);
  pty.pause();
  setTimeout(() => pty.resume(), 200);
  await until(() => expect(seen.exits).toHaveLength(1));
  expect(seen.text.endsWith('\r\n299999\r\n300000\r\n')).toBe(true);
  // The numbers have 9 + 180 + 2,700 + 36,000 + 450,000 + 1,200,006 = 1,688,895 digits, and
  // 300,000 line ends of two characters add 600,000. So a single lost character would show.
  expect(seen.text.length).toBe(2_288_895);
});

test('a terminal that closes hangs up on its jobs, and lets live what is meant to go on', async () => {
  const { pty, seen, waitFor } = await startShell();
  // The first job ends with the terminal. The second ignores the hang-up, and the third is no
  // longer in the shell's job list, so the shell doesn't pass the signal on to it.
  const jobs = ['sleep 99 &', 'nohup sleep 99 &', 'sleep 99 & disown'];
  for (const job of jobs) pty.write(`${job}\recho job=$!.\r`);
  // `setsid` takes this one out of the terminal's session. `exec` keeps the process id, so the
  // number printed by `sh` is also that of the `sleep`.
  pty.write(`(setsid sh -c 'echo left job=$$.; exec sleep 99' &)\r`);
  await waitFor(/left job=\d+\./);
  // The numbers come in the order of the commands: the first job must end, and the other three
  // must live on.
  const [plain = 0, ...lasting] = [...seen.text.matchAll(/job=(\d+)\./g)].map(([, pid]) => Number(pid));
  pty.write('sleep 98\r');
  await waitFor(/sleep 98\r\n/);
  const left = follow([plain, ...lasting]);
  pty.kill(false);
  await until(() => expect(seen.exits).toHaveLength(1));
  await until(() => expect(left()).toEqual(lasting));
  // Nothing else ends these soon, since they were chosen to outlive their terminal.
  for (const pid of lasting) process.kill(pid);
});

test('a shell that ignores the hang-up ends by force', async () => {
  const { pty, seen, waitFor } = await startShell();
  pty.write(`exec sh -c 'trap "" HUP; echo de""af; while :; do sleep 0.1; done'\r`);
  await waitFor('deaf');
  pty.kill(false);
  // Longer than the 500 ms of grace after a forced close, so a shell closed without force is shown
  // not to be killed later either.
  await new Promise((wait) => setTimeout(wait, 700));
  expect(seen.exits).toEqual([]);
  pty.kill(true);
  await until(() => expect(seen.exits).toHaveLength(1));
});

test('a large paste waits whole until the program reads it', async () => {
  const { pty, seen, waitFor } = await startShell();
  // Raw mode hands the bytes over unchanged and without the limits of line input, and `-echo`
  // keeps the paste from coming back. During the half second of sleep nobody reads, so most of the
  // paste has to wait. It has 100,000 characters of 3 bytes each, exactly what `head` takes.
  pty.write('stty raw -echo; echo ready; sleep 0.5; head -c 300000 > pasted; exit\r');
  // Raw mode also stops the change of line feeds to CR LF, so a bare line feed after the word
  // means that the mode is already set.
  await waitFor('ready\n');
  pty.write('中'.repeat(100_000));
  await until(() => expect(seen.exits).toHaveLength(1));
  expect(statSync(join(folder, 'pasted')).size).toBe(300_000);
});

// Null means that the arguments come back as the same list. A single text is expected only for
// `cmd.exe`, in any case, with known switches and exactly one argument after `/c` or `/K`; that
// argument is added without quoting, and an empty one leaves the space at the end.
test.each([
  ['cmd.exe', ['/d', '/s', '/K', '"a b" & c'], '/d /s /K "a b" & c'],
  ['CMD.EXE', ['/V:on', '/c', ''], '/V:on /c '],
  ['cmd.exe', ['/c'], null],
  ['cmd.exe', ['/c', 'echo', 'ready'], null],
  ['cmd.exe', ['/unknown', '/c', 'a'], null],
  ['cmd.exe', ['/d /s', '/c', 'a'], null],
  ['pwsh.exe', ['/c', ' a '], null],
])('%s gets %j as the text %j', (program, args, text) => {
  const executable = `C:/Windows/System32/${program}`;
  expect(buildLocalTerminalPtyArguments({ platform: 'win32', executable, args })).toEqual(text ?? args);
});
