/*
 * Runs the tools that patch, write, roll back, search, read and delete files against a shared test
 * server and checks what is left on disk. Files are made and reread directly, while changes go
 * through `files.call`, so a test sees the real bytes and not only the tool's answer.
 * `files.lookFirst` plays the step before an approval: it gives what would be shown and the call
 * to run afterwards. The rules for the text of a patch are tested without the server.
 */
import { existsSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { posix } from 'node:path';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import { sha256 } from '../../../../common/digest';
import { AgentFileChangeStore } from '../../records/file_changes';
import { applyTextPatch, normalizePatchOperations } from '../../resources/text_patch';
import { fileDeleteTool } from './file_delete';
import { fileSearchTool } from './file_excerpts';
import { filePatchAtomicTool } from './file_patch';
import { fileReadTool } from './file_read';
import { fileRollbackTool } from './file_rollback';
import { fileWriteAtomicTool } from './file_write';

let files: ServerFiles;
// `files` is set only once the server has started, so it can be used inside a test but not while
// the tests are being declared.
shareServer(ServerFiles.start, (started) => {
  files = started;
});

test('a text is changed where it was asked for, with a way back', async () => {
  // The file has a byte order mark, and also holds the very mask that the model sees in place of secrets.
  const old = `\ufeff${'# 注释\r\n'.repeat(6000)}listen 80;\r\nkey [redacted]\r\npassword=hunter2\r\n`;
  // The 6000 comment lines take 10 bytes each, so the text to change lies about 60,000 bytes into
  // the file, far beyond one page of `file_read`.
  const path = files.make("a site's.conf", old);
  // The second operation works on the result of the first: `listen 80;` becomes `listen 8080;`,
  // whose ending `0;` then becomes `1;`, which leaves `listen 8081;`.
  const operations = [
    { find: 'listen 80;', replace: 'listen 8080;' },
    { find: '0;\r\n', replace: '1;\r\n', expectedCount: 1 },
  ];
  const { ok, data } = await files.call(filePatchAtomicTool, { path, operations });
  expect([ok, data.operations]).toMatchObject([true, [{ actualCount: 1 }, { actualCount: 1 }]]);
  expect(readFileSync(path, 'utf8')).toBe(old.replace('80;', '8081;'));
  const { changeId } = data.write as { changeId: string };
  expect((await files.call(fileRollbackTool, { changeId })).ok).toBe(true);
  // The whole string is compared, so a lost byte order mark or a changed line end would show up
  // here.
  expect(readFileSync(path, 'utf8')).toBe(old);
});

test('a text in an older encoding is found, read and changed in it', async () => {
  // "端口=80", "说明=中文" in GBK.
  const old = 'b6cbbfda3d38300acbb5c3f73dd6d0cec40a';
  files.makeFolder('gbk');
  const path = files.make('gbk/app.ini', Buffer.from(old, 'hex'));
  // The words must be found both when the search is given the file itself and when it is given the
  // folder around it.
  for (const place of [path, posix.dirname(path)]) {
    const { data } = await files.call(fileSearchTool, { path: place, query: '中文' });
    expect(data.content).toContain('2:说明=中文\n');
  }
  const { data } = await files.call(fileReadTool, { path });
  expect(data).toMatchObject({ content: '端口=80\n说明=中文\n', encoding: 'gb18030', eof: true });
  const patch = (replace: string) =>
    files.call(filePatchAtomicTool, { path, operations: [{ find: '80', replace }] });
  expect((await patch('81')).ok).toBe(true);
  // `3830` is "80" in hex. Only the byte of its last digit may change, which proves that the
  // Chinese text around it was not written in another encoding.
  expect(readFileSync(path).toString('hex')).toBe(old.replace('3830', '3831'));
  const expectedSha256 = sha256(readFileSync(path));
  // The call names no encoding and replaces all of the text, yet the two characters must land as
  // the GBK bytes d6d0 and cec4.
  expect((await files.call(fileWriteAtomicTool, { path, expectedSha256, content: '中文\n' })).ok).toBe(true);
  expect(readFileSync(path).toString('hex')).toBe('d6d0cec40a');
});

test('what is written tells the encoding where nothing else does, and a page that names its own keeps it', async () => {
  // "Grüße" and "Öffnung" in the encoding of Western Windows. In GBK the same bytes are Chinese text.
  const old = Buffer.from('Gr\xfc\xdfe\n\xd6ffnung: 9\n', 'latin1');
  const path = files.make('kontakt.txt', old);
  const latin = () => readFileSync(path, 'latin1');
  // "Öffnung" is in the file only if its bytes are read as Western text, so the patch can't
  // succeed under the wrong encoding.
  const operations = [{ find: 'Öffnung: 9', replace: 'Öffnung: 10' }];
  expect((await files.call(filePatchAtomicTool, { path, operations })).ok).toBe(true);
  expect(latin()).toBe('Gr\xfc\xdfe\n\xd6ffnung: 10\n');
  const expectedSha256 = sha256(readFileSync(path));
  // A whole write has no `find` to go by, and still `ü` and `ß` must each come out as a single
  // byte.
  expect((await files.call(fileWriteAtomicTool, { path, expectedSha256, content: 'Grüße!' })).ok).toBe(true);
  expect(latin()).toBe('Gr\xfc\xdfe!');
  // The page is plain ASCII until it is patched, so only its declared charset tells that `Ö` has
  // to become the one byte d6 and not the two of UTF-8.
  const page = files.make('neu.html', '<meta charset="iso-8859-1"><p>');
  const first = [{ find: '<p>', replace: '<p>Öl' }];
  expect((await files.call(filePatchAtomicTool, { path: page, operations: first })).ok).toBe(true);
  expect(readFileSync(page, 'latin1')).toMatch(/<p>\xd6l$/);
});

test('a yes to a change is to the difference that was shown, on the file that was shown', async () => {
  const path = files.make('sshd_config', 'Port 22\nPermitRootLogin no\n');
  const args = { path, operations: [{ find: 'no', replace: 'yes' }] };
  const { call, shown } = await files.lookFirst(filePatchAtomicTool, args);
  const after = 'Port 22\nPermitRootLogin yes\n';
  expect(shown).toEqual([{ path, before: readFileSync(path, 'utf8'), after }]);
  // The new text also holds `no` exactly once, so the replacement itself would still fit. What
  // stops the call is that the file is no longer the one that was shown.
  writeFileSync(path, 'Port 22\nPasswordAuthentication no\n');
  await expect(files.call(filePatchAtomicTool, call)).rejects.toThrow(`未执行任何操作：${path}`);
  await expect(files.lookFirst(filePatchAtomicTool, { ...args, operations: [] })).rejects.toThrow('不合法');
  // "Root" went away with the first version of the file, so this also shows that the look reads
  // the file afresh.
  const missing = { path, operations: [{ find: 'Root', replace: 'root' }] };
  await expect(files.lookFirst(filePatchAtomicTool, missing)).rejects.toThrow('未找到 "Root"');

  const again = await files.lookFirst(filePatchAtomicTool, args);
  const { data } = await files.call(filePatchAtomicTool, again.call);
  const { changeId } = data.write as { changeId: string };
  // The look at a rollback shows the same difference the other way round: what the patch wrote
  // comes first, the restored text second.
  expect((await files.lookFirst(fileRollbackTool, { changeId })).shown).toEqual([
    { path, before: 'Port 22\nPasswordAuthentication yes\n', after: 'Port 22\nPasswordAuthentication no\n' },
  ]);
});

test('a file is left alone where the change is doubtful', async () => {
  const path = files.make('secret.conf', 'x x\npassword=a\n');
  const patch = (find: string, replace: string) =>
    files.call(filePatchAtomicTool, { path, operations: [{ find, replace }] });
  // A refused change must not leave a record behind, so the number of records is taken here and
  // compared at the end.
  const before = new AgentFileChangeStore().list().length;
  await expect(patch('x', 'y')).rejects.toThrow('"x" 出现 2 次（第 1 行）');
  await expect(patch('x x', 'key=[redacted]')).rejects.toThrow('写入内容含有遮盖标记');
  writeFileSync(path, Buffer.from('x\xff\x81', 'latin1'));
  await expect(patch('x', 'y')).rejects.toThrow('远程文件不是文本');
  // One `x` and 1,048,576 letters are one byte too many. The `x` occurs once, so the size is the
  // only ground for the refusal.
  writeFileSync(path, `x${'a'.repeat(1024 * 1024)}`);
  await expect(patch('x', 'y')).rejects.toThrow('file exceeds 1048576 bytes');
  expect(new AgentFileChangeStore().list()).toHaveLength(before);
});

test('operations are checked, and follow each other', () => {
  for (const [operations, refusal] of [
    [[], 'operations 不合法'],
    [['a'], 'operations[0] 不合法'],
    [[{ find: '', replace: '' }], 'operations[0].find 不合法或过长'],
    [[{ find: 'a', replace: 'b'.repeat(32_769) }], 'operations[0].replace 不合法或过长'],
    [[{ find: 'a', replace: '', expectedCount: '1' }], 'operations[0].expectedCount 不合法'],
  ] as const)
    expect(() => normalizePatchOperations(operations)).toThrow(refusal);
  const patch = (text: string, ...pairs: [find: string, replace: string][]) =>
    applyTextPatch(text, normalizePatchOperations(pairs.map(([find, replace]) => ({ find, replace }))))
      .content;
  // `$&` stands for the match in a replacement string of JavaScript but must stay plain text here:
  // `a$&` becomes `$&b$&`, and then `$&c`.
  expect(patch('a$&', ['a', '$&b'], ['b$&', 'c'])).toBe('$&c');
  // A `\n` in `find` also matches `\r\n`, and the line ends that are inserted follow those of the
  // file.
  expect(patch('a\r\nb\r\nc', ['a\nb', 'd\ne'], ['c', 'f\ng'])).toBe('d\r\ne\r\nf\r\ng');
  // With mixed line ends, the replaced place keeps its own `\r\n`, and the `\n` ahead of it is not
  // touched.
  expect(patch('a\nb\r\nc', ['b\nc', 'd\ne'])).toBe('a\nd\r\ne');
  // A `\r\n` that is asked for literally can still be turned into `\n`.
  expect(patch('a\r\nb', ['\r\n', '\n'])).toBe('a\nb');
  // The text goes from `ab` to `bb` and back to `ab`, so it is the end result that is compared,
  // not the single steps.
  expect(() => patch('ab', ['a', 'b'], ['bb', 'ab'])).toThrow('内容没有变化');
  // The limit counts bytes: 1,000,000 letters and 30,000 characters of three bytes make 1,090,000,
  // though there are only 1,030,000 characters.
  expect(() => patch(`${'a'.repeat(1_000_000)}b`, ['b', '界'.repeat(30_000)])).toThrow(
    '修改后的文件超过 1048576 字节',
  );
});

test('one file or empty folder is deleted, never what a link leads to or a folder holds', async () => {
  const full = files.makeFolder('full');
  // The name would be taken for an option or expanded by a careless shell command. Mode 0444 must
  // not matter, as Linux asks for write access to the folder when a file is removed.
  const path = files.make("full/-it's *", 'text', 0o444);
  const empty = files.makeFolder('empty');
  symlinkSync(full, files.path('link'));
  const remove = (name: string) => files.call(fileDeleteTool, { path: name });
  for (const [name, exitCode, error] of [
    [files.path('link'), 65, '不删除符号链接'],
    [`${files.path('link')}/-it's *`, 65, '路径经过符号链接'],
    [files.path('none'), 66, '路径不存在'],
    [full, 1, 'Directory not empty'],
  ] as const)
    expect(await remove(name)).toMatchObject({
      ok: false,
      error: expect.stringContaining(error),
      data: { execution: { exitCode } },
    });
  await expect(files.lookFirst(fileDeleteTool, { path: full })).rejects.toThrow('目录不为空');
  const other = files.make('other', 'a');
  const { call } = await files.lookFirst(fileDeleteTool, { path: other });
  expect(call.found).toMatchObject({ sizeBytes: 1, modifiedAt: expect.stringContaining('T') });
  // The size goes from the 1 byte that was seen to 4, so the approved call no longer fits the
  // file.
  writeFileSync(other, 'more');
  expect(await files.call(fileDeleteTool, call)).toMatchObject({
    ok: false,
    error: expect.stringContaining(`未执行任何操作：${other}`),
  });
  const again = await files.lookFirst(fileDeleteTool, { path: other });
  expect([await files.call(fileDeleteTool, again.call), existsSync(other)]).toMatchObject([
    { ok: true },
    false,
  ]);
  // The order counts: `full` can be deleted only after the file in it is gone. In each pair the
  // deletion is awaited before `existsSync` looks.
  for (const name of [path, full, empty])
    expect([await remove(name), existsSync(name)]).toMatchObject([
      { ok: true, data: { canBeUndone: false } },
      false,
    ]);
  for (const name of ['relative', `/${'a'.repeat(900)}`])
    await expect(remove(name)).rejects.toThrow('path 不合法');
  for (const name of ['/', '/tmp/../etc/passwd'])
    await expect(remove(name)).rejects.toThrow('path 必须是非根规范绝对路径');
});
