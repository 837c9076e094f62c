/*
 * Runs the search and tail tools on a server that most of these tests share, with files that each
 * test makes for itself. The tests compare whole found lines, with their paths and line numbers,
 * and check what the tools say about places they haven't read. A test that replaces a command or
 * mounts a disk has to undo this at its end, because later tests meet the same server. The last
 * test needs no server, as bad arguments are refused while the command is being built.
 */
import { symlinkSync, truncateSync } from 'node:fs';
import { expect, test } from 'vitest';
import { ServerFiles } from '../../../../../test/peers/agent_files';
import { canHaveOwnUser } from '../../../../../test/peers/own_users';
import { shareServer } from '../../../../../test/peers/shared_server';
import { buildFileHeadCommand, buildFileSearchCommand, fileSearchTool, fileTailTool } from './file_excerpts';
import { terminalExecTool } from './terminal';

let files: ServerFiles;
shareServer(ServerFiles.start, (started) => {
  files = started;
});

test('a search finds a text to the letter, and says when it has found nothing', async () => {
  // The quote, the blanks and the backslash in the name test the quoting of the path. The third
  // line begins with a NUL, which makes `grep` take the file for binary unless it is told
  // otherwise.
  const path = files.make("a log's \\ 名", "one\nerror'; id .*\n\0误\nErrors; id\nerror'; id .* again\n");
  const search = async (query: string, maxMatches?: unknown) =>
    (await files.call(fileSearchTool, { path, query, maxMatches })).data;
  expect(await search("error'; id .*")).toMatchObject({
    content: "2:error'; id .*\n5:error'; id .* again\n",
    truncated: false,
  });
  expect((await search('error', '1')).content).toBe("2:error'; id .*\n");
  expect((await search('误')).content).toBe('3:\0误\n');
  expect(await search('error|id')).toMatchObject({ content: '', hint: expect.stringContaining('不是正则') });
  // The query follows `-e`, so its leading dash doesn't make it an option. Without a limit, 50
  // holds.
  expect(await search('-nothing')).toMatchObject({ content: '', path, query: '-nothing', maxMatches: 50 });
  // An end with 1 would mean that nothing was found. With 2 the search has failed, and what `grep`
  // wrote to its error output becomes the error.
  const mend = files.replaceCommand('grep', 'echo broken >&2; exit 2');
  expect(await files.call(fileSearchTool, { path, query: 'error' })).toMatchObject({
    ok: false,
    error: 'broken\n',
  });
  mend();
});

test('in a folder all texts below are searched, but for those that may hold secrets', async () => {
  const folder = files.makeFolder('site');
  files.makeFolder('site/inc');
  // Each of the four files holds the query, but `.env` is left out for its name and `image` for
  // its NUL.
  for (const [name, text] of [
    ['a.php', 'one\n$key = 1;\n'],
    ['inc/b c.php', '$key = 2;\n'],
    ['.env', '$key = 3;\n'],
    ['image', '\0$key'],
  ] as const)
    files.make(`site/${name}`, text);
  const { ok, data } = await files.call(fileSearchTool, { path: folder, query: '$key' });
  // `find` promises no order, so the lines are sorted before they are compared.
  const lines = String(data.content).split('\n').filter(Boolean).sort();
  expect([ok, lines]).toEqual([true, [`${folder}/a.php:2:$key = 1;`, `${folder}/inc/b c.php:1:$key = 2;`]]);
  // A number of lines would tell what a secret holds.
  const other = await files.call(fileSearchTool, { path: folder, query: 'nowhere' });
  expect(data.omitted).toEqual(other.data.omitted);
  expect(data.incomplete).toBeUndefined();
  // Nobody but root can enter a folder with mode 0. The search still succeeds with what it could
  // read, and `incomplete` tells that something is lacking.
  files.makeFolder('site/closed', 0);
  const part = await files.call(fileSearchTool, { path: folder, query: '$key = 2' });
  expect(part).toMatchObject({
    ok: true,
    data: { content: `${folder}/inc/b c.php:1:$key = 2;\n`, incomplete: expect.stringContaining('asRoot') },
  });
});

test('a search reads long logs, also emptied ones, and names what it has not read', async () => {
  const folder = files.makeFolder('logs');
  const filler = 'all is well\n'.repeat(300_000);
  files.make('logs/app.log', `${filler}OutOfMemory\n`);
  files.make('logs/emptied.log', `${'\0'.repeat(3_000_000)}OutOfMemory\n`);
  files.make('logs/picture.png', '\0OutOfMemory');
  files.make('logs/app.log.2.gz');
  // This sets the length without writing 64 MiB. The file is too long to be searched and must be
  // named instead.
  truncateSync(files.make('logs/huge'), 64 * 1024 * 1024);
  const { data } = await files.call(fileSearchTool, { path: folder, query: 'OutOfMemory' });
  expect(String(data.content).split('\n').filter(Boolean).sort()).toEqual([
    `${folder}/app.log:300001:OutOfMemory`,
    `${folder}/emptied.log:1:\0OutOfMemory`,
  ]);
  expect(data.notSearched).toEqual(expect.arrayContaining([`${folder}/app.log.2.gz`, `${folder}/huge`]));
  const few = await files.call(fileSearchTool, { path: folder, query: 'all is well', maxMatches: 2 });
  expect(few.data).toMatchObject({ content: expect.stringMatching(/^(.*\n){2}$/), hasMore: true });
});

