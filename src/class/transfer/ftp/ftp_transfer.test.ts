import { randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { kill } from 'node:process';
import { describe, expect, test, vi } from 'vitest';
import { useFtp } from '../../../../test/peers/ftp_calls';
import { hurryTime } from '../../../../test/peers/hurried_time';
import { agreeing } from '../../../../test/peers/person';
import { startSocksProxy } from '../../../../test/peers/proxies';
import { startSlowLine } from '../../../../test/peers/slow_line';
import { until } from '../../../../test/peers/until';
import { accessToFtp, canRunFtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { Ftp, FtpOperator } from '../../../services/ftp';
import { Proxy as Proxies } from '../../../services/proxy';
import { Sftp } from '../../../services/sftp';
import type { TransferTaskDto } from '../types';

const { ends, given, told, open, names, handles } = useFtp();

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
  // The transfer has a line of its own, whose end may be heard before that of the connection.
  await until(() => expect(handles().events('ftp')).toHaveLength(1));
  const left = tasks().filter(({ state }) => state !== 'completed');
  const preparing = given(agreeing(Sftp.prepareTransferRetries({ tasks: left })));
  const { token, conflicts, refused } = await preparing;
  expect(refused).toEqual([]);
  // Nobody is asked about files that the earlier attempt has left there.
  expect(conflicts.map(({ conflict }) => conflict)).toEqual(left.map(() => asks));
  const taskIds = left.map(({ taskId }) => taskId);
  await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
  await until(() =>
    expect(tasks().map(({ state, errorCode }) => errorCode ?? state)).toEqual(tasks().map(() => 'completed')),
  );
}

const commandsIn = (log: string, verb: string) =>
  [...log.matchAll(new RegExp(`"${verb} (.*)"`, 'g'))].map(([, path = '']) => path);

/** The ids of the server's processes that have a file on its way now. */
function movingProcesses(log: string): number[] {
  const last = new Map<number, string>();
  for (const [, process, line = ''] of log.matchAll(/\[pid (\d+)\] (.*)/g)) last.set(Number(process), line);
  return [...last].flatMap(([process, line]) => (line.includes('"150 ') ? [process] : []));
}

describe.runIf(canRunFtpServer)('what a cut line leaves', () => {
  test.each(['upload', 'download'] as const)('of a large %s is where it goes on', async (direction) => {
    const { server, line, ftpId, local } = await connect(8_000_000);
    const content = Buffer.alloc(16_000_000);
    for (let at = 0; at < content.length; at += 4) content.writeUInt32LE(at, at);
    const isUpload = direction === 'upload';
    const source = isUpload ? join(local, 'large') : server.write('large', content);
    if (isUpload) writeFileSync(source, content);
    const moved = told(
      isUpload
        ? FtpOperator.upload(ftpId, server.home, [source], 0)
        : FtpOperator.download(ftpId, local, [{ path: source, type: 1 }]),
    );
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(9_000_000));
    line.cut();
    expect(await moved).toContain('服务器结束了连接');
    expect(tasks()).toMatchObject([{ state: 'unknown', errorCode: 'SFTP_TRANSFER_DISCONNECTED' }]);
    await retryAll();
    const [offset] = commandsIn(server.log(), 'REST').map(Number);
    expect(offset).toBeGreaterThan(4_000_000);
    for (const folder of [local, server.home]) {
      expect(readdirSync(folder)).toEqual(['large']);
      expect(readFileSync(join(folder, 'large')).equals(content)).toBe(true);
    }
    // A file that is sent gets the server's time.
    const secondOf = (folder: string) => Math.floor(statSync(join(folder, 'large')).mtimeMs / 1000);
    if (!isUpload) expect(secondOf(local)).toBe(secondOf(server.home));
  });

  test.each([false, true])(
    'replaces a file that somebody has changed since only when asked, whatever time that has: %s',
    async (isChanged) => {
      const { server, line, ftpId, local } = await connect(1_000_000);
      const target = server.write('file', 'old');
      const source = join(local, 'file');
      writeFileSync(source, Buffer.alloc(6_000_000, 'new'));
      const moved = told(FtpOperator.upload(ftpId, server.home, [source], 0));
      await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(1_000_000));
      line.cut();
      await moved;
      expect(readFileSync(target, 'utf8')).toBe('old');
      if (isChanged) {
        server.write('file', 'theirs');
        // The file gets an old time, as from a clock that is behind.
        const earlier = new Date(Date.now() - 3_600_000);
        utimesSync(target, earlier, earlier);
      }
      await retryAll(isChanged);
      expect(readFileSync(target).equals(readFileSync(source))).toBe(true);
    },
  );

  test.each([
    ['upload', ''],
    ['download', ''],
    ['download', 'here'],
    ['download', 'there'],
  ] as const)(
    "of a folder isn't moved again: %s, changed by somebody since: %s",
    async (direction, changed) => {
      const { server, line, ftpId, local } = await connect(300_000);
      const isUpload = direction === 'upload';
      const names = Array.from({ length: 20 }, (_, at) => `${at % 2 ? 'inner/' : ''}${at + 10}`);
      const [from, to] = isUpload ? [local, server.home] : [server.home, local];
      if (isUpload) mkdirSync(join(local, 'site/inner'), { recursive: true });
      for (const name of names) {
        const content = Buffer.alloc(200_000, name);
        if (isUpload) writeFileSync(join(local, 'site', name), content);
        else server.write(`site/${name}`, content);
      }
      const source = join(from, 'site');
      const moved = told(
        isUpload
          ? FtpOperator.upload(ftpId, to, [source], 1)
          : FtpOperator.download(ftpId, to, [{ path: source, type: 2 }]),
      );
      // The line is cut in the middle of a file: between two files nothing would be lost.
      await until(() => {
        expect(tasks()[0]?.completedBytes).toBeGreaterThan(2_000_000);
        expect(server.log().trim().split('\n').at(-1)).toContain('"150 ');
      });
      line.cut();
      expect(await moved).toContain('服务器结束了连接');
      const before = server.log().length;
      if (changed === 'here') {
        // The other file is as long as before, and surely later, also by a coarse clock.
        const path = join(to, 'site/10');
        writeFileSync(path, Buffer.alloc(200_000, 'theirs'));
        utimesSync(path, new Date(), new Date(Date.now() + 1000));
      }
      if (changed === 'there') {
        // The file gets its time from a clock that is hours behind.
        const path = server.write('site/10', Buffer.alloc(200_000, 'newer'));
        utimesSync(path, new Date(), new Date(Date.now() - 7_200_000));
      }
      await retryAll();
      const again = commandsIn(server.log().slice(before), isUpload ? 'STOR' : 'RETR');
      expect(again.length).toBeGreaterThan(0);
      // Half of the bytes had arrived, and some of them belong to files that were on their way.
      expect(again.length).toBeLessThan(15);
      for (const name of names) {
        const content = name === '10' ? { '': name, here: 'theirs', there: 'newer' }[changed] : name;
        expect(readFileSync(join(to, 'site', name)).equals(Buffer.alloc(200_000, content))).toBe(true);
      }
    },
  );

  test.each([
    ['upload', 'cut'],
    ['upload', 'silent'],
    ['download', 'cut'],
    ['download', 'silent'],
  ] as const)(
    'is completed around what somebody has changed meanwhile: %s over a line that is %s',
    async (direction, how) => {
      const { server, line, ftpId, local } = await connect(1_000_000, how === 'silent');
      const isUpload = direction === 'upload';
      const large = randomBytes(3_000_000);
      const pages = ['index.php', 'style.css', 'zoo.html'];
      // This file's turn comes after all files above it.
      const last = 'inner/last.html';
      mkdirSync(join(local, 'site/inner'), { recursive: true });
      for (const name of [...pages, last]) {
        writeFileSync(join(local, 'site', name), isUpload ? 'new' : 'old');
        server.write(`site/${name}`, isUpload ? 'old' : 'new');
      }
      if (isUpload) writeFileSync(join(local, 'site/large'), large);
      else server.write('site/large', large);
      const [from, to] = isUpload ? [local, server.home] : [server.home, local];
      const source = join(from, 'site');
      const text = (name: string) => readFileSync(join(to, 'site', name), 'utf8');
      const texts = () => pages.map(text);
      const moved = told(
        isUpload
          ? FtpOperator.upload(ftpId, to, [source], 1)
          : FtpOperator.download(ftpId, to, [{ path: source, type: 2 }]),
      );
      await until(() => expect(texts()).toEqual(['new', 'new', 'new']));
      // The answer to this request comes after the one to the last file.
      await names(ftpId, server.home);
      const changed = ['index.php', 'zoo.html', last];
      for (const name of changed) writeFileSync(join(to, 'site', name), 'theirs');
      if (how === 'cut') line.cut();
      else line.fallSilent();
      await moved;
      if (how === 'cut') await retryAll();
      await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
      expect([...texts(), text(last)]).toEqual(['theirs', 'new', 'theirs', 'theirs']);
      expect(readFileSync(join(to, 'site/large')).equals(large)).toBe(true);
      const errorCode = 'SFTP_TRANSFER_TARGET_CHANGED';
      // Any of the changed files may have been found first.
      const files = expect.arrayContaining(changed.map((file) => ({ file, errorCode })));
      expect(tasks()).toMatchObject([{ leftOut: { count: 3, files } }]);

      // Only the files that were left out are asked about, and replaced after a yes.
      writeFileSync(join(to, 'site/style.css'), 'theirs');
      const { token, conflicts } = await given(agreeing(Sftp.prepareTransferRetries({ tasks: tasks() })));
      expect(conflicts).toMatchObject([{ conflict: true }]);
      const taskIds = tasks().map(({ taskId }) => taskId);
      await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
      await until(() => expect(tasks().map(({ state, leftOut }) => leftOut ?? state)).toEqual(['completed']));
      expect([...texts(), text(last)]).toEqual(['new', 'theirs', 'new', 'new']);
    },
  );

  test.each([
    ['upload', 'one of several connections was', false],
    ['download', 'one of several connections was', false],
    ['upload', 'all that it goes over were, and there are no others,', true],
    ['download', 'all that it goes over were, and there are no others,', true],
  ] as const)('is moved in the same %s where %s lost', async (direction, _, isLast) => {
    const { server, line, ftpId, local } = await connect(2_000_000);
    mkdirSync(join(local, 'site'));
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
      expect(found.length).toBeGreaterThan(1);
      return found;
    });
    if (isLast) line.refuse();
    for (const process of isLast ? moving : moving.slice(0, 1)) kill(process, 'SIGKILL');
    expect(await moved).toBe(null);
    expect(readdirSync(join(to, 'site')).toSorted()).toEqual(['0', '1', '2', '3', '4', '5']);
    for (const { name, content } of files) expect(readFileSync(join(to, name)).equals(content)).toBe(true);
    expect(task()).toMatchObject({ state: 'completed', attempt: 1 });
    expect(handles().events('ftp')).toEqual([]);
    await given(FtpOperator.disconnect(ftpId));
  });

  /** Connects through a proxy, since the content of files comes over connections of its own. */
  async function connectBySlowLine() {
    const server = await startFtpServer(['local_max_rate=4000000']);
    const proxy = await startSocksProxy({});
    const line = await startSlowLine(proxy.port, 100_000_000);
    ends.push(
      () => line.close(),
      () => proxy.close(),
      () => server.stop(),
    );
    await Proxies.add('p', 'localhost', line.port, 2, '', '', 'proxy');
    const access = accessToFtp(server, { proxyType: 1, proxyId: 'proxy', timeout: 2 });
    return { server, line, ftpId: await open(access) };
  }

  test('a folder outlives a minute without a line, beside a log that has changed there meanwhile', async () => {
    const { server, line, ftpId } = await connectBySlowLine();
    const site = join(handles().userData, 'site');
    mkdirSync(site);
    // The log is sent last, since the files go in the order of their names.
    for (let at = 0; at < 9; at += 1) writeFileSync(join(site, `film ${at}`), Buffer.alloc(6_000_000));
    writeFileSync(join(site, 'log'), 'new');
    server.write('site/log', 'old');
    const moved = told(FtpOperator.upload(ftpId, server.home, [site], 1));
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(2_000_000));
    line.rest(true);
    line.fallSilent();
    await until(() => expect(tasks()).toMatchObject([{ isWaiting: true }]));
    const log = server.write('site/log', 'old, and more');
    const endHurry = hurryTime();
    // A person who only looks at a folder hears that there is no answer.
    expect(await told(FtpOperator.list(ftpId, server.home))).toBeTypeOf('string');
    expect(await told(FtpOperator.list(ftpId, server.home))).toBeTypeOf('string');
    endHurry();
    expect(tasks()).toMatchObject([{ state: 'running', isWaiting: true }]);
    line.rest(false);
    expect(await moved).toContain('正在自动继续');
    await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
    const files = [{ file: 'log', errorCode: 'SFTP_TRANSFER_TARGET_CHANGED' }];
    expect(tasks()).toMatchObject([{ leftOut: { files } }]);
    expect(readFileSync(log, 'utf8')).toBe('old, and more');
    expect(statSync(join(server.home, 'site/film 8')).size).toBe(6_000_000);
  });

  test('a line that carries nothing any more, as after waking in another network, gives way to the next one', async () => {
    const { server, line, ftpId } = await connectBySlowLine();
    const source = join(handles().userData, 'large');
    writeFileSync(source, randomBytes(12_000_000));
    const moved = told(FtpOperator.upload(ftpId, server.home, [source], 0));
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(4_000_000));
    line.fallSilent();
    expect(await moved).toContain('正在自动继续');
    await until(() => expect(tasks()).toMatchObject([{ state: 'completed' }]));
    expect(readFileSync(join(server.home, 'large')).equals(readFileSync(source))).toBe(true);

    line.fallSilent();
    const rested = vi.spyOn(performance, 'now').mockImplementation(() => Date.now());
    expect(await told(FtpOperator.list(ftpId, server.home))).toMatchObject([{ name: 'large' }]);
    rested.mockRestore();
    // The line is lost while it carries a question that has just been asked.
    line.fallSilent();
    expect(await told(FtpOperator.list(ftpId, server.home))).toMatchObject([{ name: 'large' }]);

    // The line is lost during the question which names are taken, which is asked once for several files.
    const several = ['a', 'b', 'c'].map((name) => join(handles().userData, name));
    for (const path of several) writeFileSync(path, path);
    // Soon after this upload its connection is closed.
    expect(await told(FtpOperator.upload(ftpId, server.home, several.slice(0, 1), 0))).toBe(null);
    line.fallSilent();
    expect(await told(FtpOperator.upload(ftpId, server.home, several, 0))).toContain('正在自动继续');
    await until(() => expect(tasks().map(({ state }) => state)).toEqual(Array(5).fill('completed')));
    expect(handles().events('ftp')).toEqual([]);
  });
});

