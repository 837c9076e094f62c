/**
 * A server that logs people in needs an account for them. As root a test gives it one in a mount namespace, and
 * nothing on the machine changes.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export const ownUser = { name: 'tester', password: 'correct horse', id: 61_234 };
/** Of its password, as `openssl passwd -6` makes it. */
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
  for (const server of running) signalAll(server, 'SIGKILL');
});

/** The server ends with the test that started it, however that one ends. */
export function launchServer(command: string[]): ChildProcess {
  const server = spawn('setpriv', ['--pdeathsig', 'KILL', ...command], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  running.add(server);
  return server;
}

/** Each session has a process group of its own, so the tree is walked. */
export function signalAll(server: ChildProcess, signal: NodeJS.Signals): void {
  const send = (pid: number) => {
    try {
      const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8');
      for (const child of children.split(' ').filter(Boolean)) send(Number(child));
      process.kill(pid, signal);
    } catch {
      // It has just ended by itself.
    }
  };
  if (server.pid) send(server.pid);
}

/** Kills the server with all its sessions, and waits for its end. */
export async function endServer(server: ChildProcess): Promise<void> {
  running.delete(server);
  if (server.exitCode !== null || server.signalCode !== null) return;
  const ended = new Promise((done) => server.once('exit', done));
  signalAll(server, 'SIGKILL');
  await ended;
}

function succeeds(command: string, args: string[]): boolean {
  try {
    execFileSync(command, args, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
