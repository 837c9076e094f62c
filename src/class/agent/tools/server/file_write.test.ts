/*
 * Runs the write and rollback tools on started servers and looks at each outcome from several
 * sides: the tool's answer, the file as `node:fs` sees it, and the status of the newest change
 * record. The first block runs for three kinds of user, with a fresh folder and file before each
 * test; the later tests use the ordinary server. A write gives a `changeId`, which a rollback
 * takes. `replaceCommand` puts a short script in place of a program such as `nginx`, and the
 * function it returns puts the program back.
 */
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { addToAccessList, attributesOf } from '../../../../../test/peers/extended_attributes';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { until } from '../../../../../test/peers/until';
import { requireHandle } from '../../../../common/common';
import { AgentFileChange } from '../../../../entity/agent_file_change';
import { Terminal } from '../../../../entity/terminal';
import { updateRow } from '../../../database/rows';
import { shellWord } from '../../../server/shell_word';
import { agentDatabase } from '../../records/database';
import { AgentFileChangeStore } from '../../records/file_changes';
import { fileRollbackTool } from './file_rollback';
import { fileWriteAtomicTool } from './file_write';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

let handles: Handles;
let server: ServerFiles;
let smallServer: ServerFiles;
beforeAll(async () => {
  handles = openHandles();
  [server, smallServer] = await Promise.all([ServerFiles.start(), ServerFiles.startSmall()]);
});
afterAll(async () => {
  // The servers are stopped while the handles are still open, the reverse of the order in which
  // they were set up.
  await Promise.all([server.stop(), smallServer.stop()]);
  handles.close();
});

const OLD = 'events {}\n';
/**
 * Holds what a shell or `echo` would change: substitutions, quotes and a backslash before an `n`.
 * Reading back the same text proves that it arrived unaltered.
 */
const NEW = "$(id) `id` 'quoted' \\n 新\n";
const lastStatus = () => new AgentFileChangeStore().list({ limit: 1 })[0]?.status;

