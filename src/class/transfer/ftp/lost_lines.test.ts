/*
 * Takes lines away from running FTP transfers by killing server processes, silencing the line or
 * allowing too few connections, and checks that the work goes on or can be stopped. Tests start a
 * transfer, wait until the task list shows the wanted moment, disturb the line and then look at
 * the promise, the tasks and the files. A promise that gives null ended without a message, while
 * one with a text about going on by itself is followed by another attempt, awaited through the
 * task list.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { kill } from 'node:process';
import { describe, expect, test, vi } from 'vitest';
import { useFtpTransfers } from '../../../../test/peers/ftp_transfers';
import { hurryTime } from '../../../../test/peers/hurried_time';
import { agreeing } from '../../../../test/peers/person';
import { until } from '../../../../test/peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { FtpOperator } from '../../../services/ftp';
import { Sftp } from '../../../services/sftp';

const { ends, given, told, handles, connect, tasks } = useFtpTransfers();

/** The ids of the server's processes that have a file on its way now. */
function movingProcesses(log: string): number[] {
  // Later lines of a process overwrite its earlier ones, so what remains is the last thing that
  // each did. If process 7 ends with reply 150 and process 8 with 226, only 7 is still moving a
  // file.
  const last = new Map<number, string>();
  for (const [, process, line = ''] of log.matchAll(/\[pid (\d+)\] (.*)/g)) last.set(Number(process), line);
  return [...last].flatMap(([process, line]) => (line.includes('"150 ') ? [process] : []));
}

