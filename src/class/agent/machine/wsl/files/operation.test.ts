/** Tests the whole way from a model's call to the file, through the programs that run in a distribution. */
import { randomUUID } from 'node:crypto';
import {
  chownSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Handles, openHandles } from '../../../../../../test/peers/handles';
import { failedWith, writeOf } from '../../../../../../test/peers/native_files';
import { isRoot } from '../../../../../../test/peers/ordinary_user';
import { canHaveOwnUser } from '../../../../../../test/peers/own_users';
import { until } from '../../../../../../test/peers/until';
import { wslCall } from '../../../../../../test/peers/wsl_call';
import { canBeGuest, WslLauncher } from '../../../../../../test/peers/wsl_launcher';
import { sha256 } from '../../../../../common/digest';
import { MAX_CHANGED_BYTES } from '../../../../../local/changed_file_limit';
import { LocalAgentContextError } from '../../../policy/local_errors';
import { type AgentFileChangeRow, AgentFileChangeStore } from '../../../records/file_changes';
import type { LocalNativeCallContext } from '../../calls/call_context';
import { UnfinishedNativeRun } from '../../commands/native_run';
import type { NativeFileToolName } from '../../files/operation';
import { runWslPython } from '../run_python';
import { probeWslFileCapabilities } from './capabilities';
import { prepareWslFileOperation } from './operation';
import { takeBackInGuest } from './person_rollback';

// Tests decide how a run ends that has done its work.
vi.mock('../run_python', async (original) => {
  const module = await original<typeof import('../run_python')>();
  return { ...module, runWslPython: vi.fn(module.runWslPython) };
});
const { runWslPython: run } = await vi.importActual<typeof import('../run_python')>('../run_python');

const UNKNOWN = 'LOCAL_AGENT_RESULT_UNKNOWN';
const CONFLICT = 'LOCAL_AGENT_FILE_CONFLICT';
const { signal } = new AbortController();