// The servers are given as functions because this table is read before `beforeAll` has started
// them.
describe.each([
  ['an ordinary user', () => server],
  ['root', () => server.asRoot],
  ['a user of a small server', () => smallServer],
])('as %s', (who, filesOf) => {
  let files: ServerFiles;
  let folder: string;
  let path: string;
  // Numbers the folders, so that each test has one of its own and can count what is left in it.
  let tests = 0;
  beforeEach(() => {
    files = filesOf();
    tests += 1;
    folder = files.makeFolder(`${who} ${tests}`);
    path = files.make(`${who} ${tests}/it's $(id).conf`, OLD, 0o640);
    // The small server has no access lists.
    if (files !== smallServer) addToAccessList(path);
  });

  // Later fields win, so a test can pass another digest, text or validator while the rest stays a
  // valid replacement of `OLD`.
  const write = (fields: object = {}) =>
    files.call(fileWriteAtomicTool, { path, expectedSha256: sha256(OLD), content: NEW, ...fields });
  const rollBack = (changeId: unknown) => files.call(fileRollbackTool, { changeId });
  const text = () => readFileSync(path, 'utf8');
  const rights = () => {
    const { mode, uid, gid } = statSync(path);
    return { mode, uid, gid, attributes: attributesOf(path) };
  };

  test('a text is replaced, and taken back', async () => {
    // The inode shows how the file was written: writing into it keeps the number, while moving a
    // new file over it would change it and cut off the second name.
    const old = { ...rights(), inode: statSync(path).ino };
    // A second name for the same file, as a container has it into which only this file is mounted.
    const other = `${path} too`;
    linkSync(path, other);
    const { ok, data } = await write();
    expect({ ok, ...data }).toMatchObject({ ok: true, path, status: 'applied', originalSha256: sha256(OLD) });
    expect([text(), lastStatus()]).toEqual([NEW, 'applied']);
    expect([readFileSync(other, 'utf8'), { ...rights(), inode: statSync(path).ino }]).toEqual([NEW, old]);
    const backup = String(data.backupPath);
    // The two entries are the file and its second name. The backup lies elsewhere, so a program
    // that loads whole folders of settings won't find it there.
    expect([readdirSync(folder).length, readFileSync(backup, 'utf8')]).toEqual([2, OLD]);
    // The old text may be confidential, so the backup and its folder are open to their owner
    // alone, whatever the file's own mode is.
    expect([backup, dirname(backup)].map((one) => statSync(one).mode & 0o777)).toEqual([0o600, 0o700]);

    expect(await rollBack(data.changeId)).toMatchObject({ ok: true, data: { restoredSha256: sha256(OLD) } });
    expect([text(), lastStatus()]).toEqual([OLD, 'rolled_back']);
    expect({ ...rights(), inode: statSync(path).ino }).toEqual(old);
    expect(readdirSync(folder)).toHaveLength(2);
    // A change can be taken back once. A second attempt throws instead of returning a failed
    // result.
    await expect(rollBack(data.changeId)).rejects.toThrow('这次更改已恢复');

    // With the last backup its folder is deleted. Root's folder may hold others.
    if (who !== 'root') expect(existsSync(dirname(backup))).toBe(false);

    // Backups that are too old to be needed are deleted.
    await write();
    // The write just before has made the backup folder anew, so an old file can be planted in it.
    const forgotten = `${dirname(backup)}/${tests}`;
    writeFileSync(forgotten, OLD);
    const longAgo = new Date(Date.now() - 200 * 86_400_000);
    utimesSync(forgotten, longAgo, longAgo);
    // The file holds `NEW` at this point, hence the other digest. This write clears out the file
    // of 200 days ago but keeps the backup it has just made.
    const next = await write({ expectedSha256: sha256(NEW), content: OLD });
    expect([existsSync(forgotten), existsSync(String(next.data.backupPath))]).toEqual([false, true]);
  });

  test('a new file is made only where there is none, and goes again with its change', async () => {
    const made = `${folder}/job`;
    // No `expectedSha256` is given, which makes this a request for a new file.
    const make = (fields: object = {}) =>
      files.call(fileWriteAtomicTool, { path: made, content: NEW, ...fields });
    const { ok, data } = await make();
    expect([ok, readFileSync(made, 'utf8'), statSync(made).mode & 0o777]).toEqual([true, NEW, 0o644]);
    expect((await make()).error).toContain('文件已存在');
    // Missing parent folders are not made along the way.
    expect((await make({ path: `${folder}/no/job` })).error).toContain('上级文件夹不存在');
    // Taking back a new file deletes it, which also frees the name for the next case.
    expect(await rollBack(data.changeId)).toMatchObject({ ok: true });
    const mend = files.replaceCommand('nginx', 'exit 1');
    // A new file has no old text to return to, so a failed check removes it. The one entry counted
    // below is the file from `beforeEach`.
    expect(await make({ validator: 'nginx' })).toMatchObject({ ok: false, data: { status: 'rolled_back' } });
    mend();
    expect(readdirSync(folder)).toHaveLength(1);
  });

  test('a text that its program refuses leaves no trace', async () => {
    const old = { ...rights(), inode: statSync(path).ino };
    // The check prints more than is kept. If it were cut short, its exit code would be lost.
    const mend = files.replaceCommand('nginx', 'echo 行; yes | head -n 50000; exit 1');
    const { ok, error, data } = await write({ validator: 'nginx' });
    mend();
    // The first 20 characters are the 15 of the message and the first 5 of the check's output,
    // `行`, a break, `y`, a break and `y`.
    expect([ok, error?.slice(0, 20), data.validationCode]).toEqual([
      false,
      '配置验证失败，文件已自动回滚：行\ny\ny',
      1,
    ]);
    // The beginning of the output is kept, at least 11,983 characters of it: 2 for the first line,
    // 5,990 times 2, and the last `y`.
    expect(data.validationOutput).toMatch(/^行\n(y\n){5990,}y$/);
    // One entry means that neither a backup nor a temporary file stays beside the file.
    expect([text(), readdirSync(folder).length, lastStatus()]).toEqual([
      OLD,
      1,
      'rolled_back_validation_failed',
    ]);
    expect({ ...rights(), inode: statSync(path).ino }).toEqual(old);
  });

  test('what somebody else has changed meanwhile stays', async () => {
    const { data } = await write();
    // The digest now differs from that of the text that was written, so restoring would destroy
    // somebody's later addition.
    appendFileSync(path, 'more');
    expect(await rollBack(data.changeId)).toMatchObject({
      ok: false,
      error: '当前文件已发生后续变化，拒绝回滚\n',
    });
    expect([text(), lastStatus()]).toEqual([`${NEW}more`, 'rollback_failed']);

    // The request still names the digest of `OLD`. Exit code 75 lies between 65 and 77, the range
    // that means the file was not touched, so the record says `failed` and not `unknown`.
    expect(await write()).toMatchObject({
      ok: false,
      error: '原文件摘要与预期不一致\n',
      data: { execution: { exitCode: 75 } },
    });
    expect([text(), lastStatus()]).toEqual([`${NEW}more`, 'failed']);

    // This check changes the file itself before it fails. The script then finds a text that is not
    // the one it wrote, and leaves it instead of rolling back.
    const mend = files.replaceCommand('nginx', `echo late >>${shellWord(path)}; exit 1`);
    const late = await write({ expectedSha256: sha256(`${NEW}more`), content: 'new\n', validator: 'nginx' });
    mend();
    // The check has printed nothing, so the message ends with its exit code, 1.
    expect(late).toMatchObject({ ok: false, error: '配置验证失败且自动回滚失败：1' });
    expect([text(), lastStatus()]).toEqual(['new\nlate\n', 'rollback_failed']);
  });
});

