/** Tests what becomes of a change while other programs, the person and the machine do something else. */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as rest } from 'node:timers/promises';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '../../../../../test/peers/bad_disks';
import { failedWith, nativeFiles, writeOf } from '../../../../../test/peers/native_files';
import { ownHelpers } from '../../../../../test/peers/processes';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { FileTask } from '../../../local_file/file_work';
import { replaceLocalTextFile } from '../../../local_file/text_replacement';
import { commitText } from '../../../local_file/texts/text_commit';
import { readVersion } from '../../../local_file/texts/text_version';
import { keptFiles } from '../../../storage/files_beside';
import { tidyHere } from '../../../storage/tidy_here';
import { LocalAgentContextError } from '../../policy/local_errors';
import { AgentFileChangeStore } from '../../records/file_changes';
import { takeBackHere } from './person_rollback';

// Tests intervene right before a change is handed to the native helper, or right after it.
vi.mock('../../../local_file/text_replacement', async (original) => {
  const module = await original<typeof import('../../../local_file/text_replacement')>();
  return { replaceLocalTextFile: vi.fn(module.replaceLocalTextFile) };
});
const { replaceLocalTextFile: replace } = await vi.importActual<
  typeof import('../../../local_file/text_replacement')
>('../../../local_file/text_replacement');

const { store, at, context, prepare, names, text, carryOut } = nativeFiles();
afterEach(() => {
  vi.restoreAllMocks();
  vi.mocked(replaceLocalTextFile).mockImplementation(replace);
});

/** Another program gives the name to a file of its own. */
function putThere(name: string, content: string): void {
  writeFileSync(at('theirs'), content);
  renameSync(at('theirs'), at(name));
}
const beforeChange = (meanwhile: () => void) =>
  vi.mocked(replaceLocalTextFile).mockImplementationOnce((...request) => {
    meanwhile();
    return replace(...request);
  });
const afterChange = (meanwhile: () => void) =>
  vi.mocked(replaceLocalTextFile).mockImplementationOnce(async (...request) => {
    const receipt = await replace(...request);
    meanwhile();
    return receipt;
  });

const CONFLICT = 'LOCAL_AGENT_FILE_CONFLICT';
const UNKNOWN = 'LOCAL_AGENT_RESULT_UNKNOWN';

describe('somebody is faster', () => {
  test.each([
    ['another text', 'theirs'],
    ['the same text', 'old'],
  ])('with %s: theirs stays, and nothing lies beside it', async (_, theirs) => {
    beforeChange(() => putThere('notes', theirs));
    const result = await carryOut('local_file_write_atomic', writeOf('new'));
    expect(result).toMatchObject(failedWith(CONFLICT));
    expect(text('notes')).toBe(theirs);
    expect(names()).toEqual(['notes']);
    expect(store.list()).toMatchObject([{ status: 'failed', error: CONFLICT }]);
  });

  test('with a new file of the same name', async () => {
    beforeChange(() => putThere('new', 'theirs'));
    expect(await carryOut('native_file_create', { path: 'new' })).toMatchObject(failedWith(CONFLICT));
    expect(text('new')).toBe('theirs');
    expect(names()).toEqual(['new', 'notes']);
  });
});

test.each([
  ['a write', 'local_file_write_atomic', writeOf('new'), 'new'],
  ['a new file', 'native_file_create', { path: 'other' }, ''],
] as const)('%s that somebody replaces by its like counts as unknown', async (_, tool, request, content) => {
  afterChange(() => putThere(request.path, content));
  const result = await carryOut(tool, request);
  expect(result).toMatchObject(failedWith(UNKNOWN, 'unknown'));
  expect(text(request.path)).toBe(content);
  const [row] = store.list();
  expect(row?.status).toBe('unknown');
  // The content of the file shows that the change was made, so it can be taken back.
  expect(row && (await takeBackHere(row, new AbortController().signal))).toMatchObject({ ok: true });
  expect(names()).toContain('notes');
  expect(text('notes')).toBe('old');
});

test('a permission that is taken away before the change begins keeps the file, and the record says why', async () => {
  let isRevoked = false;
  const call = context({
    assertCurrent() {
      if (isRevoked) throw new LocalAgentContextError('LOCAL_AGENT_AUTHORIZATION_REVOKED');
    },
  });
  const create = AgentFileChangeStore.prototype.createNative;
  vi.spyOn(AgentFileChangeStore.prototype, 'createNative').mockImplementation(async function (
    this: AgentFileChangeStore,
    ...change
  ) {
    const row = await create.apply(this, change);
    isRevoked = true;
    return row;
  });
  const result = await carryOut('local_file_write_atomic', writeOf('new'), call);
  expect(result).toMatchObject(failedWith('LOCAL_AGENT_AUTHORIZATION_REVOKED'));
  expect(text('notes')).toBe('old');
  expect(names()).toEqual(['notes']);
  expect(store.list()).toMatchObject([{ status: 'failed', error: 'LOCAL_AGENT_AUTHORIZATION_REVOKED' }]);
});

test('a stop at the moment of the change leaves no new file, and nothing beside it', async () => {
  const stop = new AbortController();
  beforeChange(() => stop.abort());
  const prepared = await prepare('native_file_create', { path: 'new' });
  expect(await prepared.execute(stop.signal)).toMatchObject(failedWith('LOCAL_AGENT_CANCELLED', 'unknown'));
  expect(names()).toEqual(['notes']);
  expect(store.list()).toMatchObject([{ status: 'unknown' }]);
});

