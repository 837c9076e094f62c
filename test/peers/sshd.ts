/** A real OpenSSH server for tests, on a loopback port, with host keys, login keys and files of its own. */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  chownSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { type HostAccess, HostAuth, HostRoute } from '../../src/types/saved_host';
import { freePort } from './free_port';

export interface SshServer {
  host: string;
  port: number;
  user: string;
  /** Null where the machine doesn't let a test give its server users; only keys work then. */
  password: string | null;
  /** Both keys may log in. */
  privateKey: string;
  /** For OpenSSH's own programs. */
  privateKeyFile: string;
  lockedKey: { privateKey: string; passphrase: string };
  /** The login's home folder. */
  home: string;
  /** Public host keys in the order of `hostKeys`, as they stand in a `known_hosts` file. */
  hostKeys: string[];
  /** Makes the server known to a program with this data folder. */
  trustIn(dataFolder: string): void;
  /** What the server has written about its logins so far. */
  log(): string;
  /** The server and all its sessions stand still, as a machine without power would. */
  freeze(): void;
  thaw(): void;
  stop(): Promise<void>;
}

export interface SshServerOptions {
  /** Types as `ssh-keygen` names them; the first one is what a client without a preference sees. */
  hostKeys?: string[];
  /** How the server asks for the password. */
  passwordBy?: 'password' | 'keyboard-interactive';
  /** More lines for `sshd_config`. */
  config?: string[];
  /** Starts again on the port of a server that was stopped. */
  port?: number;
}

export const PROMPT = 'tester$ ';
const PASSPHRASE = 'open sesame';
const PASSWORD = 'correct horse';
/** An id that no account of the machine has. */
const USER_ID = 61_234;
/** Without users of its own the server logs in whoever runs the tests, but never in their home folder. */
const OWN_HOME = `#!/bin/bash
export HOME=$1
cd
[ "$SSH_ORIGINAL_COMMAND" ] && exec bash -c "$SSH_ORIGINAL_COMMAND"
exec -l bash
`;

/** As root the server gets users of its own, in a mount namespace: nothing on the machine changes. */
const ownUsers = process.getuid?.() === 0 && succeeds('unshare', ['--mount', 'true']);

