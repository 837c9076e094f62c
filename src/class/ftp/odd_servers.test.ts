/** Replies of real servers elsewhere, which the servers of other tests don't give on demand. */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { useFtp } from '../../../test/peers/ftp_calls';
import type { Handles } from '../../../test/peers/handles';
import { agreeing } from '../../../test/peers/person';
import { type FtpScript, startScriptedFtp } from '../../../test/peers/scripted_ftp';
import { until } from '../../../test/peers/until';
import { accessToFtp } from '../../../test/peers/vsftpd';
import { FtpOperator } from '../../services/ftp';

/**
 * As the tests below use it, `told` gives null for an operation that succeeds, and otherwise the
 * text that the person gets to see.
 */
const { ends, told, given, open, names, handles } = useFtp();
let data: Handles;
beforeEach(() => {
  data = handles();
});

/**
 * Starts a scripted server and logs in to it. The closing is put into `ends` before the login, so
 * that it is there even if the login fails. `commands` holds what the server has received.
 */
const play = async (script: FtpScript) => {
  const server = await startScriptedFtp(script);
  ends.push(() => server.close());
  return { ...server, id: await open(accessToFtp(server)) };
};

// The offset comes from one file: "a b.txt" is listed at 14:05 and MDTM says 06:05, which makes
// 480 minutes. The dates of the other folder are moved back by the same 480, so "new.txt" is also
// of 06:05.
test('listings of other systems and places are read, and names in them lead nowhere else', async () => {
  const { id, commands } = await play({
    replies: { EPSV: '500 What?', MDTM: '213 20250303060500' },
    listings: {
      '/': ['12-05-96  05:03PM       <DIR>          My files', '03-03-25  02:05PM  17 a b.txt'],
      '/unix': [
        'total 3',
        'drwxr-xr-x 2 ftp ftp 4096 Mar 3 2019 .',
        '-rw-r--r-- 1 ftp ftp 5 Mar 3 2019 old.txt',
        '-rw-r--r-- 1 ftp ftp 5 Mar 3 14:05 new.txt',
        'lrwxrwxrwx 1 ftp ftp 5 Mar 3 14:05 link -> /a b',
      ],
      '/bad': ['-rw-r--r-- 1 ftp ftp 5 Mar 3 2019 ../escaped'],
    },
  });
  expect(await given(FtpOperator.list(id, '/'))).toMatchObject([
    { name: 'My files', type: 2 },
    { name: 'a b.txt', type: 1, size: 17, updateTime: '2025-03-03 06:05:00' },
  ]);
  // The year of "new.txt" is left open, since its listing has none: it is that of the last 3 March
  // before the day of the run.
  expect(await given(FtpOperator.list(id, '/unix'))).toMatchObject([
    { name: 'link', type: 3, link: '/a b' },
    { name: 'new.txt', updateTime: expect.stringMatching(/-03-03 06:05:00$/) },
    { name: 'old.txt', permissions: { user: 6, group: 4, world: 4 } },
  ]);
  // "My files" has a time of day too, but is a directory, so the first file is the one asked
  // about.
  expect(commands).toContain('MDTM /a b.txt');
  const local = join(data.userData, 'local');
  mkdirSync(local);
  const download = told(FtpOperator.download(id, local, [{ path: '/bad', type: 2 }]));
  expect(await download).toContain('../escaped');
  expect(readdirSync(data.userData)).not.toContain('escaped');
});

test('a folder of which the server lists only a part is named as incomplete', async () => {
  const listings = { '/big': ['drwxr-xr-x 2 ftp ftp 4096 Mar 3 2019 inner'] };
  const { id } = await play({ listings, listed: '226 Output truncated to 1 matches' });
  // The download itself succeeds. That something is missing shows only in the events: the folder
  // itself, as ".", and "inner" both count as incomplete, because the reply about truncation isn't
  // tied to one path.
  expect(await told(FtpOperator.download(id, data.userData, [{ path: '/big', type: 2 }]))).toBe(null);
  expect(data.events('ftp_download').at(-1)).toMatchObject({ error: expect.stringContaining('未下载完整') });
  const files = [{ file: '.' }, { file: 'inner' }];
  expect(data.events('sftp_transfer').at(-1)).toMatchObject({ task: { leftOut: { files } } });
});

