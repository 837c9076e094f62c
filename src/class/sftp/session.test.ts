import { afterAll, beforeAll, expect, test } from 'vitest';
import { openFileSession } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { commandsWith, longSleep } from '../../../test/peers/processes';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';

let handles: Handles;
let server: SshServer;
beforeAll(async () => {
  handles = openHandles();
  server = await startSshServer();
});
afterAll(async () => {
  await server.stop();
  handles.close();
});

test('a session that is closed takes its commands with it', async () => {
  const session = await openFileSession(server);
  const sleep = longSleep();
  const ended = expect(session.run(`${sleep}; true`)).rejects.toMatchObject({ code: 'COMMAND_STOPPED' });
  await until(() => expect(commandsWith(sleep)).toHaveLength(1));
  await session.close('closed');
  expect(commandsWith(sleep)).toEqual([]);
  await ended;
});
