/*
 * Drives the FTP calls that the page uses against real servers, and compares what they answer with
 * the files on both sides and with the events sent to the page. Both sides lie on this machine's
 * disk, so a test can look at a server's folder directly, even in the middle of a transfer. Rate
 * limits and slow lines stretch a transfer; `until` waits for a certain state, and only then does
 * the test cancel, cut the line or change a file. Whatever a test starts goes onto `ends` together
 * with the way to stop it.
 */
import {
  appendFileSync,
  chmodSync,
  chownSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import tls from 'node:tls';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { canHaveMemoryStick, canMount, memoryStick, smallDisk } from '../../../test/peers/bad_disks';
import { useFtp } from '../../../test/peers/ftp_calls';
import type { Handles } from '../../../test/peers/handles';
import { ownUser } from '../../../test/peers/own_users';
import {
  makeCertificate,
  startHttpProxy,
  startHttpsProxy,
  startSocksProxy,
  type TestProxy,
} from '../../../test/peers/proxies';
import { startSlowLine } from '../../../test/peers/slow_line';
import { until } from '../../../test/peers/until';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../../../test/peers/vsftpd';
import { startWindowsFtp } from '../../../test/peers/windows_ftp';
import { FtpOperator } from '../../services/ftp';
import { Proxy as Proxies } from '../../services/proxy';
import { TEXT_CHANGED, TEXT_GONE } from '../../types/remote_text';
import type { ServiceResult } from '../../types/service_result';
import { localIpcAuthority } from '../page_document/caller';
import { isTidy, noteBeside } from '../storage/files_beside';
import { dismiss, openNotices } from '../trust/notices';

/**
 * `told` gives null where a call has succeeded with nothing to return, the data where there is
 * some, and the words of the refusal where it has failed. One comparison thus covers success and
 * failure.
 */
const { ends, told, given, open, names, handles } = useFtp();
let data: Handles;
beforeEach(() => {
  data = handles();
});
// Takes back the spy on `tls.connect` even if its test fails halfway. Later tests would otherwise
// connect with the certificate of a proxy that is gone.
afterEach(() => {
  vi.restoreAllMocks();
});

async function start(...options: Parameters<typeof startFtpServer>): Promise<FtpServer> {
  const server = await startFtpServer(...options);
  // The stop is noted before the test gets the server, so a failure in the test itself can't lose
  // it.
  ends.push(() => server.stop());
  return server;
}

/**
 * Makes a connection through a proxy over a slow line, so that the content of files goes over that line, too.
 */
async function throughSlowProxy(server: FtpServer, bytesPerSecond: number) {
  const proxy = await startSocksProxy({});
  const line = await startSlowLine(proxy.port, bytesPerSecond);
  ends.push(
    () => line.close(),
    () => proxy.close(),
  );
  // The saved proxy has the port of the slow line, which passes everything on to the real proxy.
  // Protocol 2 is SOCKS, as in the order of the proxies in the first test below.
  await Proxies.add('p', 'localhost', line.port, 2, '', '', 'proxy');
  return { line, access: accessToFtp(server, { proxyType: 1, proxyId: 'proxy' }) };
}

describe.skipIf(!canRunFtpServer)('a real server', () => {
  // The numbers are the values of `secure`. With `require_ssl_reuse=YES` the server accepts an
  // encrypted data connection only if it resumes the TLS session of the control connection, so
  // each transfer depends on that session being handed on.
  test.each([
    ['no encryption', 0, []],
    [
      'encryption that is asked for',
      1,
      ['force_local_logins_ssl=YES', 'force_local_data_ssl=YES', 'require_ssl_reuse=YES'],
    ],
    ['encryption from the start', 2, ['implicit_ssl=YES', 'require_ssl_reuse=YES']],
  ])('%s works on every way, and nothing goes round the proxy', async (_, secure, config) => {
    const pair = makeCertificate();
    const server = await start(config, secure ? pair : undefined);
    if (secure) {
      // Not awaited here, since the call stays open until somebody has answered the notice about
      // the certificate.
      const refused = told(FtpOperator.connect(accessToFtp(server, { secure })));
      await until(() => expect(openNotices()).toMatchObject([{ kind: 'unknown', host: 'localhost' }]));
      dismiss(openNotices()[0]?.id ?? '');
      expect(await refused).toContain('证书不受信任');
      // Turning the certificate down must end the attempt before the login name has been sent, not
      // merely before the password.
      expect(server.log()).not.toContain('"USER');
    }

    const login = { username: 'user', password: 'pass' };
    const secureProxy = await startHttpsProxy({ login });
    const proxies: TestProxy[] = [
      await startHttpProxy({ login, answer: 'HTTP/1.0 200 OK\r\n\r\n' }),
      secureProxy,
      await startSocksProxy({ login }),
    ];
    ends.push(...proxies.map((proxy) => () => proxy.close()));
    // The real function is kept before the spy takes its place, since the spy calls it. The added
    // `ca` lets the test's own certificate pass for the encrypted proxy.
    const connect = tls.connect;
    vi.spyOn(tls, 'connect').mockImplementation(((options: tls.ConnectionOptions, ready: () => void) =>
      connect({ ...options, ca: secureProxy.certificate }, ready)) as typeof connect);
    // The place in the list serves as the protocol's number: 0 for HTTP, 1 for HTTP over TLS, 2
    // for SOCKS. The loop below builds the same ids from these numbers.
    for (const [protocol, { host, port }] of proxies.entries()) {
      await Proxies.add('p', host, port, protocol, login.username, login.password, `proxy${protocol}`);
    }
    const there = server.write('there.txt', 'kept');
    // An empty file, one that fits into a single packet and one of 5 MB end in different ways on a
    // data connection, so each is sent and fetched over each way.
    const sent = {
      empty: Buffer.alloc(0),
      page: Buffer.from('page'),
      large: Buffer.alloc(5_000_000, 'large'),
    };
    const site = join(data.userData, 'site');
    mkdirSync(site);
    for (const [name, content] of Object.entries(sent)) writeFileSync(join(site, name), content);
    for (const protocol of [null, 0, 1, 2]) {
      const way = protocol === null ? {} : { proxyType: 1, proxyId: `proxy${protocol}` };
      // The log grows through the whole test. Its length now marks where the entries of this way
      // begin.
      const before = server.log().length;
      const id = await open(accessToFtp(server, { secure, ...way }));
      const file = join(server.home, `new ${protocol}.txt`);
      expect(await told(FtpOperator.createFile(id, file, 'new'))).toBe(null);
      expect(readFileSync(file, 'utf8')).toBe('new');
      expect(await told(FtpOperator.readFileText(id, there))).toEqual({ content: 'kept' });
      const target = dirname(server.write(`sent ${protocol}/old`, 'old'));
      const back = join(data.userData, `back ${protocol}`);
      mkdirSync(back);
      expect(await told(FtpOperator.upload(id, target, [site], 1))).toBe(null);
      const sentSite = { path: join(target, 'site'), type: 2 };
      expect(await told(FtpOperator.download(id, back, [sentSite]))).toBe(null);
      for (const [name, content] of Object.entries(sent)) {
        expect(readFileSync(join(back, 'site', name)).equals(content)).toBe(true);
      }
      if (protocol === null) continue;
      // The server logs `CONNECT` for a control connection, and the client sends `EPSV` before it
      // opens a data connection. Together they count the connections that this way should have
      // needed.
      const connections = server
        .log()
        .slice(before)
        .match(/CONNECT: Client|"EPSV"/g);
      const { targets = [] } = proxies[protocol] ?? {};
      // The proxy must have been asked for just as many. If one control connection and three
      // `EPSV` are logged but the proxy has seen only three targets, one connection has gone round
      // it.
      expect(targets.filter((target) => target.startsWith('localhost:'))).toHaveLength(
        connections?.length ?? 0,
      );
    }
  });

  test('a cancel leaves nothing half done here or there, and the session at once ready', async () => {
    // The server sends or takes 4 MB a second, so the 12 MB last about three seconds and a cancel
    // surely comes in the middle.
    const server = await start(['local_max_rate=4000000']);
    const big = Buffer.alloc(12_000_000, 'new');
    const local = join(data.userData, 'local');
    mkdirSync(local);
    writeFileSync(join(local, 'big'), 'old');
    const remote = server.write('big', big);
    const foreign = server.write('foreign/big', big);
    // The login may write into this file but doesn't own it, so an upload has to write over the
    // content in place. That is why its cancel ends differently from the others.
    chownSync(foreign, 0, 0);
    chmodSync(foreign, 0o666);
    server.write('empty/.hidden', '');
    const sent = join(data.userData, 'big');
    writeFileSync(sent, big);
    const id = await open(accessToFtp(server));
    const running = (channel: 'ftp_download' | 'ftp_upload') => {
      // Must be read before the transfer starts, so `running` is called first and awaited
      // afterwards. Without the slice, the last event of an earlier transfer could pass for the
      // progress of this one.
      const earlier = data.events(channel).length;
      const isRunning = { status: 1, total: big.length };
      return until(() => expect(data.events(channel).slice(earlier).at(-1)).toMatchObject(isRunning));
    };

    const begun = running('ftp_download');
    const download = told(FtpOperator.download(id, local, [{ path: remote, type: 1 }]));
    await begun;
    await FtpOperator.cancelDownload(id);
    // The listing is asked for before the download's own result is awaited: the session has to
    // answer without waiting for the end of the transfer.
    expect(await names(id, server.home)).toEqual(['empty', 'foreign', 'big']);
    expect(await download).toBe('cancel');
    expect(readdirSync(local)).toEqual(['big']);
    // The download was to replace this file. It keeps its old text, and the folder holds no second
    // file with the part that had arrived.
    expect(readFileSync(join(local, 'big'), 'utf8')).toBe('old');

    // In the first folder the name is new, in the second it replaces the login's own file, and in
    // the third it writes over a foreign one. Only the last can't be undone, so its message names
    // the file that is now incomplete.
    const uploads: [directory: string, result: string, left: string[]][] = [
      ['empty', 'cancel', ['.hidden']],
      ['.', 'cancel', ['empty', 'foreign', 'big']],
      // Nothing can take the place of a file that belongs to somebody else.
      ['foreign', `服务器上的文件 ${foreign} 只写入了一部分：cancel`, ['big']],
    ];
    for (const [directory, result, left] of uploads) {
      const begun = running('ftp_upload');
      const sending = told(FtpOperator.upload(id, join(server.home, directory), [sent], 0));
      await begun;
      await FtpOperator.cancelUpload(id);
      expect(await names(id, join(server.home, directory))).toEqual(left);
      expect(await sending).toBe(result);
    }
    // The cancelled upload to `.` was aimed at this file, which must still be whole.
    expect(statSync(remote).size).toBe(big.length);
    expect(data.events('ftp')).toEqual([]);
  });

  test.each([
    ['folders open while a file is sent', [], ['listed', 'sent']],
    ['where one connection is all there is, they take turns', ['max_per_ip=1'], ['sent', 'listed']],
  ])('%s', async (_, config, order) => {
    // 8 MB at 4 MB a second take about two seconds, which is ample time for a listing that needn't
    // wait.
    const server = await start(['local_max_rate=4000000', ...config]);
    const sent = join(data.userData, 'big');
    writeFileSync(sent, Buffer.alloc(8_000_000));
    const id = await open(accessToFtp(server));
    const ended: string[] = [];
    const upload = told(FtpOperator.upload(id, server.home, [sent], 0)).then(() => ended.push('sent'));
    await until(() => expect(data.events('ftp_upload').at(-1)).toMatchObject({ status: 1 }));
    // The expected names are worked out after the listing has come back. If the upload has ended
    // by then, `big` must be there; if not, the part that is arriving must not show up under any
    // name.
    expect(await names(id, server.home)).toEqual(ended.length > 0 ? ['big'] : []);
    ended.push('listed');
    await upload;
    expect(ended).toEqual(order);
    expect(statSync(join(server.home, 'big')).size).toBe(8_000_000);
  });

  test('soon after a transfer its connections are free for others, and the next one gets its own again', async () => {
    // Two connections are allowed in all. A second session only gets in once the transfer has
    // given up what it had opened beside the first session's line.
    const server = await start(['max_per_ip=2']);
    const access = accessToFtp(server);
    const id = await open(access);
    const sent = join(data.userData, 'sent');
    writeFileSync(sent, 'text');
    const send = () => told(FtpOperator.upload(id, server.home, [sent], 0));
    expect(await send()).toBe(null);
    // Tries again for as long as the server turns the new session away, since the transfer's
    // connection is closed only some time after the upload has been answered.
    const other = await until(() => open(access));
    expect(await names(other, server.home)).toEqual(['sent']);
    // Now two sessions share the two places, and the upload still has to find a line for itself.
    expect(await send()).toBe(null);
  });

  test('a file that is rewritten on its way replaces nothing; one that grows arrives as it was', async () => {
    const server = await start(['local_max_rate=4000000']);
    const id = await open(accessToFtp(server));
    const remote = server.write('log', 'old');
    const sent = join(data.userData, 'log');
    // Starts an upload of 6 MB of `a`, waits for its first sign of progress, makes the change and
    // hands back the result. At 4 MB a second more than a second is left, so the change falls into
    // the transfer.
    const meanwhile = async (change: () => void) => {
      writeFileSync(sent, Buffer.alloc(6_000_000, 'a'));
      const earlier = data.events('ftp_upload').length;
      const upload = told(FtpOperator.upload(id, server.home, [sent], 0));
      await until(() => expect(data.events('ftp_upload').slice(earlier).at(-1)).toMatchObject({ status: 1 }));
      change();
      return upload;
    };
    // The new content has the same length, so the size alone can't reveal that the file was
    // rewritten.
    const rewritten = await meanwhile(() => writeFileSync(sent, Buffer.alloc(6_000_000, 'b')));
    expect(rewritten).toBe(`本地文件 ${sent} 在上传期间被改写`);
    expect(readFileSync(remote, 'utf8')).toBe('old');
    const CHANGED = 'SFTP_TRANSFER_TARGET_CHANGED';
    // This time the target changes, not the source. What somebody else has put there meanwhile
    // must win over the upload.
    expect(await meanwhile(() => server.write('log', 'theirs'))).toBe(CHANGED);
    expect(readFileSync(remote, 'utf8')).toBe('theirs');
    // An appended end is no rewrite: the first 6,000,000 bytes are still what was promised, and
    // the added `more` stays behind.
    expect(await meanwhile(() => appendFileSync(sent, 'more'))).toBe(null);
    expect(readFileSync(remote, 'utf8')).toBe('a'.repeat(6_000_000));

    // Sets the time far back, so that a write during a download surely alters it, even where times
    // are told in whole seconds.
    utimesSync(remote, 0, 0);
    const downloadMeanwhile = async (change: () => void) => {
      const earlier = data.events('ftp_download').length;
      const download = told(FtpOperator.download(id, data.userData, [{ path: remote, type: 1 }]));
      await until(() =>
        expect(data.events('ftp_download').slice(earlier).at(-1)).toMatchObject({ status: 1 }),
      );
      change();
      return download;
    };
    // The local target has grown during the download, so it isn't replaced. It still holds the
    // `a`s, `more` from the last upload and now ` and more`, which the last line of this test
    // looks for.
    expect(await downloadMeanwhile(() => appendFileSync(sent, ' and more'))).toBe(CHANGED);
    // `r+` writes over the bytes without emptying the file first. The size stays at 6,000,000
    // throughout, so the download has to notice the change by other means.
    const change = () => writeFileSync(remote, Buffer.alloc(6_000_000, 'b'), { flag: 'r+' });
    expect(await downloadMeanwhile(change)).toBe(`远程文件 ${remote} 在下载期间被改写`);
    expect(readFileSync(sent, 'utf8')).toMatch(/more and more$/);
  });

  test('folders arrive whole, with what they replace keeping its rights, and without what links lead to', async () => {
    const server = await start();
    const tree = join(data.userData, 'tree');
    mkdirSync(join(tree, 'inner'), { recursive: true });
    writeFileSync(join(tree, 'a b.sh'), 'new');
    writeFileSync(join(tree, 'inner/空.txt'), '');
    symlinkSync('/etc', join(tree, 'inner/link'));
    // The file to be replaced is executable. The upload must bring new content but leave this
    // mode.
    const script = server.write('tree/a b.sh', 'old', 0o755);
    const id = await open(accessToFtp(server));
    // `/none` exists on neither side. The check reports it as no conflict and leaves it to the
    // upload to say that it is gone.
    expect(await given(FtpOperator.checkUploadConflictForPaths(id, server.home, [tree, '/none']))).toEqual({
      remoteDir: server.home,
      inConflict: true,
      conflicts: [
        { localPath: tree, remotePath: join(server.home, 'tree'), conflict: true, isDirectory: true },
        { localPath: '/none', remotePath: join(server.home, 'none'), conflict: false, isDirectory: false },
      ],
    });
    expect(await told(FtpOperator.upload(id, server.home, ['/none', tree], 2))).toBe(null);
    // The events of the two uploads may come mixed. Sorting by name separates them, and since the
    // sort is stable, each upload's own events stay in their order.
    const sorted = data.events('ftp_upload').toSorted((one, other) => one.name.localeCompare(other.name));
    // The total is 3 for the three bytes of `new`, as the other file is empty and the link isn't
    // sent. An upload that leaves something out still ends with status 2, and the reason goes into
    // `error`.
    expect(sorted).toMatchObject([
      { status: 0, name: 'none' },
      { status: 3, name: 'none', error: '本地路径不存在' },
      { status: 0, name: 'tree' },
      { status: 1, fileName: script, type: 'upload', total: 3 },
      {
        status: 2,
        name: 'tree',
        total: 3,
        progress: 100,
        error: expect.stringMatching(/^未传输 \S+inner\/link：/),
      },
    ]);
    expect(readFileSync(script, 'utf8')).toBe('new');
    expect(statSync(script).mode & 0o777).toBe(0o755);
    expect(readdirSync(join(server.home, 'tree')).toSorted()).toEqual(['a b.sh', 'inner']);
    expect(readdirSync(join(server.home, 'tree/inner'))).toEqual(['空.txt']);

    symlinkSync('/etc', join(server.home, 'tree/inner/link'));
    // Mode 0 lets the folder list this file but nobody but root read it, so the download meets a
    // refusal in the middle of a folder.
    server.write('tree/secret', 'secret', 0);
    const back = join(data.userData, 'back');
    mkdirSync(back);
    const remotes = [
      { path: join(server.home, 'link'), type: 3 },
      { path: join(server.home, 'tree'), type: 2 },
    ];
    // Null although a link and an unreadable file stay behind: the call as a whole has succeeded,
    // and only the events tell what was left out.
    expect(await told(FtpOperator.download(id, back, remotes))).toBe(null);
    const refused = expect.objectContaining({ status: 3, error: '不支持此文件类型' });
    expect(data.events('ftp_download')).toContainEqual(refused);
    expect(data.events('ftp_download').at(-1)).toMatchObject({
      status: 2,
      error: expect.stringMatching(/inner\/link：.*\n未下载 \S+secret：/),
    });
    expect(readFileSync(join(back, 'tree/a b.sh'), 'utf8')).toBe('new');
    expect(readdirSync(join(back, 'tree'))).not.toContain('secret');
    rmSync(join(server.home, 'tree/secret'));
    expect(readdirSync(join(back, 'tree/inner'))).toEqual(['空.txt']);

    // A link in the target leads to a file that the person hasn't agreed to change.
    const outside = server.write('outside', 'kept');
    rmSync(script);
    symlinkSync(outside, script);
    expect(await told(FtpOperator.upload(id, server.home, [tree], 1))).toBe(null);
    // Reading `script` would give `new` even if the upload had followed the link. That `outside`
    // still says `kept` shows that the link itself was replaced.
    expect([script, outside].map((path) => readFileSync(path, 'utf8'))).toEqual(['new', 'kept']);
    // On both sides the inner folder becomes a link to the local data folder. An upload or a
    // download that went through it would leave files where nobody has asked for them.
    for (const top of [back, server.home]) {
      const inner = join(top, 'tree/inner');
      rmSync(inner, { recursive: true });
      symlinkSync(data.userData, inner);
    }
    expect(await told(FtpOperator.upload(id, server.home, [tree], 1))).toMatch(/inner 是链接/);
    // The server gets a real folder again with one file in it, so that the download has a reason
    // to enter `inner` here, which is still a link.
    rmSync(join(server.home, 'tree/inner'));
    server.write('tree/inner/new', '');
    expect(await told(FtpOperator.download(id, back, remotes))).toMatch(/inner 是链接/);

    const kept = join(data.userData, 'kept');
    writeFileSync(kept, 'kept');
    // The same for what is chosen directly instead of being found inside a folder: one link to a
    // file, one to a folder.
    for (const [name, to] of [
      ['outside', kept],
      ['site', data.userData],
    ] as const)
      symlinkSync(to, join(back, name));
    server.write('site/new', '');
    const there = (name: string, type: number) => [{ path: join(server.home, name), type }];
    expect(await told(FtpOperator.download(id, back, there('site', 2)))).toMatch(/site 是链接/);
    writeFileSync(outside, 'new');
    // A link in place of a file is replaced by the file. A link in place of a folder is refused,
    // as above, because the content would land behind it.
    expect(await told(FtpOperator.download(id, back, there('outside', 1)))).toBe(null);
    expect([join(back, 'outside'), kept].map((path) => readFileSync(path, 'utf8'))).toEqual(['new', 'kept']);
    // Both `tree/inner/new` and `site/new` would have ended up here if a download had followed a
    // link.
    expect(readdirSync(data.userData)).not.toContain('new');
  });

  test.each([
    ['', []],
    [', also where names with a dot are hidden', ['hide_file={.*}']],
  ])('nobody else gets to read what was private, and scripts stay scripts%s', async (_, config) => {
    const server = await start(['local_max_rate=8000000', ...config]);
    const id = await open(accessToFtp(server));
    // The empty name stands for the folder itself, since joining it to a path changes nothing.
    const rights = {
      '': 0o750,
      key: 0o600,
      'run.sh': 0o755,
      page: 0o644,
      fixed: 0o440,
      inner: 0o700,
      large: 0o600,
    };
    const local = join(data.userData, 'site');
    mkdirSync(join(local, 'inner'), { recursive: true });
    for (const name of ['key', 'run.sh', 'page', 'fixed']) writeFileSync(join(local, name), name);
    writeFileSync(join(local, 'large'), Buffer.alloc(6_000_000));
    // The modes are set separately, as the umask would take bits away from modes given when the
    // files are made.
    for (const [name, mode] of Object.entries(rights)) chmodSync(join(local, name), mode);
    const modesIn = (folder: string) =>
      Object.fromEntries(
        Object.keys(rights).map((name) => [name, statSync(join(folder, name)).mode & 0o777]),
      );
    // Looks at the large file while it is on its way, under whatever name it has then, and
    // compares the modes after the move has ended.
    const meanwhile = async (folder: string, moved: Promise<unknown>) => {
      // A file may vanish between the listing and `statSync`, or none may be large enough yet.
      // Either throws, and `until` tries again.
      const large = await until(() => {
        const found = readdirSync(folder, { recursive: true, withFileTypes: true });
        const paths = found.map((entry) => join(entry.parentPath, entry.name));
        const path = paths.find((one) => statSync(one).size > 1_000_000);
        if (!path) throw new Error('it is not on its way');
        return path;
      });
      // No bit for the group or for others may be set while the content arrives. Setting the mode
      // only at the end would leave the file open until then.
      expect(statSync(large).mode & 0o077).toBe(0);
      expect(await moved).toBe(null);
      expect(modesIn(join(folder, 'site'))).toEqual(rights);
    };
    await meanwhile(server.home, told(FtpOperator.upload(id, server.home, [local], 1)));
    const back = join(data.userData, 'back');
    mkdirSync(back);
    const remotes = [{ path: join(server.home, 'site'), type: 2 }];
    await meanwhile(back, told(FtpOperator.download(id, back, remotes)));

    // This server refuses each change of rights. The upload is to succeed nevertheless, but the
    // private files have to be named, since others may be able to read them now.
    const stubborn = await start(['chmod_enable=NO']);
    const other = await open(accessToFtp(stubborn));
    expect(await told(FtpOperator.upload(other, stubborn.home, [local], 1))).toBe(null);
    const { error } = data.events('ftp_upload').at(-1) as { error?: string };
    expect(error).toMatch(/site\/fixed、.*site\/key、.*site\/large 已上传，但服务器不允许收紧权限/);
  });

  test.each(['renamed', 'deleted'] as const)(
    'a folder that is %s while something is sent into it is not made anew, and nothing is left beside',
    async (how) => {
      const server = await start(['local_max_rate=4000000']);
      const id = await open(accessToFtp(server));
      const local = join(data.userData, 'site');
      mkdirSync(join(local, 'inner'), { recursive: true });
      for (const name of ['large', 'inner/1', 'inner/2'])
        writeFileSync(join(local, name), Buffer.alloc(6_000_000));
      const moved = told(FtpOperator.upload(id, server.home, [local], 1));
      // Waits for the first entry in the new folder. 18 MB are to be sent at 4 MB a second, so
      // most of the folder is still to come when it is renamed or deleted.
      await until(() => expect(readdirSync(join(server.home, 'site'))).toHaveLength(1));
      const [from, to] = [join(server.home, 'site'), join(server.home, 'old')];
      if (how === 'renamed') renameSync(from, to);
      else rmSync(from, { recursive: true });
      expect(await moved).toBe(`目标文件夹已被重命名或删除：${from}`);
      // The recursive listing shows two things: `site` hasn't come back, and the renamed folder
      // doesn't hold the part that had arrived before.
      expect(readdirSync(server.home, { recursive: true })).toEqual(how === 'renamed' ? ['old'] : []);
    },
  );

  test('what has no name on the other side is left out and told; all else of a folder moves', async () => {
    const server = await start(['local_max_rate=4000000']);
    // Written first and with content of its own, so that the test can tell which of `README` and
    // `readme` has reached the shared file.
    server.write('alike/README', 'first');
    for (const name of ['line\nbreak', 'line\n/file', 'readme', 'rest']) server.write(`alike/${name}`, name);
    const id = await open(accessToFtp(server));
    const remote = join(server.home, 'alike');
    const local = join(data.userData, 'alike');
    mkdirSync(local);
    writeFileSync(join(local, 'README'), 'old');
    // The names are as in a folder that ignores case: each leads to the same file.
    linkSync(join(local, 'README'), join(local, 'readme'));
    const download = FtpOperator.download(id, data.userData, [{ path: remote, type: 2 }]);
    expect(await told(download)).toBe(null);
    expect(readFileSync(join(local, 'README'), 'utf8')).toBe('first');
    // Both names were there before and lead to one file. It holds `first`, so `readme` was left
    // out and didn't write over what had just arrived.
    expect(readdirSync(local).toSorted()).toEqual(['README', 'readme', 'rest']);
    const { error } = data.events('ftp_download').at(-1) as { error?: string };
    // Line breaks are told as blanks, which keeps each reason on one line. The folder `line\n`
    // therefore shows as `line ` with a blank at its end.
    expect(error).toBe(
      `未传输 ${remote}/line 、${remote}/line break：名称中有换行符，请先改名\n` +
        `未下载 ${remote}/readme：本机文件夹不区分大小写，会覆盖刚下载的文件，请先在服务器上改名`,
    );

    mkdirSync(join(local, 'last'));
    for (const name of ['line\nbreak', 'last/gone', 'last/there']) writeFileSync(join(local, name), '');
    writeFileSync(join(local, 'large'), Buffer.alloc(3_000_000));
    await given(FtpOperator.createDir(id, join(server.home, 'sent')));
    const upload = told(FtpOperator.upload(id, join(server.home, 'sent'), [local], 1));
    await until(() => expect(data.events('ftp_upload').at(-1)).toMatchObject({ status: 1 }));
    // The file has been counted in when the upload began, but is gone by the time its turn comes.
    // That costs this one file and not the rest of the folder.
    rmSync(join(local, 'last/gone'));
    expect(await upload).toBe(null);
    // Of six local entries only the one with a line break is left out. `README` and `readme` both
    // arrive, because this server tells them apart.
    expect(readdirSync(join(server.home, 'sent/alike'))).toHaveLength(5);
    expect(readdirSync(join(server.home, 'sent/alike/last'))).toEqual(['there']);
    const left = data.events('ftp_upload').at(-1) as { error?: string };
    expect(left.error).toMatch(/line break：名称中有换行符.*\n.*gone：本机文件已被删除/);
  });

  test('what either side keeps closed is left out of a folder, with the reason', async () => {
    const server = await start(['deny_file={.ht*}']);
    const id = await open(accessToFtp(server));
    const local = join(data.userData, 'site');
    for (const name of ['closed', 'inner']) mkdirSync(join(local, name), { recursive: true });
    for (const name of ['closed/file', 'closed/more', 'fixed', 'inner/.htaccess', 'inner/file', 'page'])
      writeFileSync(join(local, name), 'new');
    // The login owns this file, but the file is write-protected. Its folder would allow a
    // replacement, and still the protection must count.
    const fixed = server.write('site/fixed', 'old', 0o444);
    const closed = join(server.write('site/closed/file', 'old'), '..');
    // Without the right to write in the folder nothing new can be made there, yet files that are
    // there can be written over. So `closed/file` gets its new content and `closed/more` is
    // refused.
    chmodSync(closed, 0o555);
    expect(await told(FtpOperator.upload(id, server.home, [local], 1))).toBe(null);
    const error = (channel: 'ftp_upload' | 'ftp_download') =>
      (data.events(channel).at(-1) as { error?: string }).error;
    expect(error('ftp_upload')).toMatch(
      /^未上传 \S+fixed、\S+closed\/more、\S+inner\/.htaccess：服务器不允许$/,
    );
    const textOf = (name: string) => readFileSync(join(server.home, 'site', name), 'utf8');
    expect(['page', 'inner/file', 'closed/file'].map(textOf)).toEqual(['new', 'new', 'new']);
    expect(readFileSync(fixed, 'utf8')).toBe('old');

    // Now the folder can't even be listed. The download has to leave it out as one path, without
    // knowing what is in it.
    chmodSync(closed, 0);
    const back = join(data.userData, 'back');
    mkdirSync(back);
    const remotes = [{ path: join(server.home, 'site'), type: 2 }];
    expect(await told(FtpOperator.download(id, back, remotes))).toBe(null);
    expect(error('ftp_download')).toMatch(/^未下载 \S+closed：/);
    expect(readdirSync(join(back, 'site')).toSorted()).toEqual(['fixed', 'inner', 'page']);
    chmodSync(closed, 0o755);
  });

  test.runIf(canHaveMemoryStick())('a memory stick gets all whose names it allows', async () => {
    const stick = memoryStick();
    ends.push(() => stick.end());
    const server = await start();
    // The stick can't hold `12:30` and `ask?`, and takes `Same` and `same` for one name. The
    // folder `ask?` is left out as a whole, so only its own path is told.
    for (const name of ['12:30', 'Same', 'ask?/file', 'same', 'zoo']) server.write(`all/${name}`, name);
    const id = await open(accessToFtp(server));
    const remotes = [{ path: join(server.home, 'all'), type: 2 }];
    expect(await told(FtpOperator.download(id, stick.path, remotes))).toBe(null);
    expect(readdirSync(join(stick.path, 'all')).toSorted()).toEqual(['Same', 'zoo']);
    // Opened by the second name, but with the content of the first: `same` hasn't written over
    // `Same`.
    expect(readFileSync(join(stick.path, 'all/same'), 'utf8')).toBe('Same');
    const { error } = data.events('ftp_download').at(-1) as { error?: string };
    expect(error).toMatch(/all\/12:30、.*all\/ask\?：本机不允许这样的名称/);
  });

  test('a Windows server never has half of a large file, and of names that it takes for one the first', async () => {
    const server = await start();
    const file = server.write('BIG', Buffer.alloc(6_000_000, 'old'));
    let cutsAside = false;
    // While `cutsAside` is set, the answer is true for each path but that of the file itself. The
    // second upload then fails, so nothing of it may reach `BIG`.
    const windows = await startWindowsFtp(server, (path) => cutsAside && path !== file);
    ends.push(() => windows.close());
    const id = await open(accessToFtp(windows));
    const sent = join(data.userData, 'BIG');
    const fresh = Buffer.alloc(5_000_000, 'new');
    writeFileSync(sent, fresh);
    expect(await told(FtpOperator.upload(id, server.home, [sent], 0))).toBe(null);
    expect(readFileSync(file).equals(fresh)).toBe(true);
    expect(readdirSync(server.home)).toEqual(['BIG']);
    // The content has arrived under another name. A `STOR` straight to the file would have left
    // half of it there if the line had broken.
    expect(server.log()).not.toContain(`"STOR ${file}`);

    cutsAside = true;
    writeFileSync(sent, Buffer.alloc(5_000_000, 'newer'));
    expect(await told(FtpOperator.upload(id, server.home, [sent], 0))).toBeTypeOf('string');
    cutsAside = false;
    const again = await open(accessToFtp(windows));
    // `BIG` may be away for a moment after the failed attempt, so the test waits for the name
    // before it reads the content.
    await until(() => expect(readdirSync(server.home)).toContain('BIG'));
    expect(readFileSync(file).equals(fresh)).toBe(true);
    // What has arrived waits for the next attempt.
    expect(await names(again, server.home)).toEqual(['BIG']);

    const site = join(data.userData, 'SITE');
    // Makes two folders and two files whose names differ only in case. Each pair can have only one
    // place on the server.
    for (const name of ['Img', 'img']) {
      mkdirSync(join(site, name), { recursive: true });
      writeFileSync(join(site, name, 'A'), name);
      writeFileSync(join(site, `${name}.php`), name);
    }
    expect(await told(FtpOperator.upload(again, server.home, [site], 1))).toBe(null);
    // Which of a pair comes first depends on the order in which the local folder is read, so
    // either spelling may be the one left out.
    expect(data.events('ftp_upload').at(-1)).toMatchObject({
      error: expect.stringMatching(/未上传 .*mg.php、.*SITE\/[Ii]mg：服务器不区分大小写/),
    });
    // This server stores names in capitals, so one folder and one file remain. That is also why
    // the file above is called `BIG` from the start.
    expect(readdirSync(join(server.home, 'SITE')).toSorted()).toEqual(['IMG', 'IMG.PHP']);
  });

  test('what no listing shows is not free: nothing empties, replaces or deletes it unasked', async () => {
    // The server leaves out of its listings whatever begins with `hidden`, though it still opens
    // such a file by its name.
    const server = await start(['hide_file=hidden*', 'local_max_rate=4000000']);
    const id = await open(accessToFtp(server));
    const other = server.write('other', 'other');
    const sent = join(data.userData, 'hidden');
    writeFileSync(sent, Buffer.alloc(8_000_000, 'new'));
    server.write('closed/hidden', 'kept');
    server.write('hidden', 'kept');
    // In this folder names can be used, but not listed.
    chmodSync(join(server.home, 'closed'), 0o311);
    for (const folder of [server.home, join(server.home, 'closed')]) {
      const file = join(folder, 'hidden');
      // `/etc/passwd` stands for a name that is free in both folders. A check that saw a conflict
      // in whatever it can't list would fail here.
      const check = await given(FtpOperator.checkUploadConflictForPaths(id, folder, [sent, '/etc/passwd']));
      expect(check.conflicts.map(({ conflict }) => conflict)).toEqual([true, false]);
      expect(await told(FtpOperator.createFile(id, file))).toBe('hidden 已存在');
      expect(await told(FtpOperator.rename(id, other, file))).toBe('重命名失败: hidden 已存在');
      expect(readFileSync(file, 'utf8')).toBe('kept');
      // Shows that the refusals above concern the taken name only, and that making a file in this
      // folder works.
      expect(await told(FtpOperator.createFile(id, join(folder, 'free'), 'new'))).toBe(null);

      const upload = told(FtpOperator.upload(id, folder, [sent], 0));
      // The old content has four bytes, so a size above 100,000 means that the upload is writing
      // into the file itself. A cancel can't bring the old content back then.
      await until(() => expect(statSync(file).size).toBeGreaterThan(100_000));
      await FtpOperator.cancelUpload(id);
      // The person has agreed to this replacement, so the file may be changed. But the message has
      // to say that it is incomplete now, and it mustn't be deleted either.
      expect(await upload).toBe(`服务器上的文件 ${file} 只写入了一部分：cancel`);
      expect(statSync(file).size).toBeGreaterThan(0);
    }
  });

  test('what is replaced stays with its owner, its group and all of its names', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    const files = ['one/config.php', 'one/own', 'one/linked', 'two/own'].map((name) =>
      server.write(name, 'old', 0o640),
    );
    const [shared = '', own = '', linked = '', other = ''] = files;
    // This file belongs to the login but to a group that a new file wouldn't get. Replacing it by
    // a new one would lose the group.
    chownSync(shared, ownUser.id, 33);
    // A second name for the same content. If a new file took the place of `linked`, this name
    // would go on leading to the old text.
    linkSync(linked, join(server.home, 'second name'));
    const inodes = files.map((file) => statSync(file).ino);
    for (const file of files) expect(await told(FtpOperator.writeFileText(id, file, 'new'))).toBe(null);
    expect(files.map((file) => readFileSync(file, 'utf8'))).toEqual(files.map(() => 'new'));
    expect(files.map((file) => statSync(file).mode & 0o777)).toEqual(files.map(() => 0o640));
    expect(statSync(shared).gid).toBe(33);
    expect(readFileSync(join(server.home, 'second name'), 'utf8')).toBe('new');
    // A changed inode shows that a new file has taken the old one's place. That may happen only
    // where nothing is lost by it, so `shared` and `linked` have to keep theirs.
    const replaced = files.filter((file, at) => statSync(file).ino !== inodes[at]);
    expect(replaced).toEqual([own, other]);
    // The spare names used while replacing are gone again.
    expect(readdirSync(join(server.home, 'one')).toSorted()).toEqual(['config.php', 'linked', 'own']);
  });

  test('a private text stays private while a new one takes its place, also where servers open all new files', async () => {
    // With a umask of 000 a new file starts out readable and writable for everybody, so the
    // session itself has to narrow the rights. 3 MB at 2 MB a second leave time to look.
    const server = await start(['local_max_rate=2000000', 'local_umask=000']);
    const id = await open(accessToFtp(server));
    const text = 'n'.repeat(3_000_000);
    const folder = join(server.home, 'site');
    for (const [name, mode] of [
      ['key', 0o600],
      ['page', 0o644],
    ] as const) {
      const file = server.write(`site/${name}`, 'old', mode);
      const saving = told(FtpOperator.writeFileText(id, file, text, ['old']));
      if (name === 'key') {
        const sizeOf = (one: string) => statSync(join(folder, one)).size;
        // The old file has three bytes, so the one above 500,000 is the new text on its way.
        // `expect.fail()` throws while there is none yet, and `until` looks again.
        const arriving = await until(
          () => readdirSync(folder).find((one) => sizeOf(one) > 500_000) ?? expect.fail(),
        );
        expect(statSync(join(folder, arriving)).mode & 0o077).toBe(0);
      }
      expect(await saving).toBe(null);
      // Compared as a boolean, so that a failure doesn't print three million characters.
      expect(readFileSync(file, 'utf8') === text).toBe(true);
      expect(statSync(file).mode & 0o777).toBe(mode);
    }
    expect(readdirSync(folder).toSorted()).toEqual(['key', 'page']);
  });

  test.each([
    ['is finished by the next connection', 1_500_000, null],
    ['is finished, too, where it is one of many in a folder', 200_000, null],
    ['is left alone once somebody else has changed it', 1_500_000, 'theirs'],
  ])('a file that was cut off while it was written over %s', async (_, size, theirs) => {
    // The limit equals the size, so the file takes about a second whether it is small or large,
    // and can be cut off in the middle.
    const server = await start([`local_max_rate=${size}`]);
    const file = server.write('site/config.php', 'old');
    // A file of another owner can't be replaced by one of ours.
    chownSync(file, ownUser.id, 33);
    // Twice as fast as the server takes the bytes, so the line itself doesn't slow the transfer
    // down. It is there to be cut.
    const line = await startSlowLine(server.port, 2 * size);
    ends.push(() => line.close());
    const id = await open(accessToFtp(line));
    const text = 'n'.repeat(size);
    const site = join(data.userData, 'site');
    mkdirSync(site);
    writeFileSync(join(site, 'config.php'), text);
    // The small size goes as one file of a folder, the large one as a saved text. Both ways have
    // to note what is needed to finish the file later.
    const saving = told<unknown>(
      size < 1_000_000
        ? FtpOperator.upload(id, server.home, [site], 1)
        : FtpOperator.writeFileText(id, file, text),
    );
    await until(() => expect(statSync(file).size).toBeGreaterThan(100_000));
    // The server is closed before the line is cut. In the other order the session could connect
    // again at once and repair the file before the test has looked.
    server.shutOut(true);
    line.cut();
    expect(await saving).toMatch(/只写入了一部分，下次连接时自动补全/);
    server.shutOut(false);
    // The server still writes the bytes that it has got.
    await until(() => expect(server.log()).toMatch(/UPLOAD: .*config.php/));
    // Written only after the server has finished with the old connection, or else its last bytes
    // could land on top of this text.
    if (theirs) writeFileSync(file, theirs);
    await open(accessToFtp(line));
    // Somebody else's content is neither finished nor overwritten. The person hears of the kept
    // file, while in the other cases the spare copy beside the file disappears.
    if (theirs) await until(() => expect(data.events('kept_files').flat()).toMatchObject([{ name: file }]));
    else await until(() => expect(readdirSync(join(server.home, 'site'))).toEqual(['config.php']));
    expect(readFileSync(file, 'utf8')).toBe(theirs ?? text);
  });

  test.each([
    ['removed by the next connection', null, []],
    ['removed, too, beside files of others', null, ['theirs']],
    ['left alone where somebody has sent it whole', 'whole', []],
    ['left alone, and shown, where somebody has put another one there', 'changed', []],
  ])('a new file of a folder that was cut off is %s', async (_, since, standing) => {
    const server = await start();
    // At 100,000 bytes a second a file of 200,000 takes about two seconds, so `b` can be caught
    // with only its beginning on the server.
    const { line, access } = await throughSlowProxy(server, 100_000);
    const site = join(data.userData, 'site');
    mkdirSync(site);
    const content = 'n'.repeat(200_000);
    for (const name of ['a', 'b', 'c']) writeFileSync(join(site, name), name === 'a' ? 'whole' : content);
    for (const name of standing) server.write(`site/${name}`, '');
    const id = await open(access);
    const upload = told(FtpOperator.upload(id, server.home, [site], 1));
    const file = join(server.home, 'site/b');
    await until(() => expect(statSync(file).size).toBeGreaterThan(0));
    server.shutOut(true);
    line.cut();
    // Other files may be on their way beside it.
    expect(await upload).toMatch(/site\/[abc] 只写入了一部分/);
    server.shutOut(false);
    // The server still writes the bytes that it has got.
    await until(() => expect(server.log()).toMatch(/UPLOAD: .*site\/b/));
    expect(statSync(file).size).toBeLessThan(content.length);
    // Null leaves the part as it is, `whole` puts the complete content there, and `changed` is
    // written as it stands.
    const theirs = since === 'whole' ? content : since;
    if (theirs) writeFileSync(file, theirs);
    const place = await given(FtpOperator.serverOf(await open(access)));
    // Tidying up goes on after the session has opened. Looking at the folder earlier could find a
    // part that is just about to be removed.
    await until(() => expect(isTidy(place)).toBe(true));
    // Gives the content that a file must have if it is still there. For `b` without a later change
    // that is null, and `c` has no entry, so either one fails the comparison when it is left
    // behind.
    const whole: Record<string, string | null> = { a: 'whole', b: theirs, theirs: '' };
    const left = readdirSync(join(server.home, 'site'));
    expect(left).toEqual(expect.arrayContaining([...(theirs ? ['b'] : []), ...standing]));
    for (const name of left) expect(readFileSync(join(server.home, 'site', name), 'utf8')).toBe(whole[name]);
    const incomplete = data.events('kept_files').flatMap((kept) => kept.filter(({ name }) => name === null));
    // An entry without a name stands for a file that may be incomplete. It is reported only where
    // the content is neither a part nor the whole.
    expect(incomplete).toMatchObject(since === 'changed' ? [{ path: file, server: 'localhost' }] : []);
  });

  test.each([
    ['is removed when it came right after the one before', '', 5, false],
    ['stays when somebody has made it since', '', 500, true],
    ['stays when somebody has taken its end away since', 'n', 500, true],
  ])('after a kill, what may be a part of a new file %s', async (_, content, secondsLater, stays) => {
    const server = await start();
    const place = await given(FtpOperator.serverOf(await open(accessToFtp(server))));
    const source = join(data.userData, 'site');
    mkdirSync(source);
    writeFileSync(join(source, 'b'), 'new');
    const [earlier, file] = [server.write('site/a', 'whole'), server.write('site/b', content)];
    // The time of the file sent before serves as the clock. `b` is then dated 5 or 500 seconds
    // later: five still fit a transfer that went on, five hundred point to somebody else.
    utimesSync(earlier, 0, 0);
    utimesSync(file, secondsLater, secondsLater);
    const files = ['a', 'b', 'c'].map((name) => ({ name, size: 3 }));
    // The note is written and let go at once, as if the program had ended with the work undone.
    // The next connection to the same place finds it and has to decide by sizes and times alone.
    noteBeside(place, { kind: 'new files', path: join(server.home, 'site'), source, files })[
      Symbol.dispose
    ]();
    await open(accessToFtp(server));
    await until(() => expect(isTidy(place)).toBe(true));
    expect(readdirSync(join(server.home, 'site'))).toEqual(stays ? ['a', 'b'] : ['a']);
    const kept = data.events('kept_files').flatMap((all) => all.map(({ path }) => path));
    // Where the file stays, the person has to be told of it; where it was removed, nothing is
    // reported.
    expect(kept.includes(file)).toBe(stays);
  });

  test('what a tunnel holds for longer than a server may be silent arrives all the same', async () => {
    const server = await start();
    const { access } = await throughSlowProxy(server, 100_000);
    const id = await open({ ...access, timeout: 5 });
    const sent = join(data.userData, 'sent');
    // A million bytes at 100,000 a second need about ten seconds, while `timeout` is 5. The
    // program has long handed everything to the tunnel by then, and must not take the server's
    // silence for a broken line.
    writeFileSync(sent, Buffer.alloc(1_000_000, 'n'));
    expect(await told(FtpOperator.upload(id, server.home, [sent], 0))).toBe(null);
    expect(readFileSync(join(server.home, 'sent')).equals(readFileSync(sent))).toBe(true);
  });

  test('a file that is sent again while its part is being looked at stays', async () => {
    const server = await start();
    const content = 'n'.repeat(400_000);
    const sent = join(data.userData, 'sent');
    writeFileSync(sent, content);
    // One byte short of the whole. Since the content is a single repeated letter, this is exactly
    // its beginning and looks like a part that was cut off.
    const file = server.write('sent', content.slice(1));
    const { access } = await throughSlowProxy(server, 400_000);
    const place = await given(FtpOperator.serverOf(await open(access)));
    const files = [{ name: 'sent', size: content.length }];
    const parts = { kind: 'new files', path: server.home, source: data.userData, files } as const;
    noteBeside(place, parts)[Symbol.dispose]();
    // Opened over the fast way and before the slow session, whose tidying is what the upload has
    // to meet.
    const id = await open(accessToFtp(server));
    await open(access);
    // `RETR` shows that the slow session is reading the part back to compare it. At 400,000 bytes
    // a second that takes about a second, and the upload starts within it.
    await until(() => expect(server.log()).toContain('"RETR '));
    // The two must take turns, as `whileSending` arranges: the upload waits until the tidying has
    // ended. Otherwise the removal could hit the file that has just been sent.
    expect(await told(FtpOperator.upload(id, server.home, [sent], 0))).toBe(null);
    await until(() => expect(isTidy(place)).toBe(true));
    expect(readFileSync(file, 'utf8')).toBe(content);
  });

  test('new content that has never got as far as its file is no reason to ask anybody', async () => {
    const server = await start();
    const place = await given(FtpOperator.serverOf(await open(accessToFtp(server))));
    // The new content lies complete beside its file: eight bytes, as the note says. The old file
    // hasn't been touched since, as its time shows.
    const [into, path] = [server.write('file', 'old'), server.write('.kv-new', 'new text')];
    utimesSync(into, 0, 0);
    noteBeside(place, { kind: 'content', path, into, size: 8 })[Symbol.dispose]();
    await open(accessToFtp(server));
    // The spare copy goes without a question, and the file keeps its old text. Nothing has been
    // damaged, so there is nothing to finish.
    await until(() => expect(readdirSync(server.home)).toEqual(['file']));
    expect(readFileSync(into, 'utf8')).toBe('old');
  });

  test('a text is saved only over what was loaded, and each login on each server is told apart', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    const file = server.write('file', 'theirs');
    // The last argument lists the texts that may be overwritten. `theirs` isn't among them, so the
    // first attempt is refused; after `loaded` has been written, the same call succeeds.
    const save = () => FtpOperator.writeFileText(id, file, 'mine', ['old', 'loaded']);
    expect(await save()).toMatchObject({ ok: false, code: TEXT_CHANGED });
    expect(readFileSync(file, 'utf8')).toBe('theirs');
    server.write('file', 'loaded');
    expect(await save()).toMatchObject({ ok: true });
    expect(readFileSync(file, 'utf8')).toBe('mine');
    rmSync(file);
    // A file that has been deleted gets a code of its own and isn't made anew.
    expect(await save()).toMatchObject({ ok: false, code: TEXT_GONE });

    const again = await open(accessToFtp(server));
    // The same server under another host name. It counts as a different place, so what is kept for
    // one name isn't applied to the other.
    const other = await open(accessToFtp(server, { host: '127.0.0.1' }));
    const [one, same, different] = await Promise.all(
      [id, again, other].map((session) => given(FtpOperator.serverOf(session))),
    );
    expect(same).toBe(one);
    expect(different).not.toBe(one);
  });

  test('a name stays byte for byte what it is, in whatever encoding', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    const folder = join(server.home, 'texts');
    const local = join(data.userData, 'local');
    for (const one of [folder, local]) mkdirSync(one);
    chownSync(folder, ownUser.id, ownUser.id);
    // "中文" as Windows servers write it, "é" and "ÿ" of older Unix ones, and UTF-8.
    const encoded = ['d6d0cec4', 'e9', 'ff', 'e4b8ade69687'].map((hex) => Buffer.from(hex, 'hex'));
    // Paths are put together as bytes, because a string can't hold names that aren't UTF-8 without
    // altering them.
    const bytesAt = (directory: string, name: Buffer) => Buffer.concat([Buffer.from(`${directory}/`), name]);
    const namesAt = (directory: string) =>
      readdirSync(directory, { encoding: 'buffer' }).map((name) => name.toString('hex'));
    const all = encoded.map((name) => name.toString('hex')).toSorted();
    for (const name of encoded) {
      writeFileSync(bytesAt(folder, name), 'old');
      chownSync(bytesAt(folder, name), ownUser.id, ownUser.id);
    }
    // The names from the listing are used just as they came. Saving, reading and renaming there
    // and back only work if each is turned into its original bytes again.
    for (const name of await names(id, folder)) {
      const path = `${folder}/${name}`;
      expect(await told(FtpOperator.writeFileText(id, path, 'new', ['old']))).toBe(null);
      expect(await told(FtpOperator.readFileText(id, path))).toEqual({ content: 'new' });
      expect(await told(FtpOperator.rename(id, path, `${path}.txt`))).toBe(null);
      expect(await told(FtpOperator.rename(id, `${path}.txt`, path))).toBe(null);
    }
    expect(namesAt(folder).toSorted()).toEqual(all);
    expect(await told(FtpOperator.download(id, local, [{ path: folder, type: 2 }]))).toBe(null);
    expect(namesAt(join(local, 'texts')).toSorted()).toEqual(all);
    // The folder is deleted on the server and sent back from the local copy, so the names have now
    // passed through both directions.
    expect(await told(FtpOperator.delete(id, folder, true))).toBe(null);
    expect(await told(FtpOperator.upload(id, server.home, [join(local, 'texts')], 1))).toBe(null);
    expect(namesAt(folder).toSorted()).toEqual(all);
    for (const name of encoded) expect(readFileSync(bytesAt(folder, name), 'utf8')).toBe('new');
  });

  test('a link to a folder is listed as the folder, and goes alone, whatever it is taken for', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    const kept = server.write('site/kept', 'kept');
    const link = join(server.home, 'link');
    const inner = join(server.home, 'old/link');
    server.write('old/file', '');
    // One link stands alone, the other lies inside a folder. Both lead to `site`, which has to
    // survive both deletions.
    for (const path of [link, inner]) symlinkSync(join(server.home, 'site'), path);
    symlinkSync(kept, join(server.home, 'link to file'));
    expect(await names(id, link)).toEqual(['kept']);
    expect(await told(FtpOperator.list(id, join(server.home, 'link to file')))).toMatch(/没有权限（550 /);
    // Some servers list the link as a folder.
    for (const path of [link, join(server.home, 'old')])
      expect(await told(FtpOperator.delete(id, path, true))).toBe(null);
    expect(readdirSync(server.home).toSorted()).toEqual(['link to file', 'site']);
    // A link that may not be deleted must not have its target emptied.
    const closed = dirname(server.write('closed/file', ''));
    // The folder is closed in the next step, after which the server refuses to delete the link.
    // `removeFolder` finds that its real path is `site` and gives up there, before it lists
    // anything.
    symlinkSync(join(server.home, 'site'), join(closed, 'link'));
    chmodSync(closed, 0o555);
    expect(await told(FtpOperator.delete(id, join(closed, 'link'), true))).toMatch(/目录删除失败/);
    expect(readFileSync(kept, 'utf8')).toBe('kept');
  });

  test('a folder that is being deleted keeps what is left when that is stopped', async () => {
    const server = await start();
    // Each deletion needs its own command and reply. At 20,000 bytes a second, 300 of them take
    // long enough for a listing and a stop in between.
    const { access } = await throughSlowProxy(server, 20_000);
    const id = await open(access);
    for (let file = 0; file < 300; file++) server.write(`folder/${file}`, '');
    const folder = join(server.home, 'folder');
    const deletion = told(FtpOperator.delete(id, folder, true, 'work'));
    await until(() => expect(readdirSync(folder).length).toBeLessThan(300));
    // The folder is deleted file by file, so another one opens meanwhile.
    expect(await names(id, server.home)).toEqual(['folder']);
    // More than 200 files are still there, so the listing was answered between two deletions and
    // didn't wait for the folder to be finished.
    expect(readdirSync(folder).length).toBeGreaterThan(200);
    // `work` is the name under which the deletion was started, and the only link between the two
    // calls.
    await FtpOperator.stop('work');
    expect(await deletion).toBe('目录只删除了一部分: 已停止');
    expect(await names(id, folder)).toEqual(expect.arrayContaining(readdirSync(folder)));
    expect(readdirSync(folder).length).toBeGreaterThan(0);
  });

  test('of a folder all goes that may be deleted, and what stays is named', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    for (const name of ['1', '2/page', 'closed/a', 'closed/b', 'z']) server.write(`folder/${name}`, '');
    const folder = join(server.home, 'folder');
    chmodSync(join(folder, 'closed'), 0o555);
    // Only the two files are named. `closed` stays too, but merely because they are in it, and
    // `removeFolder` doesn't give such a folder back.
    const paths = `${folder}/closed/a、${folder}/closed/b`;
    // This constant hides the helper of the same name within the test, so the raw result is
    // compared instead.
    const told = `目录删除失败: 服务器不允许删除 ${paths}，其余内容已删除`;
    expect(await FtpOperator.delete(id, folder, true)).toMatchObject({ error: told });
    expect(readdirSync(folder)).toEqual(['closed']);
  });

  test('of many small files each arrives with its own content', async () => {
    const server = await start();
    const folder = join(data.userData, 'many');
    mkdirSync(folder);
    const names = Array.from({ length: 250 }, (_, number) => `${number}`);
    // Each file contains its own name. If two transfers mixed up their content, the comparison
    // would show which.
    for (const name of names) writeFileSync(join(folder, name), name);
    const id = await open(accessToFtp(server));
    expect(await told(FtpOperator.upload(id, server.home, [folder], 1))).toBe(null);
    expect(names.map((name) => readFileSync(join(server.home, 'many', name), 'utf8'))).toEqual(names);
  });

  const SAME_NAMES = '多个源文件会写入同一个目标路径';

  test('files change only as asked, counted from the root of the server', async () => {
    const server = await start();
    const id = await open(accessToFtp(server));
    const file = server.write('a.txt', 'a');
    const other = server.write('b.txt', 'b');
    server.write('tmp', '');
    // Cuts off the leading slash. The server's login starts in a folder of its own, so such a path
    // only works if it is counted from the root and not from there.
    const fromRoot = (path: string) => path.slice(1);
    const at = (name: string) => join(server.home, name);
    // The calls all start while this list is built, before the first result is looked at. The
    // session therefore has to carry them out in this order: the third makes the folder into which
    // the fourth moves the file, and the later ones use it there.
    const steps: [step: Promise<ServiceResult<unknown>>, result: unknown][] = [
      [FtpOperator.rename(id, fromRoot(file), fromRoot(other)), '重命名失败: b.txt 已存在'],
      [FtpOperator.rename(id, file, at('x/y/c.txt')), '重命名失败: 目标目录不存在'],
      [FtpOperator.createDir(id, fromRoot(at('x/y'))), null],
      [FtpOperator.rename(id, fromRoot(file), fromRoot(at('x/y/c.txt'))), null],
      [FtpOperator.chmod(id, at('x/y/c.txt'), '640'), null],
      [FtpOperator.chmod(id, at('x/y/c.txt'), '640\r\nDELE b.txt'), '修改权限失败: 名称中不能包含换行符'],
      [FtpOperator.createFile(id, at('x/a\nDELE b.txt')), '名称中不能包含换行符'],
      [FtpOperator.writeFileText(id, at('x/y/c.txt'), '新'), null],
      [FtpOperator.readFileText(id, at('x/y/c.txt')), { content: '新' }],
      // The file is protected, though its folder would let it be replaced.
      [FtpOperator.chmod(id, at('x/y/c.txt'), '440'), null],
      [FtpOperator.writeFileText(id, at('x/y/c.txt'), 'lost'), expect.stringMatching(/没有权限（553 /)],
      [FtpOperator.chmod(id, at('x/y/c.txt'), '640'), null],
      [FtpOperator.readFileText(id, at('x/y/c.txt')), { content: '新' }],
      [FtpOperator.delete(id, at('x'), false), expect.stringMatching(/^文件删除失败: .+（550/)],
      [FtpOperator.list(id, at('none')), expect.stringMatching(/没有权限（550 /)],
      [FtpOperator.readFileText(id, ' '), '打开的文件路径不能为空'],
      [
        FtpOperator.download(id, '/none', [{ path: other, type: 1 }]),
        expect.stringMatching(/^文件或目录不存在/),
      ],
      [FtpOperator.download(id, '/', [{ path: at('tmp'), type: 1 }]), '本机已有同名文件夹：/tmp'],
      // The second file would take the place of the first.
      [FtpOperator.upload(id, server.home, [other, '/x/b.txt'], 0), SAME_NAMES],
      [
        FtpOperator.download(
          id,
          '/',
          [other, '/x/b.txt'].map((path) => ({ path, type: 1 })),
        ),
        SAME_NAMES,
      ],
    ];
    for (const [step, result] of steps) expect(await told(step)).toEqual(result);
    // Only one rename has succeeded, and it gave its paths without the leading slash. The event
    // names them in full, and the refused ones cause none.
    expect(data.events('moved_files')).toMatchObject([{ from: file, to: at('x/y/c.txt') }]);
    expect(readFileSync(other, 'utf8')).toBe('b');
    expect(statSync(at('x/y/c.txt')).mode & 0o777).toBe(0o640);
    expect(await told(FtpOperator.delete(id, at('x'), true))).toBe(null);
    // These names contain characters at which a listing might be split into lines. Each has to
    // come back as one name.
    for (const name of ['a', 'a\rb', 'a\nb', 'a\u2028b']) server.write(`breaks/${name}`, '');
    expect(await names(id, at('breaks'))).toEqual(['a', 'a\nb', 'a\rb', 'a\u2028b']);
    // The byte `ff` followed by `A` isn't valid text. It is shown with a replacement character and
    // can't be edited, since saving that character would destroy the original byte.
    server.write('binary', Buffer.from([0xff, 0x41]));
    expect(await told(FtpOperator.readFileText(id, at('binary')))).toEqual({
      content: '\ufffdA',
      encoding: 'gb18030',
      readOnly: true,
    });
    // The ending counts whatever its case, and the content isn't looked at: the single `x` comes
    // back as `eA==`, marked as a JPEG.
    server.write('photo.JPEG', 'x');
    expect(await told(FtpOperator.previewImage(id, at('photo.JPEG')))).toEqual({
      base64: 'data:image/jpeg;base64,eA==',
    });
    // One byte more than 4 MiB, which the preview refuses.
    server.write('large', Buffer.alloc(4 * 1024 * 1024 + 1));
    expect(await told(FtpOperator.previewImage(id, at('large')))).toBe('文件过大，请使用下载功能');
  });

  test.runIf(canMount())(
    'a full disk, here or there, is called so and costs no file that was there',
    async () => {
      // Serves first as the local target and then as the server's folder, since both sides are on
      // this machine. The 3 MB don't fit on it.
      const disk = smallDisk();
      ends.push(() => disk.end());
      chmodSync(disk.path, 0o777);
      const server = await start();
      const old = join(disk.path, 'file');
      writeFileSync(old, 'old');
      chownSync(old, ownUser.id, ownUser.id);
      const large = server.write('file', Buffer.alloc(3_000_000));
      const id = await open(accessToFtp(server));
      expect(await told(FtpOperator.download(id, disk.path, [{ path: large, type: 1 }]))).toMatch(
        /^磁盘空间不足/,
      );
      expect(await told(FtpOperator.upload(id, disk.path, [large], 0))).toMatch(/磁盘可能已满（451 /);
      // Neither attempt has left a part behind, and the old file is still complete. Its content
      // may only be given up once the new one has arrived.
      expect(readdirSync(disk.path)).toEqual(['file']);
      expect(readFileSync(old, 'utf8')).toBe('old');
    },
  );

  test('a transfer outlives the page that began it, and a closed session leaves nothing half done', async () => {
    const server = await start(['local_max_rate=4000000']);
    const sent = join(data.userData, 'sent');
    writeFileSync(sent, Buffer.alloc(4_000_000));
    // Opens a session, makes a folder of its own for it and returns once its upload is under way.
    // The events are searched by the session's id, as several sessions report on the same channel.
    const begin = async (name: string, way: { port: number } = server) => {
      const id = await given(FtpOperator.connect(accessToFtp(way)));
      await given(FtpOperator.createDir(id, join(server.home, name)));
      const upload = told(FtpOperator.upload(id, join(server.home, name), [sent], 0));
      await until(() =>
        expect(data.events('ftp_upload')).toContainEqual(expect.objectContaining({ ftpId: id, status: 1 })),
      );
      return { id, upload };
    };
    const closed = await begin('closed');
    await FtpOperator.disconnect(closed.id);
    expect(await closed.upload).toBe('连接已关闭');
    expect(readdirSync(join(server.home, 'closed'))).toEqual([]);

    const line = await startSlowLine(server.port, 1_000_000);
    ends.push(() => line.close());
    const cut = await begin('cut', line);
    // Asked for before the line is cut, while the upload is running. It has to try a new
    // connection afterwards, and reports that the login was refused.
    const next = told(FtpOperator.list(cut.id));
    server.shutOut(true);
    line.cut();
    expect(await cut.upload).toBe('服务器结束了连接');
    expect(await next).toContain('登录被拒绝');
    server.shutOut(false);
    // Nobody can delete the part before the next connection.
    const cutFolder = join(server.home, 'cut');
    // The part has kept its spare name, so nobody can take it for the finished file. The next
    // connection to this server removes it.
    expect(readdirSync(cutFolder)).toEqual([expect.stringMatching(/^\.kv-/)]);
    await open(accessToFtp(line));
    await until(() => expect(readdirSync(cutFolder)).toEqual([]));

    const before = server.log().length;
    const left = await begin('left');
    // Acts as the browser would: a page is loaded, then leaves for another. That ends the sessions
    // of the page but not the transfer.
    localIpcAuthority.prepare(1, 'http://localhost/');
    localIpcAuthority.commit(1, 'http://localhost/');
    localIpcAuthority.beginNavigation(1);
    // Any call with the id would do here. Its refusal shows that the session is gone for the page,
    // and only then is the upload's result awaited.
    await until(async () =>
      expect(await told(FtpOperator.cancelDownload(left.id))).toBe('FTP 连接已断开，请重新连接'),
    );
    expect(await left.upload).toBe(null);
    expect(statSync(join(server.home, 'left/sent')).size).toBe(4_000_000);
    // The transfer had a connection of its own, and nobody needs the two sessions any more.
    await until(() =>
      expect(
        server
          .log()
          .slice(before)
          .match(/Client "127.0.0.1", "QUIT"/g),
      ).toHaveLength(3),
    );
  });

  test('the page hears when a session ends, and its id answers no more', async () => {
    const server = await start();
    expect(await told(FtpOperator.connect(accessToFtp(server, { pass: 'wrong' })))).toMatch(
      /^登录被拒绝.*（530 /,
    );
    const id = await open(accessToFtp(server));
    // The session hears nothing of this until it is used again, and the new server on the same
    // port then refuses its login.
    await server.stop();
    // The new server lets nobody in any more.
    await start(['local_enable=NO'], undefined, server.port);
    expect(await told(FtpOperator.list(id))).toMatch(/^登录被拒绝/);
    // The page gets the event once, with the reason that the line ended, while the call itself
    // tells why the new login failed.
    expect(data.events('ftp')).toEqual([{ ftpId: id, status: 2, message: '服务器结束了连接' }]);
    expect(await told(FtpOperator.list(id))).toBe('FTP 连接已断开，请重新连接');
    const closed = await open(accessToFtp(await start(), { anonymous: 1, user: '', pass: '' }));
    expect(await told(FtpOperator.disconnect(closed))).toBe(null);
    expect(await told(FtpOperator.disconnect(closed))).toBe('FTP 连接已断开，请重新连接');
    // Still the one event from above: a session that the page closes itself isn't reported as
    // ended.
    expect(data.events('ftp')).toHaveLength(1);
  });
});