test.each([
  ['told as unknown', ['markApplied']],
  ['given up with its run', ['markApplied', 'markWriteOutcome']],
] as const)('a change whose end is not recorded is %s', async (_, lost) => {
  for (const method of lost)
    vi.spyOn(AgentFileChangeStore.prototype, method).mockImplementation(() => {
      throw new Error('disk I/O error');
    });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const result = await carryOut('local_file_write_atomic', writeOf('new'));
  expect(result).toMatchObject(failedWith(UNKNOWN, 'unknown'));
  expect(text('notes')).toBe('new');
  store.loseWrites('run');
  expect(store.list()).toMatchObject([{ status: 'unknown' }]);
  expect(names()).toEqual(['notes']);
});

test.runIf(canMount())('a file that something is mounted on stays, and the change has failed', async () => {
  writeFileSync(at('source'), 'old');
  execFileSync('mount', ['--bind', at('source'), at('notes')]);
  try {
    const result = await carryOut('local_file_write_atomic', writeOf('new'));
    expect(result).toMatchObject(failedWith('LOCAL_AGENT_CAPABILITY_UNAVAILABLE'));
    expect(text('notes')).toBe('old');
    expect(names()).toEqual(['notes', 'source']);
    expect(store.list()).toMatchObject([{ status: 'failed' }]);
  } finally {
    execFileSync('umount', [at('notes')]);
  }
});

test.runIf(canMount())('a full disk keeps the file, and nothing lies beside it', async () => {
  const disk = smallDisk();
  try {
    const path = join(disk.path, 'notes');
    writeFileSync(path, 'old');
    const result = await carryOut('local_file_write_atomic', { ...writeOf('x'.repeat(60_000)), path });
    expect(result).toMatchObject(failedWith('LOCAL_AGENT_LIMIT_EXCEEDED'));
    expect(readFileSync(path, 'utf8')).toBe('old');
    expect(readdirSync(disk.path)).toEqual(['notes']);
  } finally {
    disk.end();
  }
});

test('one file is changed by one call at a time', async () => {
  const first = await prepare('local_file_write_atomic', writeOf('first'));
  const second = await prepare('local_file_write_atomic', writeOf('second'));
  const { signal } = new AbortController();
  const running = first.execute(signal);
  expect(await second.execute(signal)).toMatchObject(failedWith('LOCAL_AGENT_LIMIT_EXCEEDED'));
  expect(await running).toMatchObject({ ok: true });
  expect(text('notes')).toBe('first');
});

/**
 * A random time, on average longer than a change takes, so that the other program's save meets every step of
 * one.
 */
const someTime = () => rest(Math.random() * 40);
const statusOf = ({ data }: AgentToolResult) => (data as { status: string }).status;

test.each<[how: string, save: (content: string) => void]>([
  ['puts a new file in its place', (content) => putThere('notes', content)],
  ['writes into it', (content) => writeFileSync(at('notes'), content)],
])('100 writes beside an editor that %s take none of its texts', async (_, save) => {
  for (let round = 0; round < 100; round++) {
    const [old, theirs, ours] = [randomUUID(), randomUUID(), randomUUID()];
    writeFileSync(at('notes'), old);
    const prepared = await prepare('local_file_write_atomic', writeOf(ours, old));
    const editing = someTime().then(() => save(theirs));
    const result = await prepared.execute(new AbortController().signal);
    await editing;
    expect(text('notes')).toBe(theirs);
    // What was replaced is what was approved.
    const [row] = store.list();
    if (row && statusOf(result) !== 'failed') expect(String(store.readOldContent(row))).toBe(old);
    expect(names()).toEqual(['notes']);
  }
});

test('of 100 writes beside an editor that looks first, each text is in the file or refused', async () => {
  const { signal } = new AbortController();
  for (let round = 0; round < 100; round++) {
    const [old, theirs, ours] = [randomUUID(), randomUUID(), randomUUID()];
    writeFileSync(at('notes'), old);
    const prepared = await prepare('local_file_write_atomic', writeOf(ours, old));
    const { version: base } = await readVersion(at('notes'), signal);
    const save = { base, bytes: Buffer.from(theirs), path: at('notes'), isNew: false };
    const task = { signal, check() {}, submit() {} } as FileTask;
    const editing = someTime().then(() => commitText(save, at('notes'), task));
    const [result, edited] = await Promise.all([prepared.execute(signal), Promise.allSettled([editing])]);
    const done = [...(result.ok ? [ours] : []), ...(edited[0].status === 'fulfilled' ? [theirs] : [])];
    // Two changes that meet can make each other fail.
    expect(done.length > 0 ? done : [old, ours, theirs]).toContain(text('notes'));
    expect(done.length).toBeLessThan(2);
    expect(names()).toEqual(['notes']);
  }
});

test('killed at any moment, a change leaves the old text or the new one, and nothing that nobody knows of', async () => {
  for (let round = 0; round < 40; round++) {
    const [old, ours] = [text('notes'), randomUUID()];
    const prepared = await prepare('local_file_write_atomic', writeOf(ours, old));
    const killing = someTime().then(() => {
      const killed = ownHelpers();
      for (const pid of killed) process.kill(pid, 'SIGKILL');
      return killed;
    });
    const status = statusOf(await prepared.execute(new AbortController().signal));
    if (status === 'unknown') expect([old, ours]).toContain(text('notes'));
    else expect(text('notes')).toBe(status === 'applied' ? ours : old);
    const killed = await killing;
    await expect.poll(() => ownHelpers().filter((pid) => killed.includes(pid))).toEqual([]);
  }
  await tidyHere();
  expect(names().map((name) => at(name))).toEqual([
    ...keptFiles()
      .map(({ path }) => path)
      .sort(),
    at('notes'),
  ]);
});
