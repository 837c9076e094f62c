/*
 * Runs the file tools against an SSH server and, where one can be run, an FTP server, and checks
 * the files on disk as well as the answers. A tool is either called at once or looks first: the
 * look yields a prepared call that records what was found, and carrying it out fails if the file
 * has changed since. Within a test, later steps build on the files that earlier ones left, so
 * their order matters. The groups share one server each, and the tests between them start their
 * own.
 */
import {
  chmodSync,
  chownSync,
  existsSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ServerFiles } from '../../../../test/peers/agent_files';
import { callTool, lookFirst, saveServer } from '../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { type SshServer, startSshServer } from '../../../../test/peers/sshd';
import { accessToFtp, canRunFtpServer, type FtpServer, startFtpServer } from '../../../../test/peers/vsftpd';
import { newId } from '../../../common/common';
import { sha256 } from '../../../common/digest';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { addFtpConnection } from '../../ftp/connections';
import { ftpPatchTool, ftpReadTool, ftpSearchTool, ftpWriteGuardedTool } from './ftp_texts';
import { fileChmodTool, fileListTool, fileMkdirTool, fileRenameTool, ftpDeleteTool } from './remote_files';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

describe('on a host', () => {
  let server: SshServer;
  let host: AgentResourceRef;
  beforeAll(async () => {
    server = await startSshServer();
    host = saveServer(server);
  });
  afterAll(() => server.stop());

  test('folders are made, renamed and listed, and rights are set', async () => {
    const call = (tool: typeof fileListTool, args: object) => callTool(tool, { ...args }, [host]);
    const folder = join(server.home, 'so', 'many');
    // Neither `so` nor `many` exists yet. `path` is the folder that was asked for, `made` the
    // topmost one that had to be created.
    expect(await call(fileMkdirTool, { path: folder })).toEqual({
      ok: true,
      data: { path: folder, made: join(server.home, 'so') },
    });
    // Counts from 0 to 500, which makes 501 files: one more than a listing shows, so that it is
    // cut off at 500 and still gives the full total.
    for (let number = 0; number <= 500; number++) writeFileSync(join(folder, `${number}`), '');
    const listed = await call(fileListTool, { path: folder });
    // The form of `ls -l`: rights, links, owner, group, size 0, month, day, time or year, name.
    const entry = expect.stringMatching(/^-rw-r--r-- 1 \S+ \S+ 0 \w+ \d+ \S+ \d+$/);
    expect(listed).toMatchObject({ data: { entries: Array(500).fill(entry), total: 501, truncated: true } });
    const oldPath = join(folder, '0');
    const newPath = join(folder, '1');
    const { uid, gid } = statSync(folder);
    // The test wrote this file, but the server's user made the folder, and the two may differ.
    // Just a file's owner or root can set its rights, which is done below under the new name.
    chownSync(oldPath, uid, gid);
    await expect(call(fileRenameTool, { oldPath, newPath })).rejects.toThrow('新路径已存在');
    await expect(call(fileRenameTool, { oldPath, newPath: oldPath })).rejects.toThrow('新旧路径不能相同');
    // The former content of `1` is gone once it is replaced, so the answer mustn't promise a way
    // back.
    expect(await call(fileRenameTool, { oldPath, newPath, overwrite: true })).toMatchObject({
      data: { overwritten: true, canBeUndone: false },
    });
    // Three digits are reported as four. The previous mode is that of `0`, which now bears this
    // name.
    expect(await call(fileChmodTool, { path: newPath, mode: '640' })).toMatchObject({
      data: { mode: '0640', previousMode: '0644' },
    });
    expect([existsSync(oldPath), statSync(newPath).mode & 0o777]).toEqual([false, 0o640]);
    // Gives the folder the set-group-ID and sticky bits (3000) besides 700. Asking for 0775 must
    // yield 3775: the special bits of a folder outlast a mode that doesn't mention them. The mask
    // 7777 below is needed to see them.
    chmodSync(folder, 0o3700);
    await call(fileChmodTool, { path: folder, mode: '0775' });
    expect(statSync(folder).mode & 0o7777).toBe(0o3775);
    await expect(call(fileMkdirTool, { path: '/' })).rejects.toThrow('path 不能是根目录');

    // The name starts with a hyphen, so it could be mistaken for an option, and it sorts before
    // the digits. The link leads nowhere, and is listed as a link with its target.
    symlinkSync('releases/41', join(folder, '-current'));
    const [first] = ((await call(fileListTool, { path: folder })).data as { entries: string[] }).entries;
    expect(first).toMatch(/^l.* -current -> releases\/41$/);

    await expect(call(fileListTool, { path: newPath })).rejects.toThrow('这是一个文件，不是目录');

    // Paths that lead through a link are refused: the text of the path was judged and approved, not where it
    // leads.
    const link = join(server.home, 'link');
    symlinkSync(folder, link);
    const args = { oldPath: join(link, '1'), newPath: join(link, 'new') };
    // The last column is the end of the real path that the refusal must advise. `new` doesn't
    // exist, so its folder is what gets resolved. `/proc/self/root` leads to the root folder,
    // which makes the fourth `tool` path after it another way round to the same file.
    for (const [tool, asked, real] of [
      [fileMkdirTool, { path: args.newPath }, 'new'],
      [fileRenameTool, args, '1'],
      [fileRenameTool, { ...args, oldPath: newPath }, 'new'],
      [fileChmodTool, { path: link, mode: '700' }, ''],
      [fileChmodTool, { path: `/proc/self/root${newPath}`, mode: '700' }, '1'],
    ] as const)
      await expect(call(tool, asked)).rejects.toThrow(
        `请改用真实路径：${join(folder, real)}`.replace(/\/$/, ''),
      );
  });
});

