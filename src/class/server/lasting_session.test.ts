import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Client } from 'ssh2';
import { expect, test } from 'vitest';
import { openFileSession, trustedOptions } from '../../../test/peers/file_session';
import type { Handles } from '../../../test/peers/handles';
import { shareServer } from '../../../test/peers/shared_server';
import { startSlowLine } from '../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { NO_ANSWER } from '../../types/service_result';
import { SftpSession } from '../sftp/session';
import { TerminalSession } from '../ssh/terminal_session';
import { knownHosts } from '../trust/known_hosts';
import type { ServerClient } from './connection';
import type { RemoteFiles } from './remote_files';

let server: SshServer;
let handles: Handles;
shareServer(startSshServer, (...started) => {
  [server, handles] = started;
});

const logins = () => server.log().split('Accepted publickey').length - 1;

test('after a line has fallen silent, what reads is answered over the next one, and a change is told as unknown', async () => {
  const line = await startSlowLine(server.port, 10_000_000);
  const session = await openFileSession(server, line.port);
  const files = session.files as RemoteFiles;
  const old = join(server.home, 'old');
  writeFileSync(old, 'text');
  const before = logins();
  line.fallSilent();
  const told: unknown[] = [];
  const note = (error: unknown) => void told.push(error);
  const changes = [files.rename(old, join(server.home, 'new')), session.run('cat old')];
  for (const change of changes) change.catch(note);
  await files.list(server.home);
  // The rename and the command have failed by the time the list is answered over the next line.
  expect(told).toHaveLength(2);
  await expect(changes[0]).rejects.toMatchObject({ code: NO_ANSWER });
  expect(existsSync(old)).toBe(true);
  expect(await session.run('cat old')).toBe('text');
  expect(logins() - before).toBe(1);
  session.disconnect();
  line.close();
});

test('a session whose silent line leads to another server by now ends with that reason', async () => {
  const line = await startSlowLine(server.port, 10_000_000);
  const session = await openFileSession(server, line.port);
  const address = { host: server.host, port: line.port };
  knownHosts().forget(address);
  knownHosts().add(address, Buffer.from(server.hostKey).fill(1, 19));
  line.fallSilent();
  await expect(session.files?.list(server.home)).rejects.toThrow();
  expect(session.ended.aborted).toBe(true);
  const message = expect.stringContaining('服务器的主机密钥已改变');
  expect(handles.events('sftp').at(-1)).toMatchObject({ message });
  line.close();
});

test('a line that falls silent between the login and the files gives way to the next one, too', async () => {
  const line = await startSlowLine(server.port, 10_000_000);
  let entered = 0;
  class CutSession extends SftpSession {
    protected override enter(client: ServerClient): Promise<void> {
      entered += 1;
      if (entered === 1) line.fallSilent();
      return super.enter(client);
    }
  }
  class CutTerminal extends TerminalSession {
    protected override open(client: Client): void {
      line.fallSilent();
      super.open(client);
      session.begin(options);
    }
  }
  const [terminal, session] = [new CutTerminal('2'), new CutSession('1')];
  const options = trustedOptions({ ...server, port: line.port });
  terminal.begin(options);
  await session.reachable;
  expect((await session.files?.find(server.home))?.isDirectory()).toBe(true);
  // The terminal ends soon, so that its person can try again. A server that is only slow would be given more
  // time.
  await until(() => expect(terminal.ended.aborted).toBe(true));
  session.disconnect();
  line.close();
});
