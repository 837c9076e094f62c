import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { sha256 } from '../../../../common/digest';
import { LocalAgentFiles } from './files';

const peer = authorizedFolder();
const { at } = peer;
const { signal } = new AbortController();
let files: LocalAgentFiles;
beforeEach(() => {
  files = new LocalAgentFiles(peer.workspaces);
});

test('a file is described with a digest, if it is short and no secret', async () => {
  writeFileSync(at('.env'), 'TOKEN=1');
  writeFileSync(at('long'), Buffer.alloc(65_537));
  const stat = (...names: string[]) => files.stat(peer.id, at(...names), signal);
  const facts = { path: at('notes'), type: 'regular file', sizeBytes: 3, isRegularFile: true };
  expect(await stat('notes')).toMatchObject({ ...facts, isSymbolicLink: false, sha256: sha256('old') });
  for (const name of ['.env', 'long']) {
    expect(await stat(name)).toMatchObject({ isRegularFile: true });
    expect(await stat(name)).not.toHaveProperty('sha256');
  }
  expect(await stat()).toMatchObject({ path: peer.folder, type: 'directory' });
  expect(await files.context(peer.id, signal)).toMatchObject({
    ...{ id: peer.id, location: 'local', workspace: peer.folder, readOnly: false },
    capabilities: expect.arrayContaining(['command.exec']),
  });
});

test('no way leads out of the folder, nor through a link within', async () => {
  mkdirSync(at('work'));
  writeFileSync(at('work/a'), 'a');
  symlinkSync('a', at('work/link'));
  symlinkSync('..', at('work/up'));
  const id = await peer.authorize(at('work'));
  const outside = ['notes', 'work/link', 'work/up/notes', 'workshop'].map((name) => at(name));
  for (const path of [...outside, `${at('work')}/`, `${at('work')}/../notes`, `${at('work')}//a`])
    await expect(files.read(id, path, 0, 10, signal), path).rejects.toThrow('LOCAL_PATH_OUTSIDE_SCOPE');
  await expect(files.read(id, 'a', 0, 10, signal)).rejects.toThrow('LOCAL_PATH_INVALID');
  for (const path of [at('work'), at('work/.env')]) {
    writeFileSync(at('work/.env'), '');
    await expect(files.snapshot(id, path, signal)).rejects.toThrow('LOCAL_PATH_OUTSIDE_SCOPE');
  }
});

test('a long folder is listed up to one entry more than is shown', async () => {
  mkdirSync(at('many'));
  for (let name = 0; name < 600; name++) writeFileSync(at('many', String(name)), '');
  symlinkSync('nowhere', at('link'));
  expect(await files.list(peer.id, at('many'), signal)).toHaveLength(501);
  const entries = await files.list(peer.id, peer.folder, signal);
  expect(entries.map(({ name, kind }) => `${name} ${kind}`).sort()).toEqual([
    'link symlink',
    'many directory',
    'notes file',
  ]);
});

test('a text is read page by page, without half characters and without its secrets', async () => {
  writeFileSync(at('notes'), '一二 password=hunter2');
  writeFileSync(at('long'), Buffer.alloc(3 * 1024 * 1024, 'hello world'));
  writeFileSync(at('binary'), 'a\0b');
  const read = (name: string, offset?: number, limit?: number) =>
    files.read(peer.id, at(name), offset, limit, signal);
  expect(await read('notes', 0, 5)).toEqual({
    ...{ path: at('notes'), content: '一', encoding: 'utf8', offset: 0, limit: 5 },
    ...{ bytesRead: 3, nextOffset: 3, sizeBytes: 23, eof: false },
  });
  expect(await read('notes', 3)).toMatchObject({ content: '二 password=[redacted]', eof: true });
  expect(await read('notes', 99)).toMatchObject({ content: '', bytesRead: 0, eof: true });
  expect(await read('long', 2_500_000, 11)).toMatchObject({ content: 'rldhello wo', eof: false });
  for (const [name, limit] of [['notes', 1], ['binary']] as const)
    await expect(read(name, 0, limit)).rejects.toThrow('LOCAL_FILE_UNSUPPORTED');
  for (const [offset, limit] of [[0, 16_001], [-1], [0.5]])
    await expect(read('notes', offset, limit)).rejects.toThrow('LOCAL_REQUEST_INVALID');
});

