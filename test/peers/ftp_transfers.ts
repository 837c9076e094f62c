import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { TransferTaskDto } from '../../src/class/transfer/types';
import { Ftp, FtpOperator } from '../../src/services/ftp';
import { Proxy as Proxies } from '../../src/services/proxy';
import { Sftp } from '../../src/services/sftp';
import { useFtp } from './ftp_calls';
import { agreeing } from './person';
import { startSocksProxy } from './proxies';
import { type SlowLine, startSlowLine } from './slow_line';
import { until } from './until';
import { accessToFtp, type FtpServer, startFtpServer } from './vsftpd';

/** Transfers of the FTP screen, beside its other calls. */
export function useFtpTransfers() {
  const calls = useFtp();
  const { ends, given, handles } = calls;

  /**
   * Connects by a saved connection, over a line that can be cut. Only through a proxy the files go over that
   * line, too.
   */
  async function connect(bytesPerSecond: number, isProxied = false) {
    const server = await startFtpServer([`local_max_rate=${bytesPerSecond}`]);
    const proxy = isProxied ? await startSocksProxy({}) : undefined;
    const line = await startSlowLine((proxy ?? server).port, 100_000_000);
    ends.push(
      () => line.close(),
      () => proxy?.close(),
      () => server.stop(),
    );
    if (proxy) await Proxies.add('p', 'localhost', line.port, 2, '', '', 'proxy');
    const access = proxy
      ? accessToFtp(server, { proxyType: 1, proxyId: 'proxy', timeout: 3 })
      : accessToFtp(line);
    const { id: savedId } = await given(Ftp.add({ ...access, name: 'site' }));
    const ftpId = await given(agreeing(FtpOperator.connect(access, savedId)));
    ends.unshift(() => FtpOperator.disconnect(ftpId));
    const local = join(handles().userData, 'local');
    mkdirSync(local);
    return { server, line, ftpId, local };
  }

  /** Ends the session and all that goes over it: the server lets nobody in until nobody looks for it any more. */
  async function loseSession({ server, line }: { server: FtpServer; line: SlowLine }): Promise<void> {
    server.shutOut(true);
    line.cut();
    await until(() => expect(handles().events('ftp')).toHaveLength(1));
    server.shutOut(false);
  }

  /** The tasks as the page last heard of them, in the order in which they were asked for. */
  function tasks(): TransferTaskDto[] {
    const heard = new Map<string, TransferTaskDto>();
    for (const event of handles().events('sftp_transfer')) {
      if (event.type === 'upsert') heard.set(event.task.taskId, event.task);
    }
    return [...heard.values()];
  }

  /**
   * Tries all failed transfers again. `asks` is true where somebody else has changed what would be replaced.
   */
  async function retryAll(asks = false): Promise<void> {
    const left = tasks().filter(({ state }) => state !== 'completed');
    const preparing = given(agreeing(Sftp.prepareTransferRetries({ tasks: left })));
    const { token, conflicts, refused } = await preparing;
    expect(refused).toEqual([]);
    // Nobody is asked about files that the earlier attempt has left there.
    expect(conflicts.map(({ conflict }) => conflict)).toEqual(left.map(() => asks));
    const taskIds = left.map(({ taskId }) => taskId);
    await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
    await until(() =>
      expect(tasks().map(({ state, errorCode }) => errorCode ?? state)).toEqual(
        tasks().map(() => 'completed'),
      ),
    );
  }

  return { ...calls, connect, loseSession, tasks, retryAll };
}
