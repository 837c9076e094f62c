/*
 * Lets a real server end a connection that has been idle for two seconds, then lists, saves and
 * uploads over the same session. Before each of these steps it waits until the system's table of
 * TCP connections shows none to the server's port, so that the step has to start without a line.
 * The session must hide this from the page.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useFtp } from '../../../test/peers/ftp_calls';
import { makeCertificate } from '../../../test/peers/proxies';
import { until } from '../../../test/peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../test/peers/vsftpd';
import { FtpOperator } from '../../services/ftp';
import { FtpSecurity } from '../../types/saved_ftp';

const { ends, given, handles, names, open } = useFtp();

/**
 * Counts the connections to a port. One that the server has ended counts until the program has heard of it.
 */
function standing(port: number): number {
  // The table writes ports as four upper-case hex digits: port 2121 becomes `:0849`.
  const there = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const lines = readFileSync('/proc/net/tcp', 'utf8').split('\n');
  const [established, closeWait] = ['01', '08'];
  // The table's heading has `st` where a state belongs, and the empty last line gets the defaults,
  // so neither is counted.
  return lines.filter((line) => {
    const [, , remote = '', state = ''] = line.trim().split(/\s+/);
    return remote.endsWith(there) && [established, closeWait].includes(state);
  }).length;
}

test.runIf(canRunFtpServer).each([
  { name: 'a plain site', secure: FtpSecurity.plain, config: [] },
  { name: 'one that allows a single connection', secure: FtpSecurity.plain, config: ['max_per_ip=1'] },
  { name: 'an encrypted site', secure: FtpSecurity.explicitTls, config: [] },
  {
    name: 'an encrypted one that allows a single connection',
    secure: FtpSecurity.implicitTls,
    config: ['implicit_ssl=YES', 'max_per_ip=1'],
  },
])('$name that has ended a resting connection answers the next click, save and upload', async (site) => {
  const { secure, config } = site;
  const server = await startFtpServer(
    ['idle_session_timeout=2', ...config],
    secure ? makeCertificate() : undefined,
  );
  ends.push(() => server.stop());
  const id = await open(accessToFtp(server, { secure }));
  const text = server.write('page', 'old');
  const sent = join(handles().userData, 'photo');
  writeFileSync(sent, Buffer.alloc(2_000_000, 'photo'));
  const rest = () => until(() => expect(standing(server.port)).toBe(0));

  // Without this wait the listing could still use the first connection, and the test would prove
  // nothing.
  await rest();
  expect(await names(id, server.home)).toEqual(['page']);
  await rest();
  await given(FtpOperator.writeFileText(id, text, 'new', ['old']));
  expect(readFileSync(text, 'utf8')).toBe('new');
  await rest();
  await given(FtpOperator.upload(id, server.home, [sent], 0));
  expect(statSync(join(server.home, 'photo')).size).toBe(2_000_000);
  // An event here would tell the page that the session had ended.
  expect(handles().events('ftp')).toEqual([]);
});