test('a folder of which the server lists only a part at once is deleted to its end, with a file that was in use', async () => {
  // At first the server lists "used" and "old". It refuses to delete "used" as long as "old" is
  // there, so only "old" goes. The next listing has "used" and "new", and now both can go. Whoever
  // lists once, or gives up at the first refusal, never gets the folder empty.
  const left = ['used', 'old', 'new'];
  const isUsed = (name: string) => name === 'used' && left.includes('old');
  const { id, commands } = await play({
    listed: '226 Output truncated to 2 matches',
    listings: {
      // A getter, so that each listing shows what is left at that moment. A plain array would stay
      // as it was at the start.
      get '/big'() {
        return left.slice(0, 2).map((name) => `-rw-r--r-- 1 ftp ftp 5 Mar 3 2019 ${name}`);
      },
    },
    replies: {
      PWD: '502 What?',
      // Relies on the command being recorded before its reply is read: "DELE /big/old" split at
      // the slashes has "old" in third place.
      get DELE() {
        const name = commands.at(-1)?.split('/')[2] ?? '';
        if (!left.includes(name) || isUsed(name)) return '550 No';
        left.splice(left.indexOf(name), 1);
        return '250 Gone';
      },
      // The folder goes only when it is empty, so an RMD sent too early is refused.
      get RMD() {
        return left.length > 0 ? '550 Not empty' : '250 Gone';
      },
    },
  });
  expect(await told(FtpOperator.delete(id, '/big', true))).toBe(null);
  expect(left).toEqual([]);
});

test('names of a Windows listing stay exactly as they are, also with spaces before them', async () => {
  const { id, commands } = await play({
    listings: {
      '/': [
        '12-05-96  05:03PM       <DIR>            My files',
        '03-03-25  02:05PM                   17  notes.txt',
        '03-03-2025  02:05PM                   17 notes.txt',
      ],
    },
  });
  // The first name has two spaces more before it than the same entry in the first test, and they
  // belong to the name. The two files differ only by such a space, so cutting it off would make
  // the delete below hit the other file.
  expect(await names(id, '/')).toEqual(expect.arrayContaining(['  My files', ' notes.txt', 'notes.txt']));
  expect(await told(FtpOperator.delete(id, '/ notes.txt', false))).toBe(null);
  expect(commands).toContain('DELE / notes.txt');
});

test('a reply that arrives in pieces is one reply', async () => {
  const { id } = await play({ inPieces: true, replies: { SITE: '550 Not yours' }, listings: {} });
  // The message must hold both the code and the whole text of the reply, which takes all its
  // pieces put together.
  expect(await told(FtpOperator.chmod(id, '/a', '644'))).toMatch(/^修改权限失败: .+（550 Not yours）$/);
});

test.each([
  ['226 Done', '服务器的应答与命令不符，连接已断开'],
  // This reply could be the answer to the command. The one that comes after it can't.
  ['250 Done', null],
])('a late reply %s is the end of the session', async (late, result) => {
  // The late reply to MKD arrives when DELE is waiting for its own. 226 can't answer a DELE, so
  // that one fails. 250 can, so the delete counts as done, and the 550 that follows is the reply
  // too many.
  const { id, commands } = await play({
    late: { MKD: late },
    replies: { DELE: '550 No' },
    listings: {},
  });
  await given(FtpOperator.createDir(id, '/a'));
  expect(await told(FtpOperator.delete(id, '/b', false))).toBe(result && `文件删除失败: ${result}`);
  // The session may end only after the delete has settled, as the surplus 550 comes later, so this
  // waits for the event. From then on a command must fail without being sent.
  await until(() => expect(data.events('ftp')).toHaveLength(1));
  expect(await told(FtpOperator.delete(id, '/c', false))).toMatch('FTP 连接已断开，请重新连接');
  expect(commands).not.toContain('DELE /c');
});

