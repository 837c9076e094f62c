import { setTimeout as wait } from 'node:timers/promises';
import { SftpSession } from '../../src/class/sftp/session';
import { baseOptions, type SshConnectOptions } from '../../src/class/ssh/options';
import { knownHosts } from '../../src/class/trust/known_hosts';
import type { SshServer } from './sshd';

/** For a login by key with a server that is known from now on. */
export function trustedOptions(
  { host, port, user: username, privateKey, hostKey }: SshServer,
  changes: Partial<SshConnectOptions> = {},
): SshConnectOptions {
  knownHosts().add({ host, port }, hostKey);
  return { ...baseOptions(host, port), username, privateKey, ...changes };
}

/** A session for remote files, as the program opens it. */
export async function openFileSession(
  server: SshServer,
  port = server.port,
  changes: Partial<SshConnectOptions> = {},
): Promise<SftpSession> {
  const session = new SftpSession('1');
  session.begin(trustedOptions({ ...server, port }, changes));
  while (!session.files) {
    session.ended.throwIfAborted();
    await wait(10);
  }
  return session;
}