test('nobody is kept out of their home unasked, wherever it lies', async () => {
  const files = await ServerFiles.start();
  const { home } = files.server;
  const before = statSync(home).mode;
  // 600 takes away the owner's right to enter the folder. 777 lets others write to it, and OpenSSH
  // by default then ignores the keys kept there.
  for (const mode of ['600', '777'])
    await expect(files.call(fileChmodTool, { path: home, mode })).rejects.toThrow('主目录');
  const renaming = { oldPath: home, newPath: `${home}-old` };
  await expect(files.call(fileRenameTool, renaming)).rejects.toThrow('主目录');
  // Compares the whole mode, to show that the refused calls changed nothing before they failed.
  expect(statSync(home).mode).toBe(before);
  // A person may have a reason to allow what is refused when nobody is asked.
  const { call } = await files.lookFirst(fileChmodTool, { path: home, mode: '700' });
  // 700 keeps the owner in and others out, so the look has nothing to report.
  expect(call.found).toEqual({});
  // 775 lets the group write. The look doesn't refuse this but records that it concerns a home,
  // and the prepared call is then carried out.
  const asked = await files.lookFirst(fileChmodTool, { path: home, mode: '775' });
  expect(asked.call.found).toEqual({ homeOf: expect.any(String) });
  expect(await files.call(fileChmodTool, asked.call)).toMatchObject({ ok: true });
  await files.stop();
});

test("unasked, nothing that does harm becomes a server's settings by its new name", async () => {
  const files = await ServerFiles.start();
  // `load_module` makes nginx load a library into its own process. As a .txt file this is mere
  // text; it takes effect under a name that the server reads as settings, so the content has to be
  // judged when the file is renamed.
  files.make('harm.txt', 'load_module /tmp/x.so;\n');
  files.make('page.txt', 'worker_processes 1;\n');
  const move = async (oldName: string, newName: string) => {
    const args = { oldPath: files.path(oldName), newPath: files.path(newName) };
    return (await files.call(fileRenameTool, args, { isUnasked: true })).ok;
  };
  await expect(move('harm.txt', 'harm.conf')).rejects.toThrow('尚未更改');
  // The new name alone is no reason to refuse: harmless settings may get it unasked.
  expect(await move('page.txt', 'page.conf')).toBe(true);
  await files.stop();
});

test('a file gets the name that was agreed to, and replaces the one that was seen', async () => {
  const files = await ServerFiles.start();
  const [oldPath, newPath] = [files.make('new.db', 'new'), files.make('shop.db', 'a shop')];
  const args = { oldPath, newPath, overwrite: true };
  const look = async () => (await files.lookFirst(fileRenameTool, args)).call;
  // The look already refuses what would fail later, so no one is asked to approve it in vain.
  const refused = files.lookFirst(fileRenameTool, { ...args, overwrite: false });
  await expect(refused).rejects.toThrow('overwrite=true');
  // With its folder missing, the new name is refused both by the look and by a direct call, and
  // each names that folder.
  const nowhere = { ...args, newPath: files.path('none/shop.db') };
  await expect(files.lookFirst(fileRenameTool, nowhere)).rejects.toThrow(files.path('none'));
  await expect(files.call(fileRenameTool, nowhere)).rejects.toThrow(files.path('none'));
  const seen = await look();
  // `new` has 3 bytes and `a shop` 6. The file to be replaced is the one reported as lost for
  // good.
  expect(seen.found).toMatchObject({ sizeBytes: 3, replacedBytes: 6, lostForGood: newPath });
  // Changes first the file to be moved, then the one to be replaced; either must stop the call.
  // Each round looks afresh, or the change from the first round would also fail the second and
  // name the wrong file.
  for (const path of [oldPath, newPath]) {
    const asked = await look();
    writeFileSync(path, 'something else');
    await expect(files.call(fileRenameTool, asked)).rejects.toThrow(path);
  }
  // A new look records the files as they are now, so the same renaming goes through.
  expect(await files.call(fileRenameTool, await look())).toMatchObject({ ok: true });
  await files.stop();
});

