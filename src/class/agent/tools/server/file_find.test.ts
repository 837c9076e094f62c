/*
 * Runs the find tool on a shared server with names that are hard to quote, folders that can't be
 * entered and links. The first test covers matching, limits and errors, the second what the tool
 * says about folders it hasn't entered. The second also follows one file with a name in an older
 * encoding through find, search and read, since a path that one tool gives must open the file in
 * the next.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { shareServer } from '../../../../../test/peers/shared_server';
import { fileSearchTool } from './file_excerpts';
import { fileFindTool, type parseDirectorySearchOutput } from './file_find';
import { fileReadTool } from './file_read';

let files: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  files = started;
});

test('names are found by a part of them, as far as the server lets anybody look', async () => {
  const path = files.makeFolder('a folder');
  // `locked` comes first because `slice(1)` below leaves it out when the files are made.
  const inFolder = ['locked', 'two\nlines', 'a\\b', 'Ab$(id)', '名'].map((name) => `a folder/${name}`);
  files.makeFolder('a folder/locked', 0);
  for (const name of inFolder.slice(1)) files.make(name, 'text');
  symlinkSync(path, files.path('link'));
  // A failed call has no entries, and `names` is then undefined.
  const find = async (args: object) => {
    const { ok, data } = await files.call(fileFindTool, { path, ...args });
    const entries = data.entries as ReturnType<typeof parseDirectorySearchOutput>['entries'];
    return { ok, data, names: entries?.map(({ relativePath }) => relativePath).sort() };
  };
  const all = ['Ab$(id)', 'a\\b', 'locked', 'two\nlines', '名'];
  expect(await find({})).toMatchObject({
    ok: true,
    names: all,
    data: { hasMore: false, incomplete: expect.stringContaining('asRoot') },
  });
  // A link given as the path itself is followed, and the names stay relative to the folder.
  expect((await find({ path: files.path('link') })).names).toEqual(all);
  // Case doesn't matter, but the backslash does: unescaped, it would vanish from the pattern and
  // "a\b" would not be found.
  expect((await find({ query: 'a\\B' })).names).toEqual(['a\\b']);
  expect((await find({ query: 'b$(' })).names).toEqual(['Ab$(id)']);
  expect((await find({ query: '名', maxDepth: '1' })).data.entries).toMatchObject([
    { type: 'f', sizeBytes: 4 },
  ]);
  // Which two of the five come first isn't fixed, so just their number is checked.
  expect(await find({ limit: 2 })).toMatchObject({ names: { length: 2 }, data: { hasMore: true } });
  expect(await find({ path: files.path('a folder/locked') })).toMatchObject({
    ok: false,
    data: { exitCode: 77 },
  });
  expect(await find({ path: files.path('none') })).toMatchObject({ ok: false, data: { exitCode: 66 } });
  const onFile = await files.call(fileFindTool, { path: files.path('a folder/名') });
  expect(onFile.error).toBe('这是一个文件，不是目录\n');

  // The `find` of BusyBox replaces the usual one here, and the error must name the lacking option.
  const mend = files.replaceCommand('find', 'exec busybox find "$@"');
  expect(await files.call(fileFindTool, { path })).toMatchObject({
    error: '远程主机的 find 命令不支持 -printf\n',
  });
  mend();
  await expect(find({ query: '*.key' })).rejects.toThrow('目录搜索文本不合法');
  await expect(find({ maxDepth: 11 })).rejects.toThrow('maxDepth必须是 1 到 10 之间的整数');
});

test('a find says which folders it has not entered, and finds names from older systems', async () => {
  const path = files.makeFolder('deep');
  for (const name of ['deep/a', 'deep/a/b', 'deep/a/b/c', 'deep/a/empty', 'deep/a/b/c/d'])
    files.makeFolder(name);
  const find = async (args: object) => (await files.call(fileFindTool, { path, ...args })).data;
  // The default depth is 3, where `a/b/c` is listed but not entered, though it holds `d`. With a
  // depth of 2 this is true of `a/b`, while `a/empty` on the same level has nothing to miss.
  expect(await find({ query: 'd' })).toMatchObject({ entries: [], notSearched: [`${path}/a/b/c`] });
  expect(await find({ query: 'd', maxDepth: 2 })).toMatchObject({ notSearched: [`${path}/a/b`] });
  const whole = await find({ query: 'd', maxDepth: 4 });
  expect(whole).toMatchObject({ entries: [{ relativePath: 'a/b/c/d' }] });
  expect(whole).not.toHaveProperty('notSearched');
  // This link leads out of the searched folder and is named. The next one leads to `a/b`, which is
  // searched anyway.
  symlinkSync(files.makeFolder('release 41'), `${path}/a/current`);
  symlinkSync('a/b', `${path}/inside`);
  expect(await find({ query: 'd', maxDepth: 4 })).toMatchObject({ notSearched: [`${path}/a/current`] });

  // A file "配置.ini" and its text, both in GBK.
  const old = Buffer.concat([Buffer.from(`${path}/`), Buffer.from('c5e4d6c32e696e69', 'hex')]);
  // The path is a buffer because a string would be encoded as UTF-8 and give another name.
  writeFileSync(old, Buffer.from('b6cbbfda3d3830', 'hex'));
  const { entries } = (await find({ query: '配置' })) as { entries: { relativePath: string }[] };
  expect(entries).toHaveLength(1);
  const found = await files.call(fileSearchTool, { path, query: '端口' });
  const [line = ''] = String(found.data.content).split('\n');
  // Both tools must write the undecodable name in the same way.
  expect(line).toBe(`${path}/${entries[0]?.relativePath}:1:端口=80`);
  // The model gives the path back in JSON.
  const args = JSON.parse(JSON.stringify({ path: line.split(':')[0] }));
  expect(await files.call(fileReadTool, args)).toMatchObject({ ok: true, data: { content: '端口=80' } });
});
