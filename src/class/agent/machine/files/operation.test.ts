import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  chmodSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { describe, expect, test } from 'vitest';
import { canMount, hungFolder } from '../../../../../test/peers/bad_disks';
import { failedWith, nativeFiles, writeOf } from '../../../../../test/peers/native_files';
import { requireHandle } from '../../../../common/common';
import { sha256 } from '../../../../common/digest';
import { AgentFileChange } from '../../../../entity/agent_file_change';
import { MAX_CHANGED_BYTES } from '../../../../local/changed_file_limit';
import { MAX_RESULT_CHARS } from '../../policy/fitted_json';
import { localAgentModelObservation } from '../../policy/local_audit';
import { agentDatabase } from '../../records/database';
import { deleteLeftRows } from '../../upkeep/run_deletion';
import type { NativeFileToolName } from './operation';
import { takeBackHere } from './person_rollback';

const { target, store, at, context, prepare, names, text, carryOut } = nativeFiles();
const { signal } = new AbortController();

describe('looking', () => {
  test('a path may lead out of the working folder, and what was resolved holds when it is prepared again', async () => {
    mkdirSync(at('work'));
    mkdirSync(at('beside'));
    writeFileSync(at('beside/a.txt'), 'one\ntwo');
    writeFileSync(at('beside/b.txt'), '');
    const { arguments: first, execute } = await prepare('native_file_read', {
      cwd: 'work',
      path: '../beside/a.txt',
    });
    expect(Object.keys(first)).toEqual([
      ...['targetRef', 'cwd', 'cwdIdentity', 'path', 'parentIdentity', 'pathVersion', 'offset', 'limit'],
    ]);
    expect(first).toMatchObject({ cwd: at('work'), path: at('beside/a.txt'), offset: 0, limit: 16_000 });
    expect((await prepare('native_file_read', first)).arguments).toEqual(first);
    expect(await execute(signal)).toMatchObject({
      ok: true,
      data: { content: 'one\ntwo', eof: true, sha256: sha256('one\ntwo'), version: first.pathVersion },
    });
    const page = await carryOut('native_file_list', { path: 'beside', limit: 1 });
    expect(page).toMatchObject({ ok: true, data: { truncated: true, nextOffset: 1 } });
    const rest = await carryOut('native_file_list', { path: 'beside', offset: 1 });
    const names = [page, rest].flatMap(({ data }) => (data as { entries: { name: string }[] }).entries);
    expect(names.map(({ name }) => name).sort()).toEqual(['a.txt', 'b.txt']);
    symlinkSync('releases/41', at('work/current'));
    const links = await carryOut('native_file_list', { path: 'work' });
    expect(links).toMatchObject({ data: { entries: [{ kind: 'symlink', link: 'releases/41' }] } });
  });

  test('a folder is listed in pages that a model is shown whole', async () => {
    mkdirSync(at('full'));
    for (let file = 0; file < 300; file++) writeFileSync(at(`full/${file}`), '');
    const seen = new Set<string>();
    for (let offset = 0, truncated = true; truncated; ) {
      const result = await carryOut('native_file_list', { path: 'full', offset, limit: 500 });
      const { data } = JSON.parse(localAgentModelObservation(result, MAX_RESULT_CHARS));
      for (const { name } of data.entries) seen.add(name);
      ({ truncated, nextOffset: offset } = data);
    }
    expect(seen.size).toBe(300);
  });

  test('a text in an older encoding is found, read and written in it', async () => {
    // "说明=中文" in GBK.
    const old = Buffer.from('cbb5c3f73dd6d0cec4', 'hex');
    mkdirSync(at('gbk'));
    writeFileSync(at('gbk/app.ini'), old);
    const found = { path: 'gbk', query: '中文', mode: 'content' };
    expect(await carryOut('native_file_search', found)).toMatchObject({
      data: { matches: [{ line: 1, preview: '说明=中文' }] },
    });
    expect(await carryOut('native_file_read', { path: 'gbk/app.ini' })).toMatchObject({
      data: { content: '说明=中文', encoding: 'gb18030', sha256: sha256(old), eof: true },
    });
    const write = { path: 'gbk/app.ini', content: '中文', expectedSha256: sha256(old) };
    expect(await carryOut('local_file_write_atomic', write)).toMatchObject({ ok: true });
    expect(readFileSync(at('gbk/app.ini'), 'hex')).toBe('d6d0cec4');
    // Read as GBK, these bytes would be Chinese, too. The words that are searched for decide.
    writeFileSync(at('gbk/app.ini'), '\xd6ffnung: 9', 'latin1');
    expect(await carryOut('native_file_search', { ...found, query: 'Öff' })).toMatchObject({
      data: { matches: [{ preview: 'Öffnung: 9' }] },
    });
    const expectedSha256 = sha256(readFileSync(at('gbk/app.ini')));
    await carryOut('local_file_write_atomic', { ...write, content: 'Öffnung: 10', expectedSha256 });
    expect(readFileSync(at('gbk/app.ini'), 'latin1')).toBe('\xd6ffnung: 10');
  });

  test('a file is made with its text, and changed in one place', async () => {
    await carryOut('native_file_create', { path: 'page', content: 'Mo 9-17\nDi 9-17\n' });
    const patch = (find: string) => ({ path: 'page', operations: [{ find, replace: 'Mo 8-18' }] });
    await expect(carryOut('local_file_write_atomic', patch('9-17'))).rejects.toThrow(
      'operations[0].find 出现 2 次（第 1、2 行）',
    );
    const prepared = await prepare('local_file_write_atomic', patch('Mo 9-17'));
    const content = 'Mo 8-18\nDi 9-17\n';
    // What is approved is the whole text.
    expect(prepared.arguments).toMatchObject({ content });
    writeFileSync(at('page'), 'theirs\nMo 9-17\n');
    expect(await prepared.execute(signal)).toMatchObject({ ok: false, error: 'LOCAL_AGENT_FILE_CONFLICT' });
    expect(await carryOut('local_file_write_atomic', patch('Mo 9-17'))).toMatchObject({ ok: true });
    expect(readFileSync(at('page'), 'utf8')).toBe('theirs\nMo 8-18\n');
  });

  test('a long file is read page by page, without half characters and without its secrets', async () => {
    writeFileSync(at('long'), Buffer.alloc(3 * 1024 * 1024, 'hello world'));
    const page = { path: 'long', offset: 2_500_007, limit: 11 };
    expect(await carryOut('native_file_read', page)).toMatchObject({
      data: { content: 'o worldhell', bytesRead: 11, eof: false },
    });
    writeFileSync(at('settings'), '一二 password=hunter2');
    const first = await carryOut('native_file_read', { path: 'settings', limit: 5 });
    expect(first).toMatchObject({ data: { content: '一', bytesRead: 3, nextOffset: 3, eof: false } });
    expect(first.data).not.toHaveProperty('sha256');
    const second = await carryOut('native_file_read', { path: 'settings', offset: 3 });
    expect(second).toMatchObject({ data: { content: '二 password=[redacted]', eof: true } });
    const key = 'MIIEpAIBAAKCAQEA\n'.repeat(9);
    writeFileSync(at('keys'), `a\n-----BEGIN PRIVATE KEY-----\n${key}-----END PRIVATE KEY-----\nb`);
    for (const [page, content] of [
      [{ limit: 100 }, 'a\n[redacted-pem]'],
      [{ offset: 100 }, '[redacted-pem]\nb'],
    ] as const)
      expect(await carryOut('native_file_read', { path: 'keys', ...page })).toMatchObject({
        data: { content },
      });
  });

  test('a page is never longer than what a model is shown of it', async () => {
    const lines = Array.from({ length: 2000 }, (_, line) => `${line}: "好"\t`).join('\n');
    for (const whole of [lines, '"'.repeat(40_000)]) {
      writeFileSync(at('long'), whole);
      let read = '';
      for (let offset = 0, eof = false; !eof; ) {
        const result = await carryOut('native_file_read', { path: 'long', offset, limit: 65_536 });
        const observed = JSON.parse(localAgentModelObservation(result, MAX_RESULT_CHARS));
        read += observed.data.content;
        ({ eof, nextOffset: offset } = observed.data);
      }
      expect(read).toBe(whole);
    }
  });

  test('of a secret file only its facts are told', async () => {
    writeFileSync(at('.env'), 'TOKEN=1');
    const { data } = await carryOut('native_file_stat', { path: '.env' });
    expect(data).toMatchObject({ kind: 'file', sizeBytes: 7 });
    expect(data).not.toHaveProperty('sha256');
    expect(await carryOut('native_file_stat', { path: 'notes' })).toMatchObject({
      data: { sha256: sha256('old'), modifiedAt: Math.trunc(statSync(at('notes')).mtimeMs) },
    });
  });

  test('in a folder of secrets only the code that deals with them is found', async () => {
    mkdirSync(at('src/secrets'), { recursive: true });
    for (const name of ['src/secrets/store.ts', 'src/secrets/db.yml', 'passwords.txt'])
      writeFileSync(at(name), 'hunter2');
    for (const path of ['.', 'src/secrets']) {
      const { data } = await carryOut('native_file_search', { path, query: 'hunter2' });
      expect(data).toMatchObject({ matches: [{ path: at('src/secrets/store.ts') }] });
    }
  });

  test('a search finds names and lines, and tells what it has left out', async () => {
    mkdirSync(at('a/b/c'), { recursive: true });
    mkdirSync(at('node_modules'));
    for (const name of ['a/one.txt', 'a/b/two.txt', 'a/b/c/three.txt', 'node_modules/x', '.env'])
      writeFileSync(at(name), `first\r\n${'x'.repeat(200)} needle password=${'y'.repeat(300)} end`);
    writeFileSync(at('binary'), 'needle\0');
    symlinkSync(at('a'), at('link'));
    const search = async (request: object) => {
      const { data } = await carryOut('native_file_search', { path: '.', query: 'needle', ...request });
      return data as { matches: { path: string; line: number; preview: string }[]; truncated: boolean };
    };
    const found = await search({ maxDepth: 3 });
    expect(found).toMatchObject({ truncated: false, partial: false, skipped: 4, notSearched: [at('a/b/c')] });
    expect(found.matches.map(({ path }) => path).sort()).toEqual([at('a/b/two.txt'), at('a/one.txt')]);
    expect(found.matches[0]).toMatchObject({
      line: 2,
      preview: `${'x'.repeat(79)} needle password=[redacted] end`,
    });
    expect(await search({ limit: 1 })).toMatchObject({ truncated: true, matches: [{ line: 2 }] });
    const one = await search({ path: 'a/one.txt' });
    expect(one).toMatchObject({ scanned: 0, matches: [{ path: at('a/one.txt'), line: 2 }] });
    const names = await search({ query: 'two', mode: 'name' });
    expect(names.matches).toEqual([{ path: at('a/b/two.txt'), line: null, preview: null }]);
    expect((await search({ query: 'link', mode: 'name' })).matches).toMatchObject([{ path: at('link') }]);
  });

  test('a search reads long logs, also emptied ones, and names what it has not read', async () => {
    mkdirSync(at('logs'));
    const filler = 'all is well\r\n'.repeat(300_000);
    writeFileSync(at('logs/app.log'), `${filler}OutOfMemory\r\n${filler}again OutOfMemory`);
    writeFileSync(at('logs/emptied.log'), `${'\0'.repeat(200_000)}a\nOutOfMemory`);
    writeFileSync(at('logs/app.log.2.gz'), '');
    truncateSync(at('logs/app.log.2.gz'), 64 * 1024 * 1024 + 1);
    const { data } = await carryOut('native_file_search', { path: 'logs', query: 'OutOfMemory' });
    const { matches, ...found } = data as { matches: { path: string; line: number; preview: string }[] };
    expect(matches.toSorted((one, other) => one.line - other.line)).toEqual([
      { path: at('logs/emptied.log'), line: 2, preview: 'OutOfMemory' },
      { path: at('logs/app.log'), line: 300_001, preview: 'OutOfMemory' },
      { path: at('logs/app.log'), line: 600_002, preview: 'again OutOfMemory' },
    ]);
    expect(found).toMatchObject({ truncated: false, skipped: 0, notSearched: [at('logs/app.log.2.gz')] });
  });

  test('a name from an older system is found as people read it, and its file opened', async () => {
    // "配置.ini" in GBK.
    writeFileSync(
      Buffer.concat([Buffer.from(`${at()}/`), Buffer.from('c5e4d6c32e696e69', 'hex')]),
      'port=80',
    );
    const { data } = await carryOut('native_file_search', { path: '.', query: '配置', mode: 'name' });
    const [match] = (data as { matches: { path: string }[] }).matches;
    const { path } = JSON.parse(JSON.stringify(match));
    expect(await carryOut('native_file_read', { path })).toMatchObject({ data: { content: 'port=80' } });
  });
});

