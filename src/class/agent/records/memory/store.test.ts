/*
 * Takes memories through their life in the store: added, matched with equal ones, changed,
 * expired, listed, deleted and detached from runs. `memory` supplies a kind, so that a test names
 * only the fields it is about. `sql` writes to the table past the store, to make states such as
 * damaged tags or an end that has passed unnoticed. Handles are opened anew before each test and
 * closed after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { agentDatabase } from '../database';
import type { AgentMemoryInput } from './input';
import { DatabaseAgentMemoryStore } from './store';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const store = new DatabaseAgentMemoryStore();
const memory = (content: unknown, fields: AgentMemoryInput = {}) => ({
  kind: 'semantic',
  content,
  ...fields,
});
const contents = async (query: string, options = {}) =>
  (await store.search({ query, ...options })).map(({ content }) => content);
const soon = (ms: number) => new Date(Date.now() + ms).toISOString();
const sql = (statement: string) => agentDatabase().$client.exec(statement);

test('what says the same is remembered once, as it was said first', async () => {
  // A global memory belongs to no host, so the terminal id given here is dropped.
  const first = await store.add(
    memory(' NGINX   配置路径 ', { tags: ['web'], confidence: 0.5, terminalId: 'ignored' }),
  );
  expect(first).toMatchObject({
    content: 'NGINX   配置路径',
    tags: ['web'],
    terminalId: '',
    source: 'manual',
  });
  // Full-width letters, case and the number of spaces make no difference. The first memory is
  // returned as it was, with its tag `web` and not `other`.
  expect(await store.add(memory('ｎginx 配置路径', { tags: ['other'] }))).toEqual(first);
  const secret = await store.add(memory('root password=one'));
  expect(secret.content).toBe('root password=[redacted]');
  // Secrets are replaced before texts are compared, so both passwords leave the same text and the
  // same memory.
  expect((await store.add(memory('root password=two'))).id).toBe(secret.id);
  // Scope and host are part of what makes two memories equal.
  const elsewhere = await store.add(memory('nginx 配置路径', { scope: 'terminal', terminalId: 'a' }));
  expect(elsewhere.id).not.toBe(first.id);

  expect(await store.delete(first.id)).toMatchObject({ status: 'deleted' });
  await expect(store.get(first.id)).rejects.toThrow('Agent 记忆不存在');
  // A deleted memory still holds its content: another one can't take it over by an update.
  await expect(store.update(secret.id, { content: 'nginx 配置路径' })).rejects.toThrow(
    '已存在内容相同的 Agent 记忆',
  );
  // Adding the content again revives the deleted row under its old id. The new input decides the
  // tags, so `web` is gone.
  expect(await store.add(memory('nginx 配置路径'))).toMatchObject({
    id: first.id,
    status: 'active',
    tags: [],
  });
});

const many = (count: number) => Array.from({ length: count }, (_, index) => `tag ${index}`);
// Each case spoils a memory that would otherwise be accepted. The lengths and counts are one above
// the limit: 12,001 characters of content, 65 of a tag or source, 21 tags.
test.each<[string, AgentMemoryInput]>([
  ['Agent 记忆类型不合法', { kind: undefined }],
  ['Agent 记忆范围不合法', { scope: 'host' }],
  ['终端范围的 Agent 记忆必须指定终端', { scope: 'terminal', terminalId: ' ' }],
  ['Agent 记忆内容不能为空', { content: ' \r\n' }],
  ['Agent 记忆内容过长', { content: 'x'.repeat(12_001) }],
  ['Agent 记忆标签必须是数组', { tags: 'web' }],
  ['Agent 记忆标签必须是字符串', { tags: [1] }],
  ['Agent 记忆标签过长', { tags: ['x'.repeat(65)] }],
  ['Agent 记忆标签数量过多', { tags: many(21) }],
  ['Agent 记忆来源过长', { source: 'x'.repeat(65) }],
  ['Agent 记忆置信度必须在 0 到 1 之间', { confidence: 1.01 }],
  ['Agent 记忆置信度必须在 0 到 1 之间', { confidence: 'sure' }],
  ['Agent 记忆过期时间不合法', { expiresAt: 'soon' }],
])('no memory: %s', async (refusal, fields) => {
  await expect(store.add(memory('a', fields))).rejects.toThrow(refusal);
  // A refused input must leave no row behind.
  expect((await store.list()).total).toBe(0);
});

test('what fits is stored in one form', async () => {
  // These are 22 entries, but the limit of 20 applies after the empty one and the second spelling
  // of redis are dropped: 1 + 19 = 20.
  const tags = ['redis', 'Redis', '', ...many(19)];
  // A confidence of 0 must not be taken for a missing one. The end is stored in UTC, so 08:00 at
  // +08:00 becomes 00:00.
  const stored = await store.add(
    memory('x'.repeat(12_000), { tags, confidence: 0, expiresAt: '2999-01-01T08:00:00+08:00' }),
  );
  expect(stored).toMatchObject({ confidence: 0, expiresAt: '2999-01-01T00:00:00.000Z', status: 'active' });
  expect(stored.tags).toEqual(['redis', ...many(19)]);
  sql("UPDATE agent_memories SET tags = 'damaged'");
  expect((await store.get(stored.id)).tags).toEqual([]);
});

test('a memory expires, and comes back when it is given more time', async () => {
  const { id } = await store.add(memory('backup window', { expiresAt: soon(60_000) }));
  expect(await contents('backup')).toEqual(['backup window']);
  // An end that has passed shows in the status at once, without a call of `expireDue`.
  expect(await store.update(id, { expiresAt: soon(-1000) })).toMatchObject({ status: 'expired' });
  expect(await contents('backup')).toEqual([]);
  expect(await store.list({ status: 'expired' })).toMatchObject({ total: 1, items: [{ id }] });
  // An empty end means that the memory never expires, which makes it active again. A kind of null
  // counts as not given, so the old one stays.
  expect(await store.update(id, { expiresAt: '', kind: null })).toMatchObject({
    status: 'active',
    kind: 'semantic',
  });

  // Only the end is moved, so the row still says active although its time is over.
  sql("UPDATE agent_memories SET expires_at = '2020-01-01T00:00:00.000Z'");
  // The old end is dropped, or the memory would expire again at once.
  expect(await store.add(memory('Backup window'))).toMatchObject({ id, expiresAt: '', status: 'active' });
  sql("UPDATE agent_memories SET expires_at = '2020-01-01T00:00:00.000Z'");
  // The second call finds nothing, since the first has already marked the row as expired.
  expect([await store.expireDue(), await store.expireDue()]).toEqual([1, 0]);
});

test('a page of memories has a usual length and a longest one', async () => {
  await store.add(memory('one', { kind: 'preference' }));
  await store.add(memory('two', { scope: 'terminal', terminalId: 'a' }));
  // Unusable values fall back instead of being refused: limit 0 becomes 50 and offset -1 becomes
  // 0. Below, 500 is lowered to 200.
  expect(await store.list({ limit: 0, offset: -1 })).toMatchObject({ total: 2, offset: 0, limit: 50 });
  expect(await store.list({ limit: 500, kind: 'preference' })).toMatchObject({ total: 1, limit: 200 });
  // The total counts all matches, not those on the page. The newest comes first, so the second
  // place holds `one`.
  expect(await store.list({ limit: 1, offset: 1 })).toMatchObject({ total: 2, items: [{ content: 'one' }] });
  expect(await store.list({ terminalId: 'a', scope: 'terminal' })).toMatchObject({
    items: [{ content: 'two' }],
  });
  await expect(store.list({ status: 'archived' })).rejects.toThrow('Agent 记忆状态不合法');
});

test('of a deleted run only what was learnt stays', async () => {
  const run = { id: 'run', task: '检查 token=abc 磁盘', terminalId: 'a' };
  const episode = await store.recordEpisode(run, `${'长'.repeat(9000)} Bearer abc`);
  expect(episode).toMatchObject({
    kind: 'episodic',
    scope: 'terminal',
    terminalId: 'a',
    tags: ['agent-run', 'episode'],
  });
  // The answer is cut to 7800 characters, which also drops the end with the bearer token. The
  // secret in the task is replaced.
  expect(episode?.content).toBe(`任务:检查 token=[redacted] 磁盘\n结果:${'长'.repeat(7800)}`);
  expect(await store.recordEpisode(run, ' ')).toBeUndefined();

  const { id } = await store.add(memory('磁盘 is full', { sourceRunId: 'run' }));
  // The repeated id counts once. The run's episode is deleted, while the memory learnt from it
  // stays and only loses its link to the run.
  expect(await store.detachDeletedRuns(['', 'run', 'run'])).toEqual({
    deletedEpisodic: 1,
    detachedMemories: 1,
  });
  expect(await contents('磁盘', { terminalId: 'a' })).toEqual(['磁盘 is full']);
  expect(await store.get(id)).toMatchObject({ sourceRunId: '' });
  // The memory above now has an empty run id. An empty id in the list must not match it, or
  // memories without a run would be counted as detached.
  expect(await store.detachDeletedRuns([''])).toEqual({ deletedEpisodic: 0, detachedMemories: 0 });
});