export async function startSshServer(options: SshServerOptions = {}): Promise<SshServer> {
  const folder = mkdtempSync(join(tmpdir(), 'kv-sshd-'));
  chmodSync(folder, 0o755);
  const port = options.port ?? (await freePort());
  const home = join(folder, 'home');
  mkdirSync(home);
  writeFileSync(join(home, '.bash_profile'), `PS1='${PROMPT}'\n`);
  writeFileSync(join(home, '.hushlogin'), '');

  const hostKeys = (options.hostKeys ?? ['ed25519']).map((type) =>
    makeKey(join(folder, `host_${type}`), type, ''),
  );
  const open = makeKey(join(folder, 'open'), 'ed25519', '');
  const locked = makeKey(join(folder, 'locked'), 'ed25519', PASSPHRASE);
  writeFileSync(join(folder, 'authorized_keys'), [open, locked].map((key) => `${key.public}\n`).join(''));
  if (ownUsers) {
    writeAccount(folder, home);
    for (const path of [home, join(home, '.bash_profile'), join(home, '.hushlogin')]) {
      chownSync(path, USER_ID, USER_ID);
    }
  } else writeFileSync(join(folder, 'session'), OWN_HOME, { mode: 0o755 });

  const passwordBy = options.passwordBy ?? 'password';
  const config = join(folder, 'sshd_config');
  writeFileSync(
    config,
    [
      // The first value of an option counts, so a test's own lines come first.
      ...(options.config ?? []),
      `ListenAddress 127.0.0.1:${port}`,
      ...hostKeys.map((key) => `HostKey ${key.file}`),
      `AuthorizedKeysFile ${join(folder, 'authorized_keys')}`,
      `PasswordAuthentication ${passwordBy === 'password' ? 'yes' : 'no'}`,
      `KbdInteractiveAuthentication ${passwordBy === 'keyboard-interactive' ? 'yes' : 'no'}`,
      `UsePAM ${ownUsers ? 'yes' : 'no'}`,
      ...(ownUsers ? [] : [`ForceCommand ${join(folder, 'session')} ${home}`]),
      'StrictModes no',
      'PidFile none',
      'LogLevel VERBOSE',
      'MaxStartups 200',
      // The server's own knows nothing of a session that runs through a script.
      'Subsystem sftp /usr/lib/openssh/sftp-server',
      '',
    ].join('\n'),
  );

  const server = launch(folder, ['-D', '-e', '-f', config]);
  const killAll = () => signalAll(server, 'SIGKILL');
  process.once('exit', killAll);
  let log = '';
  await new Promise<void>((listening, fail) => {
    server.stderr?.on('data', (text) => {
      log += text;
      if (log.includes('Server listening')) listening();
    });
    server.once('error', fail);
    server.once('exit', () => fail(new Error(`sshd has ended: ${log}`)));
  });

  const publicHostKeys = hostKeys.map((key) => key.public.split(' ').slice(0, 2).join(' '));
  return {
    host: '127.0.0.1',
    port,
    user: ownUsers ? 'tester' : userInfo().username,
    password: ownUsers ? PASSWORD : null,
    privateKey: readFileSync(open.file, 'utf8'),
    privateKeyFile: open.file,
    lockedKey: { privateKey: readFileSync(locked.file, 'utf8'), passphrase: PASSPHRASE },
    home,
    hostKeys: publicHostKeys,
    trustIn: (dataFolder) =>
      appendFileSync(
        join(dataFolder, 'known_hosts'),
        publicHostKeys.map((key) => `[127.0.0.1]:${port} ${key}\n`).join(''),
      ),
    log: () => log,
    freeze: () => signalAll(server, 'SIGSTOP'),
    thaw: () => signalAll(server, 'SIGCONT'),
    async stop() {
      process.off('exit', killAll);
      if (server.exitCode === null && server.signalCode === null) {
        const ended = new Promise((done) => server.once('exit', done));
        killAll();
        await ended;
      }
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** A saved host for this server: by its password, or as `changes` say. */
export function accessTo(
  server: Pick<SshServer, 'host' | 'port' | 'user' | 'password'>,
  changes: Partial<HostAccess> = {},
): HostAccess {
  return {
    host: server.host,
    port: server.port,
    auType: HostAuth.password,
    user: server.user,
    pass: server.password ?? '',
    privateKey: '',
    passphrase: '',
    credentialId: '',
    proxyType: HostRoute.direct,
    proxyId: '',
    jumpId: '',
    ...changes,
  };
}

/** The same by its key, which works on every machine. */
export const accessByKey = (server: SshServer): HostAccess =>
  accessTo(server, { auType: HostAuth.privateKey, pass: '', privateKey: server.privateKey });

/** The server ends with the test that started it, however that one ends. */
function launch(folder: string, args: string[]): ChildProcess {
  const run = (...command: string[]) =>
    spawn('setpriv', ['--pdeathsig', 'KILL', ...command, ...args], { stdio: ['ignore', 'ignore', 'pipe'] });
  if (!ownUsers) {
    // The folder that the server drops its privileges in; only a system that starts it at boot has one.
    if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true, mode: 0o755 });
    return run('/usr/sbin/sshd');
  }
  const script = [
    'for file in passwd shadow pam.d/sshd; do mount --bind "$0/etc/$file" "/etc/$file" || exit; done',
    'mount -t tmpfs none /run && mkdir /run/sshd && exec /usr/sbin/sshd "$@"',
  ].join('\n');
  return run('unshare', '--mount', 'sh', '-c', script, folder);
}

function writeAccount(folder: string, home: string): void {
  mkdirSync(join(folder, 'etc/pam.d'), { recursive: true });
  const hash = execFileSync('openssl', ['passwd', '-6', PASSWORD], { encoding: 'utf8' }).trim();
  const add = (file: string, line: string) =>
    writeFileSync(join(folder, file), `${readFileSync(join('/', file), 'utf8')}${line}\n`);
  add('etc/passwd', `tester:x:${USER_ID}:${USER_ID}::${home}:/bin/bash`);
  add('etc/shadow', `tester:${hash}:20000:0:99999:7:::`);
  writeFileSync(
    join(folder, 'etc/pam.d/sshd'),
    'auth required pam_unix.so nodelay\naccount required pam_permit.so\nsession required pam_permit.so\n',
  );
}

function makeKey(file: string, type: string, passphrase: string): { file: string; public: string } {
  execFileSync('ssh-keygen', ['-q', '-t', type, '-N', passphrase, '-C', '', '-f', file]);
  return { file, public: readFileSync(`${file}.pub`, 'utf8').trim() };
}

/** Each session has a process group of its own, so the tree is walked. */
function signalAll(server: ChildProcess, signal: NodeJS.Signals): void {
  const children = new Map<number, number[]>();
  const table = execFileSync('ps', ['-e', '-o', 'pid=,ppid='], { encoding: 'utf8' });
  for (const line of table.trim().split('\n')) {
    const [pid = 0, parent = 0] = line.trim().split(/\s+/).map(Number);
    children.set(parent, [...(children.get(parent) ?? []), pid]);
  }
  const send = (pid: number) => {
    for (const child of children.get(pid) ?? []) send(child);
    try {
      process.kill(pid, signal);
    } catch {
      // It has just ended by itself.
    }
  };
  if (server.pid) send(server.pid);
}

function succeeds(command: string, args: string[]): boolean {
  try {
    execFileSync(command, args, { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