test('an old text that an earlier version has left beside its file is found, too', async () => {
  const path = server.make('early.conf', OLD);
  const args = { path, expectedSha256: sha256(OLD), content: NEW };
  const { data } = await server.call(fileWriteAtomicTool, args);
  const changeId = String(data.changeId);
  const backupPath = `${path}.kvagent-backup-${changeId}`;
  // Moves the backup and corrects the record to match, because the rollback goes by the recorded
  // path. Afterwards the backup must be gone from there as well.
  renameSync(String(data.backupPath), backupPath);
  updateRow(agentDatabase(), AgentFileChange, changeId, { backupPath });
  expect(await server.call(fileRollbackTool, { changeId })).toMatchObject({ ok: true });
  expect([readFileSync(path, 'utf8'), existsSync(backupPath)]).toEqual([OLD, false]);
});

test('a file is only restored on the machine on which it was changed', async () => {
  const path = server.make('moved.conf', OLD);
  const { data } = await server.call(fileWriteAtomicTool, {
    path,
    expectedSha256: sha256(OLD),
    content: NEW,
  });
  const id = server.host.kind === 'terminal' ? server.host.connectionId : '';
  // Changes the host in the saved connection and nothing else, which is enough for the recorded
  // machine to differ from the present one.
  const lead = (host: string) => updateRow(requireHandle('dataSource'), Terminal, id, { host });
  lead('localhost');
  const rollBack = () => server.call(fileRollbackTool, { changeId: data.changeId });
  await expect(rollBack()).rejects.toThrow('该文件是在另一台机器上修改的');
  // With the former host back, the same change can be restored, so the refusal has not used it up.
  lead(server.server.host);
  expect(await rollBack()).toMatchObject({ ok: true });
});

test('a file that nobody may write into is replaced by one with its label, or stays', async () => {
  // With mode 0440 its owner can't write into it, so another file has to take its place, and that
  // one needs the same mode and label.
  const path = server.make('labelled.conf', OLD, 0o440);
  const args = { path, expectedSha256: sha256(OLD), content: NEW };
  const mends = [
    server.replaceCommand('selinuxenabled', 'true'),
    server.replaceCommand('chcon', 'echo "$1" >&2; exit 1'),
  ];
  const { data } = await server.call(fileWriteAtomicTool, args);
  expect(data.execution).toMatchObject({
    exitCode: 1,
    stderr: `--reference=${path}\n`,
  });
  expect(readFileSync(path, 'utf8')).toBe(OLD);
  for (const mend of mends) mend();
  expect(await server.call(fileWriteAtomicTool, args)).toMatchObject({ ok: true });
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual([NEW, 0o440]);
});

test('a file that a program reads with its settings is checked unasked, and one that was refused before can be mended', async () => {
  const path = server.make('included.conf', OLD);
  const mends = [
    server.replaceCommand('find', `case "$*" in *sshd_config*) echo '${server.path('*.conf')}' ;; esac`),
    server.replaceCommand('sshd', `! grep -n mistake '${path}'`),
  ];
  const write = async (before: string, content: string) =>
    server.call(fileWriteAtomicTool, { path, expectedSha256: sha256(before), content });
  expect(await write(OLD, 'mistake\n')).toMatchObject({
    error: '配置验证失败，文件已自动回滚：1:mistake',
    data: { validator: 'sshd', status: 'rolled_back' },
  });
  // Now the file is already refused before the write. Rolling back would bring no valid settings
  // either, so a text that mends one of two mistakes is kept, with a warning.
  server.make('included.conf', 'mistake\nmistake\n');
  expect(await write('mistake\nmistake\n', 'right\nmistake\n')).toMatchObject({
    ok: true,
    data: { validationOutput: '2:mistake', warning: expect.stringContaining('新内容已保留') },
  });
  expect(readFileSync(path, 'utf8')).toBe('right\nmistake\n');
  // A failure for lack of rights says nothing about the settings. The text is kept here too, but
  // the warning says that they could not be checked.
  server.replaceCommand('sshd', 'echo "open() failed (13: Permission denied)"; exit 1');
  expect(await write('right\nmistake\n', OLD)).toMatchObject({
    ok: true,
    data: { warning: expect.stringContaining('配置未能检查') },
  });
  for (const mend of mends) mend();
});