describe('refused before anybody is asked', () => {
  const removal = { expectedSha256: 'a'.repeat(64), mode: 'trash' };
  test.each<[code: string, tool: NativeFileToolName, request: object]>([
    ['INVALID_INPUT', 'native_file_search', { query: 'x' }],
    ['不要用通配符', 'native_file_search', { path: '.', query: '*.txt', mode: 'name' }],
    ['INVALID_INPUT', 'native_file_read', { path: 'C:\\notes' }],
    ['INVALID_INPUT', 'native_file_read', { path: 'notes\n' }],
    ['INVALID_INPUT', 'native_file_read', { path: 'notes', limit: 65_537 }],
    [
      'INVALID_INPUT',
      'native_file_read',
      { path: 'notes', targetRef: { ...target, deviceId: target.environmentId } },
    ],
    ['INVALID_INPUT', 'native_file_create', { path: 'new', content: '\0' }],
    ['INVALID_INPUT', 'local_file_write_atomic', writeOf('\0')],
    ['INVALID_INPUT', 'local_file_write_atomic', writeOf('\ud800')],
    ['INVALID_INPUT', 'local_file_write_atomic', writeOf('x'.repeat(MAX_CHANGED_BYTES + 1))],
    ['INVALID_INPUT', 'local_file_write_atomic', writeOf('password=[redacted]')],
    [
      'INVALID_INPUT',
      'local_file_delete',
      { path: 'notes', expectedSha256: sha256('old'), mode: 'permanent' },
    ],
    ['INVALID_INPUT', 'local_file_rollback', { changeId: 'x' }],
    ['DIRECTORY_INVALID', 'local_file_rollback', { changeId: 'a'.repeat(48) }],
    ['DIRECTORY_INVALID', 'native_file_read', { path: 'missing' }],
    ['DIRECTORY_INVALID', 'native_file_create', { path: 'missing/new' }],
    ['这是一个文件', 'native_file_list', { path: 'notes' }],
    ['SECRET_FILE', 'native_file_read', { path: '.env' }],
    ['SECRET_FILE', 'native_file_read', { path: '.netrc' }],
    ['这是一个目录', 'native_file_read', { path: '.' }],
    ['请改用真实路径', 'native_file_stat', { path: 'link' }],
    ['请改用真实路径', 'native_file_create', { path: 'linked/new' }],
    ['请改用真实路径', 'local_file_delete', { ...removal, path: 'linked/file' }],
    ['CAPABILITY_UNAVAILABLE', 'local_file_delete', { ...removal, path: 'link' }],
    ['CAPABILITY_UNAVAILABLE', 'local_file_write_atomic', { ...writeOf('new'), path: 'two names' }],
    [
      'CAPABILITY_UNAVAILABLE',
      'local_file_write_atomic',
      { ...writeOf('new', Buffer.from([0xff, 0x81])), path: 'latin' },
    ],
    ['real/file', 'native_file_read', { path: 'linked/file' }],
    ['FILE_CONFLICT', 'native_file_create', { path: 'notes' }],
    ['FILE_CONFLICT', 'native_file_read', { path: 'notes', backupVersion: 'a' }],
    ['FILE_CONFLICT', 'local_file_write_atomic', writeOf('new', 'stale')],
    ['FILE_CONFLICT', 'local_file_write_atomic', { ...writeOf('new'), expectedVersion: 'a'.repeat(64) }],
    ['FILE_CONFLICT', 'local_file_delete', { path: 'notes', ...removal }],
    ['PERMISSION_DENIED', 'local_file_write_atomic', { ...writeOf('new'), path: 'protected' }],
    ['LIMIT_EXCEEDED', 'local_file_write_atomic', { ...writeOf('new'), path: 'large' }],
  ])('%s: %s %o', async (code, tool, request) => {
    writeFileSync(at('.env'), '');
    writeFileSync(at('latin'), Buffer.from([0xff, 0x81]));
    writeFileSync(at('large'), 'x'.repeat(MAX_CHANGED_BYTES + 1));
    writeFileSync(at('protected'), 'old', { mode: 0o400 });
    writeFileSync(at('two names'), 'old');
    linkSync(at('two names'), at('other name'));
    symlinkSync('notes', at('link'));
    symlinkSync('notes', at('.netrc'));
    mkdirSync(at('real'));
    writeFileSync(at('real/file'), '');
    symlinkSync('real', at('linked'));
    await expect(prepare(tool, request)).rejects.toThrow(code);
  });
});