test('a name may change its case where the server takes both for one', async () => {
  const { id, commands } = await play({
    listings: { '/': ['-rw-r--r-- 1 ftp ftp 3 Mar 3 2019 web.config'] },
  });
  // The new name is found to exist here, but it is the very file to be renamed. From "/other" the
  // same name is refused below, since that would be a different file.
  expect(await told(FtpOperator.rename(id, '/web.config', '/Web.Config'))).toBe(null);
  expect(commands.at(-1)).toBe('RNTO /Web.Config');
  expect(await told(FtpOperator.rename(id, '/other', '/Web.Config'))).toBe('重命名失败: Web.Config 已存在');
});

test('where a server tells exact times, it is asked for no other', async () => {
  const { id, commands } = await play({
    replies: { FEAT: '211-Features\r\n MLST type*;\r\n211 End', SIZE: '550 Not a file' },
    listings: {
      '/': [
        'type=file;size=5;modify=20250303060500;UNIX.mode=0640; a b',
        'type=dir;modify=20250303060500; dir',
      ],
    },
  });
  // The regular expression leaves the day open: 06:05 UTC is still 2 March in places more than six
  // hours behind.
  expect(await given(FtpOperator.list(id, '/'))).toMatchObject([
    { name: 'dir', type: 2 },
    {
      ...{ name: 'a b', size: 5, modifiedAt: '2025-03-03T06:05:00.000Z' },
      ...{
        permissions: { user: 6, group: 4, world: 0 },
        updateTime: expect.stringMatching(/^2025-03-0\d /),
      },
    },
  ]);
  // The offset of listings is learnt only from dates such as "Mar 3 14:05". These entries have
  // none of that form, so there is no file to ask about.
  expect(commands.join()).not.toContain('MDTM');
  // After a question by RNFR some of these servers take nothing but a new name.
  expect(await told(FtpOperator.createFile(id, '/dir'))).toBe('dir 已存在');
  expect(commands.join()).not.toContain('RNFR');
});

// SIZE always answers 3. "/a" delivers the two bytes "pa", so a download falls short, and the five
// bytes of "whole" seem to be cut after an upload. Only "new", with three bytes, matches.
test('a part of a file is never taken for the whole, though the server calls it complete', async () => {
  const { id, commands } = await play({
    replies: { SIZE: '213 3', FEAT: '211-Features\r\n MLST type*;\r\n211 End' },
    listings: { '/': ['type=file;size=3; a'], '/folder': ['type=file;size=3; a'] },
    files: { '/a': 'pa', '/folder/a': 'who' },
  });
  const part = '远程文件 /a 只收到了一部分';
  expect(await told(FtpOperator.readFileText(id, '/a'))).toBe(part);
  const local = join(data.userData, 'local');
  mkdirSync(local);
  expect(await told(FtpOperator.download(id, local, [{ path: '/a', type: 1 }]))).toBe(part);
  // Nothing of the part may stay behind under the file's name or another.
  expect(readdirSync(local)).toEqual([]);
  for (const name of ['new', 'folder/a']) {
    mkdirSync(join(local, 'folder'), { recursive: true });
    writeFileSync(join(local, name), 'whole');
    // For "folder/a" the folder is sent, so that the file is met inside a folder where the server
    // already has one of that name. "new" is sent by itself.
    const sent = join(local, name.split('/')[0] ?? '');
    expect(await told(FtpOperator.upload(id, '/', [sent], 2))).toMatch(
      /^(服务器没有收到全部内容|远程文件 \/folder\/a 只写入了一部分)/,
    );
  }
  expect(await told(FtpOperator.writeFileText(id, '/a', 'whole'))).toContain('原有文件未更改');
  // Without an RNTO the short copy has never taken the place of "/a". The write of "new" below
  // does end with one.
  expect(commands.join()).not.toContain('RNTO');
  expect(await told(FtpOperator.writeFileText(id, '/a', 'new'))).toBe(null);
  expect(commands.at(-1)).toBe('RNTO /a');
});