describe.skipIf(!canBeGuest)('files of a distribution', () => {
  const launcher = new WslLauncher();
  const store = new AgentFileChangeStore();
  let call: LocalNativeCallContext;
  let handles: Handles;
  let folder = '';
  const at = (name: string) => join(folder, name);
  const text = (name: string) => readFileSync(at(name), 'utf8');
  const names = () => readdirSync(folder).sort();
  /** Creates a file, or a folder without content, that belongs to the distribution's user. */
  function makeOwn(path: string, content?: string): void {
    if (content === undefined) mkdirSync(path, { mode: 0o700, recursive: true });
    else writeFileSync(path, content);
    if (isRoot) chownSync(path, 1, 1);
  }

  beforeAll(async () => {
    call = await wslCall(launcher, '/');
  });
  afterAll(() => launcher.remove());
  beforeEach(() => {
    handles = openHandles();
    folder = mkdtempSync(join(launcher.folder, 'files-'));
    makeOwn(folder);
    makeOwn(at('notes'), 'old');
  });
  afterEach(() => {
    handles.close();
    vi.restoreAllMocks();
    vi.mocked(runWslPython).mockReset().mockImplementation(run);
  });

  const newCall = (changes: Partial<LocalNativeCallContext> = {}): LocalNativeCallContext => ({
    ...call,
    operationId: randomUUID(),
    snapshot: { ...call.snapshot, initialCwd: folder },
    ...changes,
  });
  const prepare = (tool: NativeFileToolName, request: object, context = newCall()) =>
    prepareWslFileOperation(context, tool, request, { store });
  const carryOut = async (tool: NativeFileToolName, request: object, context = newCall()) =>
    (await prepare(tool, request, context)).execute(signal);
  /** Makes the run that changes something fail without an answer, so that nobody knows whether it did. */
  const loseAnswer = (error: Error, hasRun = true) =>
    vi.mocked(runWslPython).mockImplementation(async (options) => {
      if (!JSON.stringify(options.input).includes('"phase":"execute"')) return run(options);
      if (hasRun) await run(options);
      throw error;
    });
  const heardAgain = () => vi.mocked(runWslPython).mockImplementation(run);

  test('a file is made with its text, and changed in one place', async () => {
    await carryOut('native_file_create', { path: 'page', content: 'Mo 9-17\nDi 9-17\n' });
    expect(text('page')).toBe('Mo 9-17\nDi 9-17\n');
    const patch = (find: string) => ({ path: 'page', operations: [{ find, replace: 'Mo 8-18' }] });
    await expect(carryOut('local_file_write_atomic', patch('9-17'))).rejects.toThrow(
      'operations[0].find 出现 2 次（第 1、2 行）',
    );
    expect(await carryOut('local_file_write_atomic', patch('Mo 9-17'))).toMatchObject({ ok: true });
    expect(text('page')).toBe('Mo 8-18\nDi 9-17\n');
  });

  test('a file as long as they may be is changed and taken back', async () => {
    const long = `first\n${'"'.repeat(MAX_CHANGED_BYTES - 6)}`;
    makeOwn(at('notes'), long);
    const patch = { path: 'notes', operations: [{ find: 'first', replace: 'other' }] };
    const shown = await (await prepare('local_file_write_atomic', patch)).look?.(signal);
    expect(shown?.files?.[0]?.before === long).toBe(true);
    const { ok, data } = await carryOut('local_file_write_atomic', patch);
    expect([ok, text('notes').slice(0, 6)]).toEqual([true, 'other\n']);
    const { changeId } = data as { changeId: string };
    expect(await carryOut('local_file_rollback', { changeId })).toMatchObject({ ok: true });
    expect(text('notes') === long).toBe(true);
  });

  test('whoever names a link hears of the real path, by which the file can be changed', async () => {
    makeOwn(at('real'));
    makeOwn(at('real/file'), 'old');
    symlinkSync('real', at('linked'));
    symlinkSync('real/file', at('.link'));
    for (const path of ['linked/file', '.link'])
      for (const request of [{ path }, { path, operations: [{ find: 'old', replace: 'new' }] }]) {
        const tool = 'operations' in request ? 'local_file_write_atomic' : 'native_file_read';
        await expect(prepare(tool, request)).rejects.toThrow(`请改用真实路径：${at('real/file')}`);
      }
    await expect(prepare('native_file_create', { path: 'linked/new' })).rejects.toThrow(at('real/new'));
    symlinkSync('real/file', at('.netrc'));
    const change = { path: '.netrc', operations: [{ find: 'old', replace: 'new' }] };
    await expect(prepare('local_file_write_atomic', change)).rejects.toThrow('SECRET_FILE');
  });

  test('a text in an older encoding is changed in it', async () => {
    // "说明=中文" in GBK.
    writeFileSync(at('notes'), Buffer.from('cbb5c3f73dd6d0cec4', 'hex'));
    const hex = () => readFileSync(at('notes')).toString('hex');
    const operations = [{ find: '中文', replace: '文' }];
    const prepared = await prepare('local_file_write_atomic', { path: 'notes', operations });
    expect(await prepared.look?.(signal)).toMatchObject({ files: [{ before: '说明=中文' }] });
    expect(await prepared.execute(signal)).toMatchObject({ ok: true });
    expect(hex()).toBe('cbb5c3f73dcec4');
    const expectedSha256 = sha256(readFileSync(at('notes')));
    const write = (content: string) =>
      carryOut('local_file_write_atomic', { path: 'notes', content, expectedSha256 });
    await write('中');
    expect(hex()).toBe('d6d0');
  });

  test('a file is made, written, read and taken back to what it was', async () => {
    const made = await carryOut('native_file_create', { path: 'new' });
    expect(made).toMatchObject({
      ok: true,
      data: { status: 'applied', path: at('new'), sha256: sha256('') },
    });
    expect(statSync(at('new'))).toMatchObject({ size: 0, mode: 0o100600 });
    const { data: found } = await carryOut('native_file_stat', { path: 'new' });
    const { sha256: expectedSha256 } = found as { sha256: string };

    const context = newCall();
    const request = { path: 'new', content: '一二三😀\n', expectedSha256 };
    const prepared = await prepare('local_file_write_atomic', request, context);
    expect(await prepared.look?.(signal)).toEqual({ files: [{ path: at('new'), before: '' }] });
    expect(prepared.changesProgram).toBeUndefined();
    makeOwn(at('script'), '#!/bin/sh\n');
    const script = { path: 'script', content: 'id', expectedSha256: sha256('#!/bin/sh\n') };
    expect((await prepare('local_file_write_atomic', script)).changesProgram).toBe(true);
    rmSync(at('script'));
    const again = await prepare('local_file_write_atomic', prepared.arguments, context);
    expect(JSON.stringify(again.arguments)).toBe(JSON.stringify(prepared.arguments));
    const written = await prepared.execute(signal);
    const { changeId } = written.data as { changeId: string };
    expect(written).toMatchObject({ ok: true, data: { status: 'applied', sha256: sha256('一二三😀\n') } });
    expect(await prepared.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_REQUEST_CONFLICT'));
    expect(names()).toEqual(['new', 'notes']);
    const row = store.getNativeChange(changeId, call.snapshot.target);
    expect(row).toMatchObject({ status: 'applied', originalSha256: expectedSha256, path: at('new') });
    expect(JSON.parse(row?.localMetadata ?? '')).toMatchObject({ kind: 'wsl-file', operation: 'write' });
    expect(JSON.stringify(row)).not.toContain('一二三');

    const page = await carryOut('native_file_read', { path: 'new', limit: 7 });
    expect(page).toMatchObject({ data: { content: '一二', bytesRead: 6, nextOffset: 6, eof: false } });
    const later = newCall({ snapshot: { ...newCall().snapshot, authorizationEpoch: 2 } });
    const undo = prepare('local_file_rollback', { changeId }, later);
    await expect(undo).rejects.toThrow('LOCAL_AGENT_REQUEST_CONFLICT');
    const shown = await (await prepare('local_file_rollback', { changeId })).look?.(signal);
    expect(shown).toEqual({ files: [{ path: at('new'), before: '一二三😀\n', after: '' }] });
    const back = await carryOut('local_file_rollback', { changeId });
    expect(back).toMatchObject({ ok: true, data: { status: 'rolled_back', changeId, path: at('new') } });
    expect(text('new')).toBe('');
    expect(store.getNativeChange(changeId, call.snapshot.target)?.status).toBe('rolled_back');
  });

  test('the person takes back what was done there, and nobody else’s text', async () => {
    const guest = { executable: call.executable, wsl: call.wsl ?? expect.fail('no guest') };
    await carryOut('native_file_create', { path: 'new', content: 'a text' });
    await carryOut('local_file_write_atomic', writeOf('first'));
    await carryOut('local_file_write_atomic', {
      path: 'notes',
      content: 'then',
      expectedSha256: sha256('first'),
    });
    const [second, first, made] = store.list() as [
      AgentFileChangeRow,
      AgentFileChangeRow,
      AgentFileChangeRow,
    ];
    await expect(takeBackInGuest(guest, first, signal)).rejects.toThrow('LOCAL_FILE_CHANGED');
    for (const row of [second, first, made])
      expect(await takeBackInGuest(guest, row, signal)).toMatchObject({ ok: true });
    expect([text('notes'), names().includes('new')]).toEqual(['old', false]);
    expect(store.list().map(({ status }) => status)).toEqual(Array(3).fill('rolled_back'));
  });

  test.each([
    ['was made', true, 'new', 'LOCAL_AGENT_REQUEST_CONFLICT', 'failed'],
    ['was not made', false, 'old', UNKNOWN, 'unknown'],
  ])(
    'a change of which nobody has heard that it %s is never made again',
    async (_, hasRun, left, code, status) => {
      const context = newCall();
      const { execute } = await prepare('local_file_write_atomic', writeOf('new'), context);
      loseAnswer(new LocalAgentContextError('LOCAL_AGENT_CANCELLED'), hasRun);
      expect(await execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_CANCELLED', 'unknown'));
      expect(text('notes')).toBe(left);
      const [row] = store.list();
      expect(row).toMatchObject({ status: 'unknown', error: 'LOCAL_AGENT_CANCELLED' });

      heardAgain();
      if (hasRun) makeOwn(at('notes'), 'old');
      const repeated = await carryOut('local_file_write_atomic', writeOf('new'), context);
      expect(repeated).toMatchObject(failedWith(code, status));
      expect(text('notes')).toBe('old');
      const undo = prepare('local_file_rollback', { changeId: row?.id });
      await expect(undo).rejects.toThrow('LOCAL_AGENT_REQUEST_CONFLICT');
    },
  );

  test('a write that is stopped before it has changed anything says so', async () => {
    const caller = new AbortController();
    const { execute } = await prepare('local_file_write_atomic', writeOf('new'));
    const wait = `
import os, signal
sync = os.fsync
def wait(handle):
    os.fsync = sync
    os.mkdir(${JSON.stringify(at('begun'))})
    signal.pause()
os.fsync = wait
`;
    vi.mocked(runWslPython).mockImplementation((options) =>
      run({ ...options, script: `${wait}${options.script}` }),
    );
    const result = execute(caller.signal);
    await until(() => expect(names()).toContain('begun'));
    caller.abort();
    expect(await result).toMatchObject(failedWith('LOCAL_AGENT_CANCELLED', 'cancelled'));
    expect([text('notes'), names()]).toEqual(['old', ['begun', 'notes']]);
    expect(store.list()).toMatchObject([{ status: 'failed', error: 'LOCAL_AGENT_CANCELLED' }]);
  });

  test('what may still be at work keeps others from the file until it is gone', async () => {
    let end = () => {};
    const gone = new Promise<void>((resolve) => {
      end = resolve;
    });
    const [first, second] = await Promise.all([
      prepare('local_file_write_atomic', writeOf('first')),
      prepare('local_file_delete', { path: 'notes', expectedSha256: sha256('old'), mode: 'trash' }),
    ]);
    loseAnswer(new UnfinishedNativeRun(gone));
    await expect(first.execute(signal)).rejects.toThrow(UNKNOWN);
    expect(store.list()).toMatchObject([{ status: 'unknown', error: UNKNOWN }]);
    heardAgain();
    expect(await second.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_LIMIT_EXCEEDED'));
    end();
    await gone;
    expect(await second.execute(signal)).toMatchObject(failedWith(CONFLICT));
  });

  test.each([
    ['the file was changed', CONFLICT, () => makeOwn(at('notes'), 'theirs'), 'theirs'],
    ['the permission was taken away', 'LOCAL_AGENT_AUTHORIZATION_REVOKED', () => {}, 'old'],
  ])(
    'nothing is changed when %s at the last moment, and the record says why',
    async (_, code, meanwhile, left) => {
      let isRevoked = false;
      const verify = async () => {
        if (isRevoked) throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
      };
      const wsl = { distribution: 'Ubuntu Work', guestIdentity: call.wsl?.guestIdentity ?? '', verify };
      const create = store.createNative.bind(store);
      vi.spyOn(store, 'createNative').mockImplementation(async (...change) => {
        const row = await create(...change);
        meanwhile();
        isRevoked = code !== CONFLICT;
        return row;
      });
      const result = await carryOut('local_file_write_atomic', writeOf('new'), newCall({ wsl }));
      expect(result).toMatchObject(failedWith(code));
      expect([text('notes'), names()]).toEqual([left, ['notes']]);
      expect(store.list()).toMatchObject([{ status: 'failed', error: code }]);
    },
  );

  test('what was approved holds for no other folder of the same name', async () => {
    const { execute } = await prepare('native_file_create', { path: 'new' });
    renameSync(folder, `${folder}-old`);
    makeOwn(folder);
    expect(await execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_DIRECTORY_INVALID'));
    expect([names(), store.list()]).toEqual([[], []]);
  });

  test('a search shows no secret that its cut parts from its name', async () => {
    makeOwn(at('settings'), `password=${'x'.repeat(100)}needle${'x'.repeat(300)} end`);
    makeOwn(at('.env'), 'needle');
    const { data } = await carryOut('native_file_search', { path: '.', query: 'end' });
    const preview = 'password=[redacted] end';
    expect(data).toMatchObject({ matches: [{ path: at('settings'), line: 1, preview }], truncated: false });
    expect(await carryOut('native_file_list', { path: '.', limit: 1 })).toMatchObject({
      data: { truncated: true },
    });
  });

  test.each<[code: string, tool: NativeFileToolName, request: object]>([
    ['INVALID_INPUT', 'native_file_read', { path: 'C:\\notes' }],
    ['INVALID_INPUT', 'native_file_read', { path: '//server/notes' }],
    ['INVALID_INPUT', 'native_file_read', { path: '\ud800' }],
    ['INVALID_INPUT', 'native_file_create', { path: 'new', content: '\0' }],
    ['INVALID_INPUT', 'local_file_write_atomic', writeOf('password: [redacted]')],
    ['REQUEST_CONFLICT', 'local_file_rollback', { changeId: 'a'.repeat(48) }],
    ['FILE_CONFLICT', 'native_file_read', { path: 'notes', backupVersion: 'a' }],
    ['CAPABILITY_UNAVAILABLE', 'native_file_read', { path: 'notes', distribution: 'Debian' }],
  ])('nothing runs for what is refused with %s: %s %o', async (code, tool, request) => {
    const { distribution = 'Ubuntu Work', ...asked } = request as { distribution?: string };
    const context = newCall({ snapshot: { ...newCall().snapshot, distribution } });
    await expect(prepare(tool, asked, context)).rejects.toThrow(`LOCAL_AGENT_${code}`);
    expect(runWslPython).not.toHaveBeenCalled();
  });

  test.runIf(canHaveOwnUser)('a file goes to the trash of whoever has the distribution', async () => {
    const home = at('home');
    const trash = join(home, '.local/share/Trash');
    for (const part of ['files', 'info']) mkdirSync(join(trash, part), { mode: 0o700, recursive: true });
    writeFileSync(at('accounts'), `root:x:0:0::${home}:/bin/sh\n`);
    const own = new WslLauncher();
    own.answer(`shift 3; exec /usr/bin/unshare --mount /bin/sh -c \
      '/usr/bin/mount --bind "$0" /etc/passwd && exec "$@"' ${at('accounts')} "$@"`);
    const context = { ...(await wslCall(own, folder)), operationId: randomUUID() };
    const request = { path: 'notes', expectedSha256: sha256('old'), mode: 'trash' };
    const result = await carryOut('local_file_delete', request, context);
    expect(result).toEqual({ ok: true, data: { status: 'trashed', path: at('notes') } });
    const [name = ''] = readdirSync(join(trash, 'files'));
    expect(readFileSync(join(trash, 'files', name), 'utf8')).toBe('old');
    own.remove();
  });

  test('the system can do all of it', async () => {
    const { executable, wsl } = call;
    const probe = probeWslFileCapabilities(executable, 'a', wsl?.guestIdentity ?? '', () => {}, signal);
    expect(await probe).toEqual([
      ...['file.list', 'file.stat', 'file.read', 'file.search', 'file.write.atomic', 'file.delete'],
    ]);
  });
});