describe('an approval', () => {
  /** Saves as many programs do: another file, with the same content, takes the name. */
  const replaceFile = (name: string) => {
    writeFileSync(at('next'), text(name));
    renameSync(at('next'), at(name));
  };

  test.each<[NativeFileToolName, object]>([
    ['local_file_write_atomic', writeOf('new')],
    ['local_file_delete', { path: 'notes', expectedSha256: sha256('old'), mode: 'trash' }],
  ])('for %s holds for no other file, be its text the same', async (tool, request) => {
    const call = context();
    const prepared = await prepare(tool, request, call);
    const { pathVersion, expectedVersion } = prepared.arguments;
    expect(expectedVersion).toBe(pathVersion);
    expect((await prepare(tool, prepared.arguments, call)).arguments).toEqual(prepared.arguments);
    prepared.assertCurrent();

    replaceFile('notes');
    const { ino } = statSync(at('notes'));
    expect(() => prepared.assertCurrent()).toThrow('LOCAL_AGENT_FILE_CONFLICT');
    await expect(prepare(tool, prepared.arguments, call)).rejects.toThrow('LOCAL_AGENT_FILE_CONFLICT');
    expect(await prepared.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_FILE_CONFLICT'));
    expect(statSync(at('notes')).ino).toBe(ino);
    expect(names()).toEqual(['notes']);
    expect(store.list()).toEqual([]);
  });

  test('for a new file holds for no other folder of the same name', async () => {
    mkdirSync(at('sub'));
    const prepared = await prepare('native_file_create', { path: 'sub/new' });
    renameSync(at('sub'), at('old sub'));
    mkdirSync(at('sub'));
    expect(() => prepared.assertCurrent()).toThrow('LOCAL_AGENT_FILE_CONFLICT');
    expect(await prepared.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_FILE_CONFLICT'));
    expect(readdirSync(at(), { recursive: true }).sort()).toEqual(['notes', 'old sub', 'sub']);
  });
});

describe('a change', () => {
  const changeOf = (result: { data?: unknown }) => (result.data as { changeId: string }).changeId;
  /** Puts a copy of the old text beside the file, as earlier versions of the program did. */
  function leaveBackup(changeId: string): string {
    const name = `.kv-agent-${changeId}.backup`;
    writeFileSync(at(name), 'old');
    const change = { backupPath: at(name), oldContent: '' };
    agentDatabase().update(AgentFileChange).set(change).where(eq(AgentFileChange.id, changeId)).run();
    return name;
  }

  test('keeps the old text with its record alone, and can be taken back with its rights', async () => {
    chmodSync(at('notes'), 0o640);
    const result = await carryOut('local_file_write_atomic', writeOf('new'));
    const changeId = changeOf(result);
    expect(result).toEqual({
      ok: true,
      data: {
        status: 'applied',
        path: at('notes'),
        changeId,
        fileChangeId: changeId,
        version: expect.stringMatching(/^[0-9a-f]{64}$/),
        sha256: sha256('new'),
      },
    });
    expect(names()).toEqual(['notes']);
    const [row] = store.list();
    expect(row).toMatchObject({ status: 'applied', terminalId: '', originalSha256: sha256('old') });
    expect(JSON.stringify(row)).not.toMatch(/"(old|new)"/);

    const later = context({}, { authorizationEpoch: 2 });
    const undo = { changeId };
    await expect(prepare('local_file_rollback', undo, later)).rejects.toThrow('LOCAL_AGENT_INVALID_INPUT');
    const rolledBack = await carryOut('local_file_rollback', undo);
    expect(rolledBack).toMatchObject({ ok: true, data: { status: 'rolled_back', path: at('notes') } });
    expect(text('notes')).toBe('old');
    expect(statSync(at('notes')).mode & 0o777).toBe(0o640);
    expect(names()).toEqual(['notes']);
    await expect(prepare('local_file_rollback', undo)).rejects.toThrow('这次更改已恢复');
  });

  test('of an earlier version is taken back only from the very copy that it has made', async () => {
    const changeId = changeOf(await carryOut('local_file_write_atomic', writeOf('new')));
    const backup = leaveBackup(changeId);
    const prepared = await prepare('local_file_rollback', { changeId });
    const files = [{ path: at('notes'), before: 'new', after: 'old' }];
    expect(await prepared.look?.(signal)).toEqual({ files });
    writeFileSync(at('copy'), 'old');
    renameSync(at('copy'), at(backup));
    expect(() => prepared.assertCurrent()).toThrow('LOCAL_AGENT_FILE_CONFLICT');
    expect(await prepared.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_FILE_CONFLICT'));
    appendFileSync(at(backup), ' and more');
    await expect(prepare('local_file_rollback', { changeId })).rejects.toThrow('LOCAL_AGENT_FILE_CONFLICT');
    expect(text('notes')).toBe('new');
  });

  test('of several to one file each is taken back in turn, but nothing that somebody else has written', async () => {
    const asked = { path: 'fresh', content: 'one', expectedSha256: sha256('') };
    await carryOut('native_file_create', { path: 'fresh' });
    await carryOut('local_file_write_atomic', asked);
    await carryOut('local_file_write_atomic', { ...asked, content: 'two', expectedSha256: sha256('one') });
    const rows = store.list();
    const [last] = rows;
    writeFileSync(at('fresh'), 'mine');
    await expect(last && takeBackHere(last, signal)).rejects.toThrow('LOCAL_FILE_CHANGED');
    expect(text('fresh')).toBe('mine');
    writeFileSync(at('fresh'), 'two');
    for (const [at, left] of ['one', '', undefined].entries()) {
      const row = rows[at];
      expect(row && (await takeBackHere(row, signal))).toMatchObject({ ok: true });
      expect(names().includes('fresh') ? text('fresh') : undefined).toBe(left);
    }
    expect(store.list().map(({ status }) => status)).toEqual(Array(3).fill('rolled_back'));
  });

  test('of an earlier version loses its copy with its record, unless somebody has changed that', async () => {
    writeFileSync(at('other'), 'old');
    const changeId = changeOf(await carryOut('local_file_write_atomic', writeOf('new')));
    const other = changeOf(await carryOut('local_file_write_atomic', { ...writeOf('new'), path: 'other' }));
    const [copy, changed] = [changeId, other].map(leaveBackup);
    appendFileSync(at(String(changed)), ' and mine');
    expect(names()).toContain(copy);
    await deleteLeftRows();
    expect(store.list()).toEqual([]);
    expect(names()).toEqual([changed, 'notes', 'other']);
  });

  test('of a script tells that it is one', async () => {
    const old = '#!/bin/sh\n';
    expect((await prepare('local_file_write_atomic', writeOf('new'))).changesProgram).toBeUndefined();
    writeFileSync(at('notes'), old);
    expect((await prepare('local_file_write_atomic', writeOf('new', old))).changesProgram).toBe(true);
  });

  test('a new file is empty, for its owner alone, and is never taken back', async () => {
    const call = context();
    const prepared = await prepare('native_file_create', { path: 'new' }, call);
    const result = await prepared.execute(signal);
    expect(result).toMatchObject({ ok: true, data: { status: 'applied', sha256: sha256('') } });
    expect(statSync(at('new'))).toMatchObject({ size: 0, mode: 0o100600 });
    expect(names()).toEqual(['new', 'notes']);
    expect(store.list()).toMatchObject([{ backupPath: '', terminalId: '', status: 'applied' }]);
    const undo = prepare('local_file_rollback', { changeId: changeOf(result) });
    await expect(undo).rejects.toThrow('LOCAL_AGENT_REQUEST_CONFLICT');
    // Executed once more, the call tells what it has done.
    expect(await prepared.execute(signal)).toMatchObject({ ok: true, data: { status: 'applied' } });
  });
});

test.runIf(canMount())("this program's own files stay closed where a mount shows them, too", async () => {
  const { userData } = requireHandle('shell').facts;
  writeFileSync(join(userData, 'config.json'), '{"mode":"auto"}');
  mkdirSync(at('again'));
  execFileSync('mount', ['--bind', userData, at('again')]);
  try {
    for (const [tool, request] of [
      ['native_file_list', { path: 'again' }],
      ['native_file_read', { path: 'again/config.json' }],
      ['native_file_create', { path: 'again/db/new' }],
    ] as const)
      await expect(carryOut(tool, request), tool).rejects.toThrow('LOCAL_AGENT_SECRET_FILE');
    const search = { path: '.', query: 'auto', mode: 'content' };
    expect(await carryOut('native_file_search', search)).toMatchObject({ data: { matches: [], skipped: 1 } });
  } finally {
    execFileSync('umount', [at('again')]);
  }
});

test.runIf(canMount())('a drive that no longer answers holds up its own call alone', async () => {
  const drive = await hungFolder();
  try {
    const reading = prepare('native_file_read', { path: `${drive.path}/notes` });
    const isTimedOut = expect(reading).rejects.toThrow('LOCAL_AGENT_TIMED_OUT');
    expect(await carryOut('native_file_read', { path: 'notes' })).toMatchObject({ ok: true });
    await isTimedOut;
  } finally {
    drive.end();
  }
});