test.runIf(canRunFtpServer).each(['upload', 'download'] as const)(
  'what has come or changed since the question stays, and a retry asks about it: %s',
  async (direction) => {
    const { server, ftpId, local } = await connect(100_000_000);
    const names = ['agreed', 'changed', 'free', 'site/page'];
    mkdirSync(join(local, 'site'));
    const isUpload = direction === 'upload';
    for (const name of names) {
      writeFileSync(join(local, name), isUpload ? 'new' : 'theirs');
      server.write(name, isUpload ? 'theirs' : 'new');
    }
    const [from, to] = isUpload ? [local, server.home] : [server.home, local];
    const [agreed = '', ...others] = ['agreed', 'changed', 'free', 'site'].map((name) => join(from, name));
    const items = [agreed, ...others].map((path) => ({ path, type: path.endsWith('site') ? 2 : 1 }));
    const check = isUpload && (await given(FtpOperator.checkUploadConflictForPaths(ftpId, to, [agreed])));
    const seen = check
      ? check.conflicts.map(({ standing }) => ({ path: agreed, standing }))
      : [{ path: agreed }];
    const replacing = [...seen, { path: join(from, 'changed'), standing: 'as it was' }];
    const moved = await told(
      isUpload
        ? FtpOperator.upload(ftpId, to, [agreed, ...others], 2, replacing)
        : FtpOperator.download(ftpId, to, items, replacing),
    );
    expect(moved).toBe('SFTP_TRANSFER_TARGET_CHANGED');
    const stay = ['theirs', 'theirs', 'theirs'];
    expect(names.map((name) => readFileSync(join(to, name), 'utf8'))).toEqual(['new', ...stay]);
    const left = tasks().filter(({ state }) => state !== 'completed');
    const { conflicts } = await given(Sftp.prepareTransferRetries({ tasks: left }));
    expect(conflicts.map(({ conflict }) => conflict)).toEqual([true, true, true]);
  },
);

