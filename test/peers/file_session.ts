import { setTimeout as wait } from 'node:timers/promises';
import { knownHosts } from '../../src/class/host_key/known_hosts';
import { SftpSession } from '../../src/class/sftp/session';
import { baseOptions, type SshConnectOptions } from '../../src/class/ssh/options';
import type { SshServer } from './sshd';

/** A session for remote files, as the program opens it. */
export async function openFileSession(
  server: SshServer,
  port = server.port,
  changes: Partial<SshConnectOptions> = {},
): Promise<SftpSession> {
  const [hostKey = ''] = server.hostKeys;
  knownHosts().add({ host: server.host, port }, Buffer.from(hostKey.split(' ')[1] ?? '', 'base64'));
  const session = new SftpSession('1');
  const { user: username, privateKey } = server;
  session.begin({ ...baseOptions(server.host, port), username, privateKey, ...changes });
  while (!session.files) {
    session.ended.throwIfAborted();
    await wait(10);
  }
  return session;
}
