/*
 * Checks against a real SSH server what a new session does to processes of earlier ones. One test
 * cuts a line under two running commands, then opens a session that has to end one and spare the
 * other. The second opens file sessions beside a living terminal, which has to survive them.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openFileSession, trustedOptions } from '../../../test/peers/file_session';
import type { Handles } from '../../../test/peers/handles';
import { canHaveOwnUser } from '../../../test/peers/own_users';
import { shareServer } from '../../../test/peers/shared_server';
import { startSlowLine } from '../../../test/peers/slow_line';
import { type SshServer, startSshServer } from '../../../test/peers/sshd';
import { until } from '../../../test/peers/until';
import { sshStatus } from '../../types/ssh_event';
import { TerminalSession } from '../ssh/terminal_session';
import { answerQuestions, openNotices } from '../trust/notices';

let handles: Handles;
let server: SshServer;
shareServer(startSshServer, (started, opened) => {
  server = started;
  handles = opened;
});

test('what a lost connection has left at work has ended before the next one writes, but for what may not stop', async () => {
  const line = await startSlowLine(server.port, 10_000_000);
  const lost = await openFileSession(server, line.port);
  await lost.settle();
  // Writes the shell's process number into a file, then loops until `over` exists. The `-done`
  // file therefore proves that the script was not stopped.
  const work = (name: string) =>
    `cd; echo $$ >${name}; until [ -e over ]; do sleep 0.1; done; touch ${name}-done`;
  // Takes half a second to end after the signal, so a session that didn't wait for it would still
  // find it alive below.
  const slowToEnd = `trap 'sleep 0.5; exit' HUP; ${work('command')}`;
  // Both calls may fail once the line is cut, so the failures are caught from the start.
  const ends = [lost.run(slowToEnd), lost.runToEnd(work('lasting'))].map((end) => end.catch(() => {}));
  const isThere = (name: string) => existsSync(join(server.home, name));
  await until(() => expect(['command', 'lasting'].map(isThere)).toEqual([true, true]));
  // This link can't be followed once the process has ended, even while its number is still listed
  // as a zombie.
  const command = `/proc/${readFileSync(join(server.home, 'command'), 'utf8').trim()}/exe`;
  line.vanish();
  lost.disconnect();
  await Promise.all(ends);
  // The command has outlived its connection; without this, its absence later would prove nothing
  // about the next session.
  expect(existsSync(command)).toBe(true);

  const next = await openFileSession(server, line.port);
  await next.settle();
  expect(existsSync(command)).toBe(false);
  // Only now may the lasting script finish, after the new session has settled, so it must have
  // survived that.
  writeFileSync(join(server.home, 'over'), '');
  await until(() => expect(isThere('lasting-done')).toBe(true));
  next.disconnect();
  line.close();
});

test.runIf(canHaveOwnUser)(
  'files that a terminal’s login carries leave that terminal alone when they are opened anew',
  async () => {
    const server = await startSshServer({ passwordBy: 'keyboard-interactive' });
    // With neither key nor password, the login has to ask, and the test answers that question
    // below.
    const options = trustedOptions(server, { privateKey: undefined, password: '' });
    const terminal = new TerminalSession('terminal');
    terminal.begin({ ...options, asksFor: 'terminal' });
    await until(() => expect(openNotices()).toHaveLength(1));
    answerQuestions(openNotices()[0]?.id ?? '', [server.password ?? '']);
    await until(() =>
      expect(
        handles.events('ssh').some((event) => 'status' in event && event.status === sshStatus.CONNECTED),
      ).toBe(true),
    );
    // The second round matters: it opens after a file session has come and gone, when a process
    // noted for the first could be taken for a leftover.
    for (let round = 0; round < 2; round++) {
      const files = await openFileSession(server, server.port, options);
      await files.settle();
      await files.close('closed');
    }
    expect(terminal.ended.aborted).toBe(false);
    expect(await terminal.findActivity()).toMatchObject({ isIdle: true });
    terminal.disconnect();
    await server.stop();
  },
);
