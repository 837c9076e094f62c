/*
 * Checks reads from an offset against a real server, and cancelled sessions against a scripted
 * one. Each test pushes what it opens onto a shared list of clean-ups, which is emptied after the
 * test. The cancel tests abort only once the server has recorded a command, so that the session is
 * in the midst of its work.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { openHandles } from '../../../test/peers/handles';
import { startScriptedFtp } from '../../../test/peers/scripted_ftp';
import { until } from '../../../test/peers/until';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../../../test/peers/vsftpd';
import { type FtpClient, logInToFtp } from './client';

const ends: (() => unknown)[] = [];
beforeEach(() => {
  const data = openHandles();
  ends.push(() => data.close());
});
afterEach(async () => {
  // Last in, first out: the handles opened before the test are closed last. `splice(0)` leaves the
  // list empty for the next test.
  for (const end of ends.splice(0).reverse()) await end();
});

describe.skipIf(!canRunFtpServer)('a file of a real server', () => {
  test('is read from an offset to its end, as far as that fits', async () => {
    const server: FtpServer = await startFtpServer();
    const client: FtpClient = await logInToFtp(accessToFtp(server));
    ends.push(
      () => client.close(),
      () => server.stop(),
    );
    const path = server.write('file', '0123456789');
    const read = (offset: number) =>
      client.inTurn(async (commands) => (await commands.read(path, 4, 'too much', offset)).toString());
    expect(await read(6)).toBe('6789');
    expect(await read(10)).toBe('');
    expect(await read(99)).toBe('');
    // From 5 on, five bytes remain and four are allowed, so `read` refuses before it downloads.
    // The read after it shows that the session outlives such a refusal.
    await expect(read(5)).rejects.toThrow('too much');
    expect(await read(9)).toBe('9');
  });
});

test('a cancel ends the session, whatever is running over it', async () => {
  const server = await startScriptedFtp({ listings: {} });
  ends.push(() => server.close());
  const cancel = new AbortController();
  const client = await logInToFtp(accessToFtp(server), cancel.signal);
  const reading = client.inTurn((commands) => commands.read('/endless', 2 ** 30, ''));
  await until(() => expect(server.commands).toContain('RETR /endless'));
  cancel.abort();
  await expect(reading).rejects.toThrow('连接已关闭');
  // This signal has been aborted already, so a new login fails as well.
  await expect(logInToFtp(accessToFtp(server), cancel.signal)).rejects.toThrow('aborted');
});

test('a cancel ends the wait for a server that does not answer', async () => {
  const server = await startScriptedFtp({ listings: {}, replies: { OPTS: ' ' } });
  ends.push(() => server.close());
  const cancel = new AbortController();
  const opening = logInToFtp(accessToFtp(server), cancel.signal);
  // `OPTS UTF8 ON` goes out before the user name, so the login is still waiting for its first
  // reply here.
  await until(() => expect(server.commands).toHaveLength(1));
  cancel.abort(new Error('cancelled'));
  await expect(opening).rejects.toThrow('cancelled');
});
