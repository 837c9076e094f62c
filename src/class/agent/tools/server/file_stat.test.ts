/*
 * Calls the file tools on two kinds of server and compares their answers with files that the test
 * itself makes through `node:fs`. Each kind of server is started once for its block, so the tests
 * in it share one set of files and must not use the same names. The handles are opened before the
 * first server starts and closed after the last has stopped. Cases that need a user apart from
 * root depend on `canHaveOwnUser`.
 */
import { createHash } from 'node:crypto';
import { symlinkSync, truncateSync } from 'node:fs';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { canHaveOwnUser, ownUser } from '../../../../../test/peers/own_users';
import { sshCommandLookupTool } from './command_lookup';
import { fileSearchTool, fileTailTool } from './file_excerpts';
import { fileChecksumTool, fileCountTool } from './file_figures';
import { fileReadTool } from './file_read';
import { fileStatTool } from './file_stat';

let handles: Handles;
beforeAll(() => {
  handles = openHandles();
});
afterAll(() => handles.close());

/**
 * Quotes, a backslash, spaces, a command substitution and a star would be split or replaced by a
 * shell if the path were put into a command without quoting.
 */
const ODD_NAME = '-it\'s "odd" \\\' $(id) 名 *';
const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');

describe.each([
  ['a usual server', () => ServerFiles.start()],
  ['one with BusyBox', () => ServerFiles.startSmall()],
])('on %s', (_, start) => {
  let files: ServerFiles;
  beforeAll(async () => {
    files = await start();
  });
  afterAll(() => files.stop());

  test('a file is described and looked into, whatever its name', async () => {
    // Without a line break at the end, the second line shows how each tool treats an unfinished
    // last line.
    const text = '第一行\n第二行';
    const path = files.make(ODD_NAME, text, 0o640);
    const call = async (tool: typeof fileStatTool, args = {}) => {
      const { ok, data, error } = await files.call(tool, { path, ...args });
      expect([ok, error]).toEqual([true, undefined]);
      return data;
    };
    expect(await call(fileStatTool)).toMatchObject({
      path,
      type: 'regular file',
      isRegularFile: true,
      permissions: { octal: '640', symbolic: '-rw-r-----' },
      ...(canHaveOwnUser && { owner: { name: ownUser.name, id: ownUser.id } }),
      sizeBytes: Buffer.byteLength(text),
      hashStatus: 'computed',
      sha256: sha256(text),
    });
    // Line breaks are counted, so two lines with one break give 1. The bytes are 6 characters of 3
    // bytes and the break, 19 together.
    expect(await call(fileCountTool)).toMatchObject({ lines: 1, bytes: Buffer.byteLength(text) });
    expect(await call(fileChecksumTool)).toMatchObject({ algorithm: 'sha256', checksum: sha256(text) });
    expect(await call(fileReadTool)).toMatchObject({ content: text });
    expect(await call(fileTailTool, { lines: 1 })).toMatchObject({ content: '第二行' });
    expect(await call(fileSearchTool, { query: '第二' })).toMatchObject({ content: '2:第二行\n' });
  });

  test('whatever has a name is described, and nothing else', async () => {
    const stat = (name: string, as = files) => as.call(fileStatTool, { path: files.path(name) });
    // With mode 0 the file can still be described, but its owner can't read it, so the digest is
    // `unavailable` while the call succeeds.
    files.make('empty', '', 0);
    // One byte above the limit: the script compares with `-gt`, so a file of exactly 8 MiB would
    // still get its digest.
    truncateSync(files.make('large'), 8 * 1024 * 1024 + 1);
    files.makeFolder('folder', 0o1777);
    files.makeFolder('locked', 0);
    // The target doesn't exist, so the script finds this name by `-L` and not by `-e`. The size of
    // a link is the length of its target, here 8.
    symlinkSync('/nowhere', files.path('link'));
    for (const [name, data] of [
      [
        'empty',
        { isRegularFile: true, permissions: { octal: '000' }, hashStatus: 'unavailable', sha256: null },
      ],
      ['large', { hashStatus: 'skipped_too_large', sha256: null }],
      ['folder', { type: 'directory', permissions: { octal: '1777' }, hashStatus: 'skipped_non_regular' }],
      ['link', { isSymbolicLink: true, isRegularFile: false, sizeBytes: 8, link: '/nowhere' }],
    ] as const)
      expect([name, await stat(name)]).toMatchObject([name, { ok: true, data }]);
    expect(await stat('none')).toMatchObject({ error: '文件不存在\n', data: { exitCode: 66 } });
    // A folder with mode 0 can't be entered, so whether the file exists is unknown. That has to be
    // told apart from a missing file, hence 77 and not 66.
    expect(await stat('locked/file')).toMatchObject({
      error: expect.stringContaining('没有权限访问该路径'),
      data: { exitCode: 77 },
    });
    // What follows compares the user with root, for whom mode 0 is no hindrance: the empty file
    // gets a digest, and the path in the locked folder is now known to be missing.
    if (!canHaveOwnUser) return;
    expect(await stat('empty', files.asRoot)).toMatchObject({
      data: { hashStatus: 'computed', sha256: sha256('') },
    });
    expect(await stat('locked/file', files.asRoot)).toMatchObject({ error: '文件不存在\n' });
  });

  test('a command is looked up', async () => {
    const lookUp = async (command: string) => (await files.call(sshCommandLookupTool, { command })).data;
    expect(await lookUp('stat')).toMatchObject({
      found: true,
      resolved: expect.stringMatching(/^\/.*\/stat$/),
    });
    expect(await lookUp('no-such.command')).toMatchObject({ found: false, resolved: null });
    await expect(lookUp('id; whoami')).rejects.toThrow('命令名称不合法');
  });
});