test('lines are found by what they hold, and shown without their secrets', async () => {
  writeFileSync(at('notes'), 'one a\r\ntwo\rthree a password=hunter2\nfour a\nfive a');
  const search = (query: string, most?: number) =>
    files.searchFile(peer.id, at('notes'), query, most, signal);
  expect(await search('a', 2)).toMatchObject({
    content: '1:one a\n3:three a password=[redacted]',
    truncated: true,
  });
  expect(await search('hunter2')).toMatchObject({ content: expect.stringMatching(/^3:/), truncated: false });
  writeFileSync(at('notes'), `${'a'.repeat(1500)}\n`.repeat(20));
  const { content, truncated } = await search('a');
  expect([content.split('\n').length, truncated]).toEqual([15, true]);
  await expect(search('a\nb')).rejects.toThrow('LOCAL_REQUEST_INVALID');
});

test('a search leaves out links, secrets and what nobody wrote here', async () => {
  mkdirSync(at('a/b'), { recursive: true });
  mkdirSync(at('node_modules'));
  for (const name of ['a/needle', 'a/b/two', 'node_modules/x', '.env'])
    writeFileSync(at(name), 'first\nthe needle');
  writeFileSync(at('binary'), 'needle\0');
  symlinkSync('a', at('link'));
  const search = (request: object) =>
    files.search(peer.id, { query: 'needle', mode: 'content', ...request }, signal);
  const found = await search({});
  expect(found).toMatchObject({ path: peer.folder, truncated: false, skipped: 4 });
  expect(found.matches.map(({ path, line }) => [path, line]).sort()).toEqual([
    [at('a/b/two'), 2],
    [at('a/needle'), 2],
  ]);
  expect(await search({ limit: 1 })).toMatchObject({ truncated: true, matches: [{ preview: 'the needle' }] });
  expect(await search({ mode: 'name' })).toMatchObject({ matches: [{ path: at('a/needle'), line: null }] });
  expect(await search({ mode: 'name', query: 'a', maxDepth: 1 })).toMatchObject({
    matches: expect.arrayContaining([expect.objectContaining({ path: at('a') })]),
    scanned: 6,
  });
});

test('a folder that is taken away or replaced while it is read tells nothing', async () => {
  mkdirSync(at('work'));
  writeFileSync(at('work/notes'), '');
  await peer.authorize(at('work'));
  const stat = () => files.stat(peer.id, at('work/notes'), signal);
  const look = peer.workspaces.look.bind(peer.workspaces);
  const beforeLastLook = (meanwhile: () => void) =>
    vi
      .spyOn(peer.workspaces, 'look')
      .mockImplementationOnce(look)
      .mockImplementationOnce((...request) => {
        meanwhile();
        return look(...request);
      });
  beforeLastLook(() => {
    renameSync(at('work'), at('elsewhere'));
    mkdirSync(at('work'));
  });
  await expect(stat()).rejects.toThrow('LOCAL_FILE_CHANGED');
  await peer.authorize(at('work'));
  writeFileSync(at('work/notes'), '');
  beforeLastLook(() => peer.workspaces.revokeWorkspace());
  await expect(stat()).rejects.toThrow('LOCAL_OPERATION_CANCELED');
});

test('four look at once, and a fifth is told so', async () => {
  const looks = Array.from({ length: 5 }, () => files.stat(peer.id, at('notes'), signal));
  const ends = await Promise.allSettled(looks);
  expect(ends.map(({ status }) => status)).toEqual([...Array(4).fill('fulfilled'), 'rejected']);
  await expect(looks[4]).rejects.toThrow('LOCAL_RESOURCE_LIMIT');
  expect(await files.stat(peer.id, at('notes'), signal)).toMatchObject({ sizeBytes: 3 });
});