test('a small server is searched as well', async () => {
  // This server belongs to this test alone, which therefore has to stop it.
  const small = await ServerFiles.startSmall();
  const path = small.makeFolder('logs');
  small.make('logs/app.log', 'all is well');
  small.make('logs/picture', '\0OutOfMemory');
  small.make('logs/text', 'OutOfMemory');
  small.make('logs/old.log.gz');
  const elsewhere = small.make('elsewhere');
  // The link is relative, but `notSearched` names the full path of the file it leads to.
  symlinkSync('../elsewhere', small.path('logs/link'));
  expect(await small.call(fileSearchTool, { path, query: 'OutOfMemory' })).toMatchObject({
    data: { content: `${path}/text:1:OutOfMemory\n`, notSearched: [`${path}/old.log.gz`, elsewhere] },
  });
  await small.stop();
});

test.runIf(canHaveOwnUser)('a search names the disks below that it does not enter', async () => {
  const path = files.makeFolder('disks');
  // The blank in the name shows that the path of a disk is read as a whole.
  const disk = files.makeFolder('disks/a log');
  const run = (command: string) =>
    files.asRoot.call(terminalExecTool, { command, missingCapability: 'none mounts' });
  expect(await run(`mount -t tmpfs none '${disk}'`)).toMatchObject({ ok: true });
  expect(await files.call(fileSearchTool, { path, query: 'x' })).toMatchObject({
    data: { content: '', notSearched: [disk] },
  });
  await run(`umount '${disk}'`);
});

test('words are found in pages of any encoding, each shown in its own', async () => {
  const folder = files.makeFolder('pages');
  files.make('pages/page.html', '<p>营业时间, Öffnungszeiten');
  // The words are given as bytes, since a string would be written as UTF-8. The expected lines
  // below show them decoded.
  for (const [name, hex] of [
    ['旧 页.html', 'd3aad2b5cab1bce4'],
    ['latin.html', 'd666666e756e67737a656974656e'],
  ] as const)
    files.make(`pages/${name}`, Buffer.from(`3c703e${hex}`, 'hex'));
  const find = async (query: string) => {
    const { data } = await files.call(fileSearchTool, { path: folder, query });
    return String(data.content).split('\n').filter(Boolean).sort();
  };
  const page = `${folder}/page.html:1:<p>营业时间, Öffnungszeiten`;
  expect(await find('营业时间')).toEqual([page, `${folder}/旧 页.html:1:<p>营业时间`]);
  expect(await find('Öffnung')).toEqual([`${folder}/latin.html:1:<p>Öffnungszeiten`, page]);
});

test('the newest lines are kept, from a whole character on', async () => {
  // Each character has three bytes, so a line has 298 and a hundred of them 29,800, well over the
  // 16,000 that are kept.
  const line = `${'界'.repeat(99)}\n`;
  const path = files.make('long.log', `${line.repeat(100)}newest\n`);
  const tail = async (lines?: unknown) => (await files.call(fileTailTool, { path, lines })).data;
  expect(await tail(2)).toMatchObject({ lines: 2, content: `${line}newest\n`, truncated: false });
  // What isn't a number gives the default of 100 lines.
  const cut = await tail('text');
  expect(cut).toMatchObject({ lines: 100, truncated: true });
  const kept = Buffer.byteLength(String(cut.content));
  // Moving on to the start of the next whole character costs a few bytes at most, so the size may
  // lie just below the limit.
  expect([
    kept > 15_996 && kept <= 16_000,
    `${line.repeat(100)}newest\n`.endsWith(String(cut.content)),
  ]).toEqual([true, true]);
  // The tail tool moves a number into its range: -5 becomes 1 and 9999 becomes 500. The search
  // refuses such numbers instead.
  expect((await tail(-5)).content).toBe('newest\n');
  expect((await tail(9999)).lines).toBe(500);
  expect(await files.call(fileTailTool, { path: files.path('none') })).toMatchObject({
    error: '文件不存在\n',
    data: { exitCode: 66 },
  });
});

test('what is given is checked first', () => {
  // The limit is 512 characters, so 513 are too many. A line break is refused because `grep` would
  // read two patterns.
  for (const query of ['', 1, 'a'.repeat(513), 'a\nb'])
    expect(() => buildFileSearchCommand('/a', query)).toThrow('搜索文本不合法');
  expect(() => buildFileSearchCommand('/a', 'a', 101)).toThrow('maxMatches必须是 1 到 100 之间的整数');
  expect(buildFileHeadCommand('/a', '500').lines).toBe(500);
  expect(() => buildFileHeadCommand('/a', 501)).toThrow('lines必须是 1 到 500 之间的整数');
});