test('a write of which nobody hears any more comes to its end, and is unknown until somebody looks', async () => {
  const path = server.make('cut.conf', OLD);
  // Climbs from its own process to the nearest parent named `sshd` and kills it, which ends the
  // connection in the middle of the check. `checked` is made after that, so its existence proves
  // that the script has outlived the connection.
  const endConnection = `pid=$$
until ps -o comm= -p $pid | grep -q ^sshd; do pid=$(($(ps -o ppid= -p $pid))); done
kill -KILL $pid; touch ${shellWord(server.path('checked'))}`;
  const mend = server.replaceCommand('nginx', endConnection);
  const args = { path, expectedSha256: sha256(OLD), content: NEW, validator: 'nginx' };
  const { ok, error, data } = await server.call(fileWriteAtomicTool, args);
  expect([ok, error, lastStatus()]).toEqual([false, '无法确认服务器上的命令是否已结束', 'unknown']);
  await until(() => expect(existsSync(server.path('checked'))).toBe(true));
  mend();
  expect(readFileSync(path, 'utf8')).toBe(NEW);
  // The rollback compares the file with the recorded digest and finds the written text, which
  // settles what was unknown.
  expect(await server.call(fileRollbackTool, { changeId: data.changeId })).toMatchObject({ ok: true });
  expect([readFileSync(path, 'utf8'), lastStatus()]).toEqual([OLD, 'rolled_back']);
});

test('unasked, a new text keeps the lines with programs that stand there, and brings none', async () => {
  const old = 'ErrorLog "|/usr/bin/rotatelogs /var/log/shop 86400"\n';
  const path = server.make('logs.conf', old);
  const write = (content: string) =>
    server.call(fileWriteAtomicTool, { path, expectedSha256: sha256(old), content }, { isUnasked: true });
  // The old text has a piped program too, but it was there before. The added line brings a new
  // one, and that is what holds the write back.
  await expect(write(`${old}CustomLog "|/bin/sh -c evil" combined\n`)).rejects.toThrow('尚未更改');
  expect(await write(`${old}LogLevel warn\n`)).toMatchObject({ ok: true });
});

test('unasked, no web server is made to show a folder that holds what is secret', async () => {
  server.makeFolder('shop');
  server.makeFolder('shop/pages');
  // Lies directly in `shop` and not in `shop/pages`, so just one of the two folders would show it.
  server.make('shop/.env');
  const show = async (folder: string) => {
    const content = `server { root ${server.path(folder)}; }`;
    // The slash is replaced so that the settings file lies beside the folders: `shop/pages` gives
    // `shop_pages.conf`.
    const path = server.path(`${folder.replace('/', '_')}.conf`);
    return (await server.call(fileWriteAtomicTool, { path, content }, { isUnasked: true })).ok;
  };
  expect(await show('shop/pages')).toBe(true);
  await expect(show('shop')).rejects.toThrow('尚未更改');
});

test('what is given is checked before anything is written down', async () => {
  const given = { path: '/a', expectedSha256: sha256(OLD), content: NEW };
  // Each case spoils one field of a valid request. The size is counted in bytes: 349,526
  // characters of 3 bytes are 1,048,578, two more than allowed, although there are far fewer
  // characters than that.
  for (const [fields, refusal] of [
    [{ path: 'a' }, '文件路径必须是绝对路径'],
    [{ path: `/${'a'.repeat(900)}` }, '文件路径不合法'],
    [{ expectedSha256: 'bad' }, 'expectedSha256必须是 SHA-256'],
    [{ content: undefined }, '写入内容必须是 UTF-8 文本'],
    [{ content: 'half a \ud83d' }, '写入内容必须是 UTF-8 文本'],
    [{ content: 'a\0' }, '写入内容不能包含二进制 NUL 字节'],
    // The model has read a file with a secret in it and writes the mask back.
    [{ content: 'password=[redacted]' }, '写入内容含有遮盖标记'],
    [{ content: '界'.repeat(349_526) }, '写入内容不能超过 1048576 字节'],
    [{ validator: 'shell' }, '文件验证器不受支持'],
  ] as const)
    await expect(server.call(fileWriteAtomicTool, { ...given, ...fields })).rejects.toThrow(refusal);
  await expect(server.call(fileRollbackTool, { changeId: 'bad id' })).rejects.toThrow('文件变更 ID 不合法');
});
