/** A real OpenSSH server for tests, on a loopback port, with host keys, login keys and files of its own. */
import { type ChildProcess, execFileSync } from 'node:child_process';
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
import { ssh2 } from '../../src/class/ssh/library';
import { type HostAccess, HostAuth, HostRoute } from '../../src/types/saved_host';
import { freePort } from './free_port';
import {
  canHaveOwnUser,
  endServer,
  freezeAll,
  launchServer,
  launchWithAccount,
  ownUser,
  thawAll,
  writeAccount,
} from './own_users';

export interface SshServer {
  host: string;
  port: number;
  user: string;
  /** Null where the machine doesn't let a test give its server users; only keys work then. */
  password: string | null;
  privateKey: string;
  /** For OpenSSH's own programs. */
  privateKeyFile: string;
  /** Another one that may log in. */
  readonly lockedKey: { privateKey: string; passphrase: string };
  /** The login's home folder. */
  home: string;
  /** Public host keys in the order of `hostKeys`, as they stand in a `known_hosts` file. */
  hostKeys: string[];
  /** The first of them, as a connection shows it. */
  hostKey: Buffer;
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
  /** As most distributions set their servers up, a client may choose the language; false refuses every variable. */
  takesVariables?: boolean;
  /** The login's own; bash without it. */
  shell?: string;
  /** More lines for `sshd_config`. */
  config?: string[];
  /** Starts again on the port of a server that was stopped. */
  port?: number;
}

export const PROMPT = 'tester$ ';
const PASSPHRASE = 'open sesame';
/** Without users of its own the server logs in whoever runs the tests, but never in their home folder. */
const OWN_HOME = `#!/bin/bash
export HOME=$1
cd
[ "$SSH_ORIGINAL_COMMAND" ] && exec $2 -c "$SSH_ORIGINAL_COMMAND"
exec -l $2
`;

export async function startSshServer(options: SshServerOptions = {}): Promise<SshServer> {
  const folder = mkdtempSync(join(tmpdir(), 'kv-sshd-'));
  chmodSync(folder, 0o755);
  const port = options.port ?? (await freePort());
  const shell = options.shell ?? '/bin/bash';
  const home = join(folder, 'home');
  mkdirSync(home);
  writeFileSync(join(home, '.bash_profile'), `PS1='${PROMPT}'\n`);
  writeFileSync(join(home, '.hushlogin'), '');

  const hostKeys = (options.hostKeys ?? ['ed25519']).map((type) =>
    makeKey(join(folder, `host_${type}`), type),
  );
  const open = makeKey(join(folder, 'open'), 'ed25519');
  const allowedKeys = join(folder, 'authorized_keys');
  writeFileSync(allowedKeys, `${open.public}\n`);
  if (canHaveOwnUser) {
    writeAccount(folder, home, 'sshd', shell);
    for (const path of [home, join(home, '.bash_profile'), join(home, '.hushlogin')]) {
      chownSync(path, ownUser.id, ownUser.id);
    }
  } else writeFileSync(join(folder, 'session'), OWN_HOME, { mode: 0o755 });

  const config = join(folder, 'sshd_config');
  writeFileSync(
    config,
    [
      // The first value of an option counts, so a test's own lines come first.
      ...(options.config ?? []),
      `ListenAddress 127.0.0.1:${port}`,
      ...hostKeys.map((key) => `HostKey ${key.file}`),
      `AuthorizedKeysFile ${allowedKeys}`,
      'StrictModes no',
      ...passwordRules(options.passwordBy ?? 'password'),
      ...(options.takesVariables === false ? [] : ['AcceptEnv LANG LC_*']),
      ...(canHaveOwnUser ? [] : [`ForceCommand ${join(folder, 'session')} ${home} ${shell}`]),
      'PidFile none',
      'LogLevel VERBOSE',
      'MaxStartups 200',
      // The server's own knows nothing of a session that runs through a script.
      'Subsystem sftp /usr/lib/openssh/sftp-server',
      '',
    ].join('\n'),
  );

  const server = launch(folder, ['-D', '-e', '-f', config]);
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
    user: canHaveOwnUser ? ownUser.name : userInfo().username,
    password: canHaveOwnUser ? ownUser.password : null,
    privateKey: readFileSync(open.file, 'utf8'),
    privateKeyFile: open.file,
    get lockedKey() {
      const lock = { passphrase: PASSPHRASE, cipher: 'aes256-ctr', rounds: 1 };
      const key = ssh2().utils.generateKeyPairSync('ed25519', lock);
      appendFileSync(allowedKeys, `${key.public}\n`);
      return { privateKey: key.private, passphrase: PASSPHRASE };
    },
    home,
    hostKeys: publicHostKeys,
    hostKey: Buffer.from(publicHostKeys[0]?.split(' ')[1] ?? '', 'base64'),
    trustIn: (dataFolder) =>
      appendFileSync(
        join(dataFolder, 'known_hosts'),
        publicHostKeys.map((key) => `[127.0.0.1]:${port} ${key}\n`).join(''),
      ),
    log: () => log,
    freeze: () => void freezeAll(server),
    thaw: () => thawAll(server),
    async stop() {
      await endServer(server, home);
      rmSync(folder, { recursive: true, force: true });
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

const passwordRules = (way: SshServerOptions['passwordBy']) => [
  `PasswordAuthentication ${way === 'password' ? 'yes' : 'no'}`,
  `KbdInteractiveAuthentication ${way === 'keyboard-interactive' ? 'yes' : 'no'}`,
  `UsePAM ${canHaveOwnUser ? 'yes' : 'no'}`,
];

function launch(folder: string, args: string[]): ChildProcess {
  const command = ['/usr/sbin/sshd', ...args];
  if (canHaveOwnUser) return launchWithAccount(folder, 'sshd', '/run/sshd', command);
  // The folder that the server drops its privileges in; only a system that starts it at boot has one.
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true, mode: 0o755 });
  return launchServer(command);
}

function makeKey(file: string, type: string): { file: string; public: string } {
  if (type === 'ed25519') {
    // On a busy machine another program takes its time to start.
    const key = ssh2().utils.generateKeyPairSync(type);
    writeFileSync(file, key.private, { mode: 0o600 });
    return { file, public: key.public.trim() };
  }
  execFileSync('ssh-keygen', ['-q', '-t', type, '-N', '', '-C', '', '-f', file]);
  return { file, public: readFileSync(`${file}.pub`, 'utf8').trim() };
}
