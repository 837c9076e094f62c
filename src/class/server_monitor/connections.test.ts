/*
 * Watches a real SSH server through a monitoring connection and checks how sampling outlives a
 * broken line. Events of all tests gather in one shared `handles`, so statuses are looked up by
 * connection id. Most tests first wait for the connected status, then spoil the line or the
 * server's shell, and poll until figures or statuses change.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { trustedOptions } from '../../../test/peers/file_session';
import { type Handles, openHandles } from '../../../test/peers/handles';
import { hurryTime } from '../../../test/peers/hurried_time';
import { startSlowLine } from '../../../test/peers/slow_line';
import { accessByKey, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { sshStatus } from '../../types/ssh_event';
import { closeMonitor, openMonitor, sampleMonitor } from './connections';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

/** A server that is being watched over a line which a test can spoil. */
async function watchByLine() {
  const server = await startSshServer();
  const line = await startSlowLine(server.port, 10_000_000);
  const { port } = line;
  trustedOptions({ ...server, port });
  // Connects to the port of the line, not of the server, so that what the test does to the line
  // reaches the monitor.
  const id = await openMonitor({ ...accessByKey(server), port });
  // Runs after a failed test too. The monitor goes first, while its line can still carry the end
  // of its commands.
  onTestFinished(async () => {
    closeMonitor(id);
    line.close();
    await server.stop();
  });
  const last = () => handles.events('monitoring').findLast(({ termId }) => termId === id)?.status;
  // The id comes before the login is done, and a sample taken that early is rejected as not ready.
  await until(() => expect(last()).toBe(sshStatus.CONNECTED));
  return { server, line, id, last };
}

test('figures go on over another login once the line has fallen silent', async () => {
  const { line, id } = await watchByLine();
  const { sampledAt } = await sampleMonitor(id);
  line.fallSilent();
  // A later time proves new figures, since old ones may be given again for a while.
  await until(async () => expect((await sampleMonitor(id)).sampledAt).toBeGreaterThan(sampledAt));
  const statuses = handles.events('monitoring').map(({ status }) => status);
  expect(statuses).not.toContain(sshStatus.ERROR);
});

test('a line that only rested brings figures as soon as it is back, where no other login could be had', async () => {
  const { line, id, last } = await watchByLine();
  // The first sample also clears the 30 second claim limit, which would otherwise end the
  // connection with an error.
  await sampleMonitor(id);
  line.refuse();
  line.rest(true);
  hurryTime();
  // The last figures are given again for a moment, until they are too old.
  await until(() => expect(sampleMonitor(id)).rejects.toThrow());
  expect(last()).toBe(sshStatus.SILENT);
  line.rest(false);
  await until(() => expect(last()).toBe(sshStatus.CONNECTED));
  expect(await sampleMonitor(id)).toMatchObject({ mem: {} });
});

test('a server that allows one command at a time tells its figures and its disks', async () => {
  const server = await startSshServer({ config: ['MaxSessions 1'] });
  trustedOptions(server);
  const id = await openMonitor(accessByKey(server));
  const connected = expect.objectContaining({ termId: id, status: sshStatus.CONNECTED });
  await until(() => expect(handles.events('monitoring')).toContainEqual(connected));
  // The first samples may come without disks, so it asks again until they are there.
  await until(async () => expect((await sampleMonitor(id)).disks).toBeDefined());
  closeMonitor(id);
  await server.stop();
});

test('a server whose shell hangs behind a new login is told as silent, and watched on once its disk is back', async () => {
  const { server, line, id, last } = await watchByLine();
  await sampleMonitor(id);
  const disk = join(server.home, 'hangs');
  writeFileSync(disk, '');
  // Bash reads this file for each remote command, so even the empty command that tries out a new
  // login hangs while the file `hangs` exists.
  writeFileSync(join(server.home, '.bashrc'), `while [ -e '${disk}' ]; do sleep 0.1; done\n`);
  line.fallSilent();
  hurryTime();
  await until(() => expect(sampleMonitor(id)).rejects.toThrow());
  expect(last()).toBe(sshStatus.SILENT);
  rmSync(disk);
  await until(() => expect(last()).toBe(sshStatus.CONNECTED));
  expect(await sampleMonitor(id)).toMatchObject({ mem: {} });
});
