/**
 * A server that logs people in needs an account for them. As root a test gives it one in a mount namespace, and
 * nothing on the machine changes.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { readProcessStat } from '../../src/local/proc_stat';
import { follow } from './processes';

export const ownUser = { name: 'tester', password: 'correct horse', id: 61_234 };
/** The password, as `openssl passwd -6` hashes it. */
const HASH =
  '$6$kvterm$Qq/BWBFGbs1ZJK9J8paQVmE0yJV6j8coiX/L/rY5wtx/DRmhYrefSW0hIrphEFRYnKWhx2Q3SD4A8AtPVHs.c/';

export const canHaveOwnUser = process.getuid?.() === 0 && succeeds('unshare', ['--mount', 'true']);

/** Writes the account's files below `folder`; `service` is how the server calls itself when it asks for logins. */
export function writeAccount(folder: string, home: string, service: string, shell = '/bin/bash'): void {
  mkdirSync(join(folder, 'etc/pam.d'), { recursive: true });
  mkdirSync(join(folder, 'root'), { recursive: true, mode: 0o700 });
  const { name, id } = ownUser;
  const add = (file: string, line: string) => {
    // Root's own start files are no part of a test either, and nothing is left in its home.
    const accounts = readFileSync(join('/', file), 'utf8').replace(
      /^(root:.*:)\/root:[^:]*$/m,
      `$1${join(folder, 'root')}:/bin/sh`,
    );
    writeFileSync(join(folder, file), `${accounts}${line}\n`);
  };
  add('etc/passwd', `${name}:x:${id}:${id}::${home}:${shell}`);
  add('etc/shadow', `${name}:${HASH}:20000:0:99999:7:::`);
  writeFileSync(
    join(folder, 'etc/pam.d', service),
    'auth required pam_unix.so nodelay\naccount required pam_permit.so\nsession required pam_permit.so\n',
  );
}

/** Runs a server with the account of `folder` and an empty `/run`, where it finds its folder `runFolder`. */
export function launchWithAccount(
  folder: string,
  service: string,
  runFolder: string,
  command: string[],
): ChildProcess {
  const script = [
    // What another test lets hang is no disk of this machine.
    'umount --all --lazy --no-canonicalize --internal-only --types fuse',
    `for file in passwd shadow pam.d/${service}; do mount --bind "$0/etc/$file" "/etc/$file" || exit; done`,
    `mount -t tmpfs none /run && mkdir -p ${runFolder} && exec "$@"`,
  ].join('\n');
  return launchServer(['unshare', '--mount', 'sh', '-c', script, folder, ...command]);
}

const running = new Set<ChildProcess>();
process.once('exit', () => {
  for (const server of running) killAll(server);
});

/** The server ends with the test that started it, however that one ends. */
export function launchServer(command: string[]): ChildProcess {
  const server = spawn('setpriv', ['--pdeathsig', 'KILL', ...command], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  running.add(server);
  return server;
}

/** Parents first: whoever stands still has no more children, and doesn't see that those it has have stopped. */
export function freezeAll(server: ChildProcess): number[] {
  const frozen: number[] = [];
  for (;;) {
    const moving = processesOf(server).filter((pid) => !frozen.includes(pid));
    if (moving.length === 0) return frozen;
    for (const pid of moving) signal(pid, 'SIGSTOP');
    frozen.push(...moving);
  }
}

export function thawAll(server: ChildProcess): void {
  for (const pid of processesOf(server).reverse()) signal(pid, 'SIGCONT');
}

/**
 * Kills the server with all its sessions, and waits until nothing is left that could write to `home`. A shell that has
 * lost its connection is nobody's child any more, and still writes its history.
 */
export async function endServer(server: ChildProcess, home: string): Promise<void> {
  running.delete(server);
  const left = follow(killAll(server));
  while (left().length > 0) await wait(10);
  for (let orphans = processesAtHome(home); orphans.length > 0; orphans = processesAtHome(home)) {
    for (const pid of orphans) signal(pid, 'SIGKILL');
    await wait(10);
  }
}

function killAll(server: ChildProcess): number[] {
  const pids = freezeAll(server);
  for (const pid of pids) signal(pid, 'SIGKILL');
  return pids;
}

/** Parents before their children. Each session has a process group of its own, so the tree is walked. */
function processesOf(server: ChildProcess): number[] {
  if (!server.pid || !isRunning(server)) return [];
  const everybody = allProcesses().map((pid) => ({ pid, parent: Number(readProcessStat(pid)?.parent) }));
  const found = [server.pid];
  for (const one of found) {
    found.push(...everybody.filter(({ parent }) => parent === one).map(({ pid }) => pid));
  }
  return found;
}

/** Those that were started with this home folder, whoever their parent is. */
const processesAtHome = (home: string): number[] =>
  allProcesses().filter((pid) => environmentOf(pid).includes(`HOME=${home}`));

const allProcesses = () => readdirSync('/proc').map(Number).filter(Boolean);

function environmentOf(pid: number): string[] {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0');
  } catch {
    // It has just ended by itself, or is another user's.
    return [];
  }
}

/** Another process can have the number of one that has ended. */
const isRunning = (server: ChildProcess) => server.exitCode === null && server.signalCode === null;

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has just ended by itself.
  }
}

function succeeds(command: string, args: string[]): boolean {
  try {
    execFileSync(command, args, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
