import { chmodSync, linkSync, mkdirSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { authorizedFolder } from '../../../../../test/peers/authorized_folder';
import { sha256 } from '../../../../common/digest';
import { replaceLocalTextFile } from '../../../local_file/text_replacement';
import { AgentFileChangeStore } from '../../records/file_changes';
import type { LocalAgentCall } from './calls';
import { LocalAgentChanges } from './changes';

// Tests intervene right before a change is handed to the native helper, or right after it.
vi.mock('../../../local_file/text_replacement', async (original) => {
  const module = await original<typeof import('../../../local_file/text_replacement')>();
  return { replaceLocalTextFile: vi.fn(module.replaceLocalTextFile) };
});
const { replaceLocalTextFile: replace } = await vi.importActual<
  typeof import('../../../local_file/text_replacement')
>('../../../local_file/text_replacement');

const peer = authorizedFolder();
const { at, text, names } = peer;
const { signal } = new AbortController();
const store = new AgentFileChangeStore();
let changes: LocalAgentChanges;
beforeEach(() => {
  changes = new LocalAgentChanges(peer.workspaces);
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.mocked(replaceLocalTextFile).mockReset().mockImplementation(replace);
});

const write = (content: string, old = 'old', call: LocalAgentCall = peer.call(), name = 'notes') =>
  changes.write(peer.id, call, { path: at(name), expectedSha256: sha256(old), content }, signal);
const rollback = (changeId: string, call = peer.call()) => changes.rollback(peer.id, call, changeId, signal);

/** Another program gives the name to a file of its own. */
function putThere(name: string, content: string): void {
  writeFileSync(at('theirs'), content);
  renameSync(at('theirs'), at(name));
}
const afterChange = (meanwhile: () => void) =>
  vi.mocked(replaceLocalTextFile).mockImplementationOnce(async (...request) => {
    const receipt = await replace(...request);
    meanwhile();
    return receipt;
  });

test('a call writes once, however often it is made, and its record holds no text', async () => {
  chmodSync(at('notes'), 0o640);
  const call = peer.call();
  const done = await write('fresh', 'old', call);
  const { changeId } = done;
  const digests = { originalSha256: sha256('old'), appliedSha256: sha256('fresh') };
  expect(done).toEqual({ status: 'applied', changeId, path: at('notes'), ...digests });
  expect([text('notes'), text(`.kv-agent-${changeId}.backup`)]).toEqual(['fresh', 'old']);
  const { ino, mode } = statSync(at('notes'));
  expect(mode & 0o777).toBe(0o640);
  const [row] = store.list();
  expect(row).toMatchObject({ id: changeId, status: 'applied', terminalId: peer.id, targetRef: null });
  expect(Object.values(row ?? {}).join()).not.toMatch(/\b(old|fresh)\b/);

  expect(await write('fresh', 'old', call)).toEqual({ status: 'applied', changeId, path: at('notes') });
  await expect(write('other', 'old', call)).rejects.toThrow('LOCAL_REQUEST_CONFLICT');
  expect(statSync(at('notes')).ino).toBe(ino);
});

test('what is refused at once leaves no record', async () => {
  await expect(write('new', 'other')).rejects.toThrow('LOCAL_FILE_CHANGED');
  for (const content of ['password=[redacted]', 'a\0', 'a'.repeat(65_537), '\ud800'])
    await expect(write(content)).rejects.toThrow('LOCAL_REQUEST_INVALID');
  await expect(write('new', 'old', { runId: 'run', toolCallId: '' })).rejects.toThrow(
    'LOCAL_REQUEST_INVALID',
  );
  writeFileSync(at('notes'), '\0');
  await expect(write('new', '\0')).rejects.toThrow('LOCAL_TEXT_ENCODING_UNSUPPORTED');
  const input = { path: at('notes'), expectedSha256: sha256('\0'), content: 'new' };
  const stopped = changes.write(peer.id, peer.call(), input, AbortSignal.abort());
  await expect(stopped).rejects.toThrow('LOCAL_OPERATION_CANCELED');
  peer.workspaces.revokeWorkspace();
  await expect(write('new')).rejects.toThrow('LOCAL_AGENT_WORKSPACE_REQUIRED');
  expect(store.list()).toEqual([]);
});

test.each<[code: string, protect: () => void]>([
  ['LOCAL_FILE_CHANGED', () => linkSync(at('notes'), at('second'))],
  ['LOCAL_FILE_READ_ONLY', () => chmodSync(at('notes'), 0o444)],
])('a file that has to stay as it is: %s', async (code, protect) => {
  protect();
  const before = names();
  expect(await write('new')).toMatchObject({ status: 'failed', code });
  expect([text('notes'), names()]).toEqual(['old', before]);
  expect(store.list()).toMatchObject([{ status: 'failed', error: code }]);
});

describe('nobody can tell how it went', () => {
  test.each<[when: string, meanwhile: () => void]>([
    ['somebody has put the same text there', () => putThere('notes', 'new')],
    ['the folder is taken away', () => peer.workspaces.revokeWorkspace()],
    [
      'the record fails',
      () =>
        vi.spyOn(AgentFileChangeStore.prototype, 'markApplied').mockImplementation(() => {
          throw new Error('disk I/O error');
        }),
    ],
  ])('when %s', async (_, meanwhile) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    afterChange(meanwhile);
    const call = peer.call();
    const { status, changeId } = await write('new', 'old', call);
    expect([status, text('notes')]).toEqual(['unknown', 'new']);
    expect(store.list()).toMatchObject([{ status: 'unknown' }]);
    if (!peer.workspaces.getState().workspace) return;
    const { ino } = statSync(at('notes'));
    expect(await write('new', 'old', call)).toMatchObject({ code: 'LOCAL_OPERATION_OUTCOME_UNKNOWN' });
    await expect(rollback(changeId)).rejects.toThrow('LOCAL_REQUEST_CONFLICT');
    expect(statSync(at('notes')).ino).toBe(ino);
  });
});