test('where nothing can take the place of a file, it keeps its text until the new one is there', async () => {
  const { id, commands } = await play({
    replies: { SIZE: '213 3', SITE: '550 No' },
    listings: { '/': ['-rw-r--r-- 1 ftp ftp 3 Mar 3 2019 a'] },
  });
  expect(await told(FtpOperator.writeFileText(id, '/a', 'whole'))).toContain('原有文件未更改');
  // Had "/a" been written at once, its old text would be lost by the time the server reports 3
  // bytes instead of 5.
  expect(commands).not.toContain('STOR /a');
  expect(await told(FtpOperator.writeFileText(id, '/a', 'new'))).toBe(null);
});

test.each<[string, FtpScript['cut']]>([
  ['two replies', { transfer: '426 Cut', abort: '226 Ended', delayMs: 0 }],
  ['two late replies', { transfer: '226 Complete', abort: '225 Nothing to end', delayMs: 200 }],
  ['one reply', { abort: '226 Ended', delayMs: 0 }],
  ['a refusal', { transfer: '426 Cut', abort: '502 What?', delayMs: 0 }],
])('after a cancel that gets %s, the next answer belongs to the next question', async (_, cut) => {
  const { id } = await play({ listings: { '/': ['-rw-r--r-- 1 ftp ftp 5 Mar 3 2019 a'] }, cut });
  // The wait is set up before the download starts, and the cancel comes only once the transfer has
  // begun. An earlier cancel would leave no transfer to cut, and no replies to tell apart.
  const begun = until(() => expect(data.events('ftp_download').at(-1)).toMatchObject({ status: 1 }));
  const download = told(FtpOperator.download(id, data.userData, [{ path: '/a', type: 1 }]));
  await begun;
  await FtpOperator.cancelDownload(id);
  // This is asked before the download has settled. A reply left over from the cancel would be
  // taken for the answer to the listing, and the chmod below would then get a wrong one as well.
  expect(await names(id, '/')).toEqual(['a']);
  expect(await download).toBe('cancel');
  expect(await told(FtpOperator.chmod(id, '/a', '644'))).toBe(null);
});

test('a data connection that can not be opened is asked for once more where one has worked', async () => {
  // The first listing gets the server's usual reply, the second is sent to port 1, where no
  // connection comes about. The next EPSV finds the array empty and gets the usual reply again, so
  // the second listing succeeds too.
  const ports = [undefined, '229 Entering Extended Passive Mode (|||1|)'];
  const replies = {
    get EPSV() {
      return ports.shift() as string;
    },
  };
  const { id } = await play({ replies, listings: { '/': ['-rw-r--r-- 1 ftp ftp 5 Mar 3 2019 old.txt'] } });
  expect([await names(id, '/'), await names(id, '/')]).toEqual([['old.txt'], ['old.txt']]);
  // An empty array proves that the bad port was really handed out.
  expect(ports).toEqual([]);
});

test.each([
  ['offers no encryption', 1, { AUTH: '530 Please login' }, '服务器不提供加密连接，未发送用户名和密码'],
  ['speaks no TLS on this port', 2, {}, '服务器在此端口上不使用 TLS 加密'],
  [
    'answers twice to the wish for TLS',
    1,
    { AUTH: '234 Go on\r\n234 Go on' },
    '服务器的应答与命令不符，连接已断开',
  ],
  ['wants encryption', 0, { USER: '530 Sessions must use encryption.' }, '服务器只接受加密连接'],
  ['is full', 0, { USER: '421 Too many connections.' }, '服务器暂不接受更多连接'],
  [
    'is full, and says so like a refusal',
    0,
    { USER: '530 Sorry, the maximum number of allowed clients (1) already connected' },
    '服务器暂不接受更多连接',
  ],
])('a login that fails says what is wrong where the server %s', async (_, secure, replies, why) => {
  // Started by hand, since `play` logs in by itself and would fail before anything could be
  // checked.
  const server = await startScriptedFtp({ listings: {}, replies });
  ends.push(() => server.close());
  expect(await told(agreeing(FtpOperator.connect(accessToFtp(server, { secure }))))).toContain(why);
  // Each of these logins must end before the password is sent, also where the refusal comes only
  // after the user name.
  expect(server.commands.join()).not.toContain('PASS');
});
