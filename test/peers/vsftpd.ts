/** A real FTP server for tests, on a loopback port. It needs root, for an account of its own. */
import { chmodSync, chownSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { FtpAccess } from '../../src/types/saved_ftp';
import { freePort } from './free_port';
import { canHaveOwnUser, endServer, launchWithAccount, ownUser, writeAccount } from './own_users';

export const canRunFtpServer = canHaveOwnUser;

export interface FtpServer {
  port: number;
  /** Where a login lands; the paths of a session count from the root of the machine. */
  home: string;
  /** Puts a file there that belongs to the login. */
  write(name: string, content: string | Buffer, mode?: number): string;
  /** All commands and replies so far. */
  log(): string;
  /** Lets nobody log in any more, or again. Those who are in stay. */
  shutOut(isShut: boolean): void;
  stop(): Promise<void>;
}

/** `config` are more lines for its configuration; a `certificate` with its key turns TLS on. */
export async function startFtpServer(
  config: string[] = [],
  tls?: { key: string; certificate: string },
  /** One that listened before, to stand in its place. */
  earlierPort?: number,
  /** Where the server stands, as "Asia/Shanghai". */
  zone = 'UTC',
): Promise<FtpServer> {
  const folder = mkdtempSync(join(tmpdir(), 'kv-vsftpd-'));
  chmodSync(folder, 0o755);
  const home = join(folder, 'home');
  const open = join(folder, 'open');
  mkdirSync(home);
  mkdirSync(open);
  chownSync(home, ownUser.id, ownUser.id);
  writeAccount(folder, home, 'vsftpd');
  const port = earlierPort ?? (await freePort());
  const file = join(folder, 'vsftpd.conf');
  const log = join(folder, 'log');
  const pem = join(folder, 'server.pem');
  const refused = join(folder, 'refused');
  if (tls) writeFileSync(pem, tls.key + tls.certificate);
  const lines = [
    ...['listen=YES', 'listen_address=127.0.0.1', `listen_port=${port}`, 'background=NO'],
    ...['local_enable=YES', 'write_enable=YES', 'local_umask=022', 'pam_service_name=vsftpd'],
    ...['anonymous_enable=YES', `ftp_username=${ownUser.name}`, `anon_root=${open}`],
    ...['xferlog_enable=YES', 'log_ftp_protocol=YES', `vsftpd_log_file=${log}`, 'seccomp_sandbox=NO'],
    ...['userlist_enable=YES', `userlist_file=${refused}`],
    ...(tls ? ['ssl_enable=YES', `rsa_cert_file=${pem}`, 'allow_anon_ssl=YES', 'ssl_ciphers=HIGH'] : []),
    ...config,
  ];
  writeFileSync(file, `${lines.join('\n')}\n`);
  // The server makes it only for its first connection.
  writeFileSync(log, '');
  writeFileSync(refused, '');
  const command = ['env', `TZ=${zone}`, '/usr/sbin/vsftpd', file];
  const server = launchWithAccount(folder, 'vsftpd', '/run/vsftpd/empty', command);
  while (!isListening(port)) {
    if (server.exitCode !== null) throw new Error('vsftpd has ended');
    await wait(50);
  }
  return {
    port,
    home,
    write(name, content, mode = 0o644) {
      const path = join(home, name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content, { mode });
      for (const one of [path, dirname(path)]) chownSync(one, ownUser.id, ownUser.id);
      return path;
    },
    log: () => readFileSync(log, 'utf8'),
    shutOut: (isShut) => writeFileSync(refused, isShut ? ownUser.name : ''),
    async stop() {
      await endServer(server, home);
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** A direct, plain login with a password, or as `changes` say. */
export const accessToFtp = (server: { port: number }, changes: Partial<FtpAccess> = {}): FtpAccess => ({
  ...{ host: 'localhost', port: server.port, user: ownUser.name, pass: ownUser.password, anonymous: 0 },
  ...{
    secure: 0,
    // On a busy machine a login alone may take some seconds.
    timeout: 15,
    keepAlive: 1,
    keepAliveInterval: 15,
    ipProtocol: 0,
    proxyType: 0,
    proxyId: null,
  },
  ...changes,
});

/** Looked up, since a connection would still count for a moment where only one is allowed. */
function isListening(port: number): boolean {
  const local = port.toString(16).toUpperCase().padStart(4, '0');
  return readFileSync('/proc/net/tcp', 'utf8').includes(`:${local} 00000000:0000 0A`);
}