describe('taking back', () => {
  test('brings the old text back, once', async () => {
    const { changeId } = await write('new');
    const call = peer.call();
    const done = { status: 'rolled_back', changeId, path: at('notes') };
    expect(await rollback(changeId, call)).toEqual({ ...done, restoredSha256: sha256('old') });
    expect(text('notes')).toBe('old');
    expect(await rollback(changeId, call)).toEqual(done);
    await expect(rollback(changeId)).rejects.toThrow('LOCAL_REQUEST_CONFLICT');
    await expect(rollback('a'.repeat(48))).rejects.toThrow('LOCAL_FILE_NOT_FOUND');
    for (const id of ['a'.repeat(47), 'A'.repeat(48)])
      await expect(rollback(id)).rejects.toThrow('LOCAL_REQUEST_INVALID');
  });

  test('leaves what somebody has put there since, were it the same text', async () => {
    const { changeId } = await write('new');
    putThere('notes', 'new');
    await expect(rollback(changeId)).rejects.toThrow('LOCAL_FILE_CHANGED');
    expect(store.list()).toMatchObject([{ status: 'applied' }]);
  });

  test('can be tried again after somebody was faster', async () => {
    const { changeId } = await write('new');
    vi.mocked(replaceLocalTextFile).mockImplementationOnce((...request) => {
      renameSync(at('notes'), at('aside'));
      writeFileSync(at('notes'), 'theirs');
      return replace(...request);
    });
    expect(await rollback(changeId)).toMatchObject({ status: 'failed', code: 'LOCAL_FILE_CHANGED' });
    expect(text('notes')).toBe('theirs');
    expect(store.list()).toMatchObject([{ status: 'rollback_failed' }]);
  });
});

test('one file is changed by one call at a time, and four files at once, whoever changes them', async () => {
  mkdirSync(at('many'));
  const files = Array.from({ length: 5 }, (_, index) => `many/${index}`);
  for (const name of files) writeFileSync(at(name), 'old');
  const running = files.slice(0, 4).map((name) => write('new', 'old', peer.call(), name));
  changes = new LocalAgentChanges(peer.workspaces);
  await expect(write('other', 'old', peer.call(), 'many/0')).rejects.toThrow('LOCAL_REQUEST_CONFLICT');
  await expect(write('new', 'old', peer.call(), 'many/4')).rejects.toThrow('LOCAL_RESOURCE_LIMIT');
  expect(new Set((await Promise.all(running)).map(({ status }) => status))).toEqual(new Set(['applied']));
});