test.runIf(canRunFtpServer)(
  'what somebody saves in a folder that is being replaced stays, and all else of it arrives',
  async () => {
    const { server, ftpId, local } = await connect(4_000_000);
    const site = join(local, 'site');
    mkdirSync(join(site, 'inner'), { recursive: true });
    writeFileSync(join(site, 'large'), Buffer.alloc(20_000_000));
    writeFileSync(join(site, 'inner/last'), 'new');
    writeFileSync(join(site, 'small'), 'new');
    const large = server.write('site/large', 'old');
    const moved = told(FtpOperator.upload(ftpId, server.home, [site], 1));
    await until(() => expect(handles().events('ftp_upload').at(-1)).toMatchObject({ fileName: large }));
    server.write('site/large', 'theirs');
    const text = (name: string) => readFileSync(join(server.home, 'site', name), 'utf8');
    await until(() => expect(text('small')).toBe('new'));
    // The new file is shorter than what has arrived, as if the transfer had been cut off.
    server.write('site/small', 'my');
    // This change is surely later than the person's yes, also by a clock of whole seconds.
    await until(() => expect(tasks()[0]?.completedBytes).toBeGreaterThan(12_000_000));
    server.write('site/inner/last', 'theirs');
    expect(await moved).toBe(null);
    expect([text('large'), text('small'), text('inner/last')]).toEqual(['theirs', 'my', 'theirs']);
    const errorCode = 'SFTP_TRANSFER_TARGET_CHANGED';
    const files = [{ file: 'large', errorCode }];
    expect(tasks()).toMatchObject([
      { state: 'completed', leftOut: { files: [...files, { file: 'inner/last', errorCode }] } },
    ]);
    const { token, conflicts } = await given(Sftp.prepareTransferRetries({ tasks: tasks() }));
    expect(conflicts).toMatchObject([{ conflict: true }]);
    // A file may change again before the retry, as a log does all the time.
    server.write('site/large', 'theirs, and more');
    const taskIds = tasks().map(({ taskId }) => taskId);
    await given(Sftp.retryTransfers({ token, taskIds, allowOverwrite: true }));
    await until(() =>
      expect(tasks()).toMatchObject([{ attempt: 2, state: 'completed', leftOut: { files } }]),
    );
    expect(text('large')).toBe('theirs, and more');
  },
);