describe.skipIf(!canRunFtpServer)('on an FTP server', () => {
  let server: FtpServer;
  let site: AgentResourceRef;
  beforeAll(async () => {
    server = await startFtpServer();
    const fields = { ...accessToFtp(server), name: 'Site' };
    site = { kind: 'ftp', connectionId: addFtpConnection(fields, newId(), true).id };
  });
  afterAll(() => server.stop());

  const call = (tool: typeof ftpReadTool, args: object) => callTool(tool, { ...args }, [site]);

  test('texts are read and written, and nothing is replaced that the model hasn’t read', async () => {
    const path = server.write('text', 'old');
    const read = async () => (await call(ftpReadTool, { path })).data as Record<string, unknown>;
    expect(await read()).toMatchObject({ content: 'old', eof: true, sha256: sha256('old') });
    // Without `expectedSha256` a write may create a file but not replace one.
    await expect(call(ftpWriteGuardedTool, { path, content: 'new' })).rejects.toThrow('文件已存在');
    const args = { path, content: 'new', expectedSha256: sha256('old') };
    // The hash is right, so it is the content that gets refused. Writing the placeholder back
    // would put it where the secret was.
    await expect(call(ftpWriteGuardedTool, { ...args, content: 'password=[redacted]' })).rejects.toThrow();
    expect(await read()).toMatchObject({ content: 'old' });
    // What a colleague has written since the question isn't overwritten.
    const asked = await lookFirst(ftpWriteGuardedTool, args, [site]);
    expect(asked.found).toMatchObject({ files: [{ path, before: expect.any(String) }] });
    // `odd` is as long as `old`, so the size alone wouldn't give the change away.
    server.write('text', 'odd');
    await expect(call(ftpWriteGuardedTool, asked)).rejects.toThrow(path);
    expect(await read()).toMatchObject({ content: 'odd' });
    await call(ftpWriteGuardedTool, { ...args, expectedSha256: sha256('odd') });
    expect(await read()).toMatchObject({ content: 'new' });

    // One link leads to the folder that holds it, the other to the file, so both names reach
    // `text` by a detour. The hash below fits the file, which leaves the link as the reason for
    // refusing.
    symlinkSync(server.home, join(server.home, 'folder'));
    symlinkSync('text', join(server.home, 'link'));
    for (const name of ['folder/text', 'link']) {
      const leading = { path: join(server.home, name), content: 'led astray', expectedSha256: sha256('new') };
      for (const tool of [ftpReadTool, ftpWriteGuardedTool])
        await expect(call(tool, leading)).rejects.toThrow(`请改用真实路径：${path}`);
    }
    // What the program advises for a long file is possible, to the byte.
    const most = 4 * 1024 * 1024;
    // The first line takes 9,999 bytes and a line break, so the first `y` is at offset 10,000 and
    // exactly 4 MiB follow from there. Reading from 9,999 would need one byte more than that, and
    // is refused with the limit in the message.
    const long = server.write('long', `${'x'.repeat(9999)}\n${'y'.repeat(most)}`);
    const page = (offset: number) => call(ftpReadTool, { path: long, offset, limit: 1 });
    expect(await page(10_000)).toMatchObject({ data: { content: 'y' } });
    await expect(page(9999)).rejects.toThrow(String(most));
    // Nobody is asked about a file that can't be read.
    server.write('closed', '', 0);
    // FTP servers answer 550 both for a file that is missing and for one that may not be read.
    for (const [name, reason] of [
      ['link', '请改用真实路径'],
      ['none', '550'],
      ['closed', '550'],
    ] as const)
      for (const tool of [ftpReadTool, ftpSearchTool]) {
        // The one set of arguments serves both tools; `query` is there for the search.
        const asked = lookFirst(tool, { path: join(server.home, name), query: 'x' }, [site]);
        await expect(asked).rejects.toThrow(reason);
      }
    await lookFirst(ftpSearchTool, { path: server.home, query: 'x' }, [site]);
    expect(await call(ftpDeleteTool, { path })).toMatchObject({ data: { type: 'file' } });
    server.write('full/file', '');
    const full = { path: join(server.home, 'full') };
    // A folder that still holds a file is refused by the look, before anyone is asked.
    await expect(lookFirst(ftpDeleteTool, full, [site])).rejects.toThrow('目录不为空');
  });

  test('a search over FTP reads logs, also emptied ones, and names what is too long to be fetched', async () => {
    server.write('logs/app.log', `${'all is well\n'.repeat(250_000)}OutOfMemory\n`);
    server.write('logs/emptied.log', `${'\0'.repeat(200_000)}a\nOutOfMemory\n`);
    // One byte more than 4 MiB, so the file is named as not searched.
    server.write('logs/long.log', Buffer.alloc(4 * 1024 * 1024 + 1));
    const path = join(server.home, 'logs');
    const found = await call(ftpSearchTool, { path, query: 'OutOfMemory' });
    expect(found).toMatchObject({ data: { hasMore: false, notSearched: [`${path}/long.log`] } });
    const { content } = found.data as { content: string };
    // Sorted, so that the order in which the files are visited doesn't matter. The empty string
    // stems from the last line break.
    expect(content.split('\n').sort()).toEqual([
      '',
      `${path}/app.log:250001:OutOfMemory`,
      `${path}/emptied.log:2:OutOfMemory`,
    ]);
    const few = await call(ftpSearchTool, { path: `${path}/app.log`, query: 'well', maxMatches: 2 });
    expect(few).toMatchObject({ data: { hasMore: true, content: expect.stringMatching(/^(.*\n){2}$/) } });
  });

  test('words are found and changed in pages of any encoding, and in nothing else of them', async () => {
    // The pages differ in encoding. `.env` and `logo.png` contain the words too, but must not turn
    // up in the results.
    const pages = {
      'site/gbk.html': Buffer.from('3c703ed3aad2b5cab1bce43a20393c2f703e0a', 'hex'),
      'site/de/kontakt.html': Buffer.from('<p>\xd6ffnungszeiten: 9</p>\n', 'latin1'),
      'site/utf8.html': Buffer.from('\n<p>营业时间: 9</p>\n'),
      'site/.env': Buffer.from('营业时间=1'),
      'site/logo.png': Buffer.from('营业时间'),
    };
    for (const [name, bytes] of Object.entries(pages)) server.write(name, bytes);
    const at = (name: keyof typeof pages) => join(server.home, name);
    const find = async (query: string) => {
      const { data } = await call(ftpSearchTool, { path: join(server.home, 'site'), query });
      return data as Record<string, unknown>;
    };
    const { content, ...found } = await find('营业时间');
    expect(String(content).split('\n').sort()).toEqual([
      '',
      `${at('site/gbk.html')}:1:<p>营业时间: 9</p>`,
      `${at('site/utf8.html')}:2:<p>营业时间: 9</p>`,
    ]);
    // Counts the three pages. The German one was searched as well, without a match.
    expect(found).toMatchObject({ searchedFiles: 3, truncated: false });
    expect((await find('Öffnung')).content).toBe(
      `${at('site/de/kontakt.html')}:1:<p>Öffnungszeiten: 9</p>\n`,
    );
    for (const [name, word] of [
      ['site/gbk.html', '营业时间'],
      ['site/de/kontakt.html', 'Öffnungszeiten'],
      ['site/utf8.html', '营业时间'],
    ] as const) {
      const operations = [{ find: `${word}: 9`, replace: `${word}: 8` }];
      const { data } = await call(ftpPatchTool, { path: at(name), operations });
      expect(data).toMatchObject({ canBeUndone: true, operations: [{ actualCount: 1 }] });
      // In latin1 each byte is one character, so this compares the files byte by byte: nothing but
      // the 9 may have changed, and the encoding must be kept.
      const changed = pages[name].toString('latin1').replace('9', '8');
      expect(readFileSync(at(name), 'latin1')).toBe(changed);
    }
    const patch = { path: at('site/gbk.html'), operations: [{ find: '8', replace: '7' }] };
    const asked = await lookFirst(ftpPatchTool, patch, [site]);
    // The new text contains an 8 as well, so the patch would still fit. It is refused because the
    // file is no longer the one that was looked at.
    server.write('site/gbk.html', 'theirs: 8');
    await expect(call(ftpPatchTool, asked)).rejects.toThrow(at('site/gbk.html'));
    expect(readFileSync(at('site/gbk.html'), 'utf8')).toBe('theirs: 8');
    // Puts the page back as it was, with its single-byte Ö. That encoding has no “时”, and the look
    // says so instead of changing the encoding of the page.
    server.write('site/de/kontakt.html', pages['site/de/kontakt.html']);
    const missing = { path: at('site/de/kontakt.html'), operations: [{ find: 'Ö', replace: '时' }] };
    await expect(lookFirst(ftpPatchTool, missing, [site])).rejects.toThrow('没有“时”');
  });
});