describe.runIf(canRunFtpServer)('lost and silent lines', () => {
  test.each([
    ['upload', 'one of several connections was', false],
    ['download', 'one of several connections was', false],
    ['upload', 'all that it goes over were, and there are no others,', true],
    ['download', 'all that it goes over were, and there are no others,', true],
  ] as const)('a folder is moved in the same %s where %s lost', async (direction, _, isLast) => {
    const { server, line, ftpId, local } = await connect(2_000_000);
    mkdirSync(join(local, 'site'));
    // The 21,400,000 bytes mix large and small files, so that much is left, on more than one
    // connection, when the mark of 2,000,000 is passed.
    const sizes = [9_000_000, 200_000, 3_000_000, 3_000_000, 200_000, 6_000_000];
    const files = sizes.map((size, at) => ({ name: `site/${at}`, content: randomBytes(size) }));
    const isUpload = direction === 'upload';
    for (const { name, content } of files) {
      if (isUpload) writeFileSync(join(local, name), content);
      else server.write(name, content);
    }
    const [from, to] = isUpload ? [local, server.home] : [server.home, local];
    const source = join(from, 'site');
    const moved = told(
      isUpload
        ? FtpOperator.upload(ftpId, to, [source], 1)
        : FtpOperator.download(ftpId, to, [{ path: source, type: 2 }]),
    );
    const task = () => tasks().find(({ sourcePath }) => sourcePath === source);
    const moving = await until(() => {
      expect(task()?.completedBytes).toBeGreaterThan(2_000_000);
      const found = movingProcesses(server.log());
      // With two or more busy processes, killing one still leaves another that can take over its
      // file.
      expect(found.length).toBeGreaterThan(1);
      return found;
    });
    // New connections are refused before the kill. The other way round, a replacement could slip
    // in between.
    if (isLast) line.refuse();
    // SIGKILL can't be handled, so the server's process ends without a last reply to its client.
    for (const process of isLast ? moving : moving.slice(0, 1)) kill(process, 'SIGKILL');
    // No message at all: the loss was made up for within the running attempt, as the attempt
    // number below confirms.
    expect(await moved).toBe(null);
    expect(readdirSync(join(to, 'site')).toSorted()).toEqual(['0', '1', '2', '3', '4', '5']);
    for (const { name, content } of files) expect(readFileSync(join(to, name)).equals(content)).toBe(true);
    expect(task()).toMatchObject({ state: 'completed', attempt: 1 });
    expect(handles().events('ftp')).toEqual([]);
    await given(FtpOperator.disconnect(ftpId));
  });

  test('a folder outlives a minute without a line, beside a log that has changed there meanwhile', async () => {
    const { server, line, ftpId } = await connect(4_000_000, true);
    const site = join(handles().userData, 'site');
    mkdirSync(site);
    // The log is sent last, since the files go in the order of their names.
    for (let at = 0; at < 9; at += 1) writeFileSync(join(site, `film ${at}`), Buffer.alloc(6_000_000));
    writeFileSync(join(site, 'log'), 'new');
    server.write('site/log', 'old');
    const moved = told(FtpOperator.upload(ftpId, server.home, [site], 1));
    // The mark lies within the 54,000,000 bytes of the films, so the log hasn't had its turn when
    // the line goes.
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(2_000_000));
    line.rest(true);
    line.fallSilent();
    await until(() => expect(tasks()).toMatchObject([{ isWaiting: true }]));
    // Changed after the upload was agreed to, so the attempt that goes on by itself must leave
    // this file alone.
    const log = server.write('site/log', 'old, and more');
    const endHurry = hurryTime();
    // A person who only looks at a folder hears that there is no answer.
    expect(await told(FtpOperator.list(ftpId, server.home))).toBeTypeOf('string');
    expect(await told(FtpOperator.list(ftpId, server.home))).toBeTypeOf('string');
    endHurry();
    // Even after the hurried time the task has neither failed nor ended; it still waits for a
    // line.
    expect(tasks()).toMatchObject([{ state: 'running', isWaiting: true }]);
    line.rest(false);
    expect(await moved).toContain('正在自动继续');
    await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
    // A skipped file in a folder doesn't fail the task: it completes and lists the file with its
    // reason as left out.
    const files = [{ file: 'log', errorCode: 'SFTP_TRANSFER_TARGET_CHANGED' }];
    expect(tasks()).toMatchObject([{ leftOut: { files } }]);
    expect(readFileSync(log, 'utf8')).toBe('old, and more');
    // The last film arrived in full, so only the log was passed over.
    expect(statSync(join(server.home, 'site/film 8')).size).toBe(6_000_000);
  });

  test('a line that carries nothing any more, as after waking in another network, gives way to the next one', async () => {
    const { server, line, ftpId } = await connect(4_000_000, true);
    const source = join(handles().userData, 'large');
    writeFileSync(source, randomBytes(12_000_000));
    const moved = told(FtpOperator.upload(ftpId, server.home, [source], 0));
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(4_000_000));
    line.fallSilent();
    expect(await moved).toContain('正在自动继续');
    await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
    expect(readFileSync(join(server.home, 'large')).equals(readFileSync(source))).toBe(true);

    line.fallSilent();
    // performance.now normally counts from the start of the process. Reading it as milliseconds
    // since 1970 makes the clock jump ahead by decades, so the line seems to have rested for very
    // long.
    const rested = vi.spyOn(performance, 'now').mockImplementation(() => Date.now());
    expect(await told(FtpOperator.list(ftpId, server.home))).toMatchObject([{ name: 'large' }]);
    rested.mockRestore();
    // The line is lost while it carries a question that has just been asked.
    line.fallSilent();
    expect(await told(FtpOperator.list(ftpId, server.home))).toMatchObject([{ name: 'large' }]);

    // The line is lost during the question which names are taken, which is asked once for several files.
    const several = ['a', 'b', 'c'].map((name) => join(handles().userData, name));
    // Each file holds its own path, which makes the three contents differ.
    for (const path of several) writeFileSync(path, path);
    // Soon after this upload its connection is closed.
    expect(await told(FtpOperator.upload(ftpId, server.home, several.slice(0, 1), 0))).toBe(null);
    line.fallSilent();
    expect(await told(FtpOperator.upload(ftpId, server.home, several, 0))).toContain('正在自动继续');
    // Five tasks: one for the large file, one for the first upload of "a", and three for "a", "b"
    // and "c" together.
    await until(() => expect(tasks().map(({ state }) => state)).toEqual(Array(5).fill('completed')));
    expect(handles().events('ftp')).toEqual([]);
  });

  test('what waits for another file, as the server allows few connections, can be stopped', async () => {
    // At 500,000 bytes a second a file of 20,000,000 takes about 40 seconds, so neither ends
    // during the test. Two connections for each address leave too few for both files at once.
    const server = await startFtpServer(['local_max_rate=500000', 'max_per_ip=2']);
    // This server is started without the connect helper, so its stop is registered here.
    ends.push(() => server.stop());
    const ftpId = await given(agreeing(FtpOperator.connect(accessToFtp(server))));
    const sources = ['first', 'second'].map((name) => join(handles().userData, name));
    for (const source of sources) writeFileSync(source, Buffer.alloc(20_000_000));
    const sent = told(FtpOperator.upload(ftpId, server.home, sources, 0));
    const waiting = await until(() => {
      // Either of the two files may have been quicker.
      const [last, first] = tasks().toSorted((one, other) => one.completedBytes - other.completedBytes);
      expect(first?.completedBytes).toBeGreaterThan(0);
      // The waiting file already counts as transferring although none of its bytes have moved.
      expect(last).toMatchObject({ phase: 'transferring', completedBytes: 0 });
      return last;
    });
    // A transfer over FTP is canceled by its task id through the same call as one over SFTP.
    const canceled = await given(Sftp.cancelUpload(ftpId, waiting?.taskId ?? ''));
    expect(canceled).toMatchObject({ state: 'canceled' });
    expect(
      tasks()
        .map(({ state }) => state)
        .toSorted(),
    ).toEqual(['canceled', 'running']);
    // Closing the session ends the other file, which is still running; the upload's promise is
    // read only after that.
    await given(FtpOperator.disconnect(ftpId));
    // The screen is told the end of the first file in the list.
    expect(await sent).toBe(waiting?.filename === 'first' ? 'cancel' : '连接已关闭');
  });
});