test.runIf(canRunFtpServer)(
  'what waits for another file, as the server allows few connections, can be stopped',
  async () => {
    const server = await startFtpServer(['local_max_rate=500000', 'max_per_ip=2']);
    ends.push(() => server.stop());
    const ftpId = await given(agreeing(FtpOperator.connect(accessToFtp(server))));
    const sources = ['first', 'second'].map((name) => join(handles().userData, name));
    for (const source of sources) writeFileSync(source, Buffer.alloc(20_000_000));
    const sent = told(FtpOperator.upload(ftpId, server.home, sources, 0));
    const waiting = await until(() => {
      // Either of the two files may have been quicker.
      const [last, first] = tasks().toSorted((one, other) => one.completedBytes - other.completedBytes);
      expect(first?.completedBytes).toBeGreaterThan(0);
      expect(last).toMatchObject({ phase: 'transferring', completedBytes: 0 });
      return last;
    });
    const canceled = await given(Sftp.cancelUpload(ftpId, waiting?.taskId ?? ''));
    expect(canceled).toMatchObject({ state: 'canceled' });
    expect(
      tasks()
        .map(({ state }) => state)
        .toSorted(),
    ).toEqual(['canceled', 'running']);
    await given(FtpOperator.disconnect(ftpId));
    // The screen is told the end of the first file in the list.
    expect(await sent).toBe(waiting?.filename === 'first' ? 'cancel' : '连接已关闭');
  },
);
