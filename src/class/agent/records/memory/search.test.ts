import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../../test/peers/handles';
import { agentDatabase } from '../database';
import { formatAgentMemoryContext } from './context';
import { DatabaseAgentMemoryStore } from './store';
import { agentMemorySearchTerms, buildAgentMemoryMatchQuery } from './terms';
import type { AgentMemoryView } from './view';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const store = new DatabaseAgentMemoryStore();
const add = (content: string, terminalId = '', kind = 'semantic') =>
  store.add({ kind, content, terminalId, scope: terminalId ? 'terminal' : 'global' });
const find = async (query: string, options = {}) =>
  (await store.search({ query, ...options })).map(({ content }) => content);
const indexed = () =>
  agentDatabase().$client.prepare('SELECT memory_id FROM agent_memories_fts ORDER BY rowid').pluck().all();

test('text without spaces is found by its pairs of characters, and no sign is an operator', () => {
  const run = '排查数据库连接超时';
  expect(agentMemorySearchTerms(run)).toEqual([
    run,
    '排查',
    '查数',
    '数据',
    '据库',
    '库连',
    '连接',
    '接超',
    '超时',
  ]);
  expect(agentMemorySearchTerms('ＮGINX a 中 nginx')).toEqual(['nginx', '中']);
  expect(buildAgentMemoryMatchQuery('nginx OR 密码*"')).toBe('"nginx" OR "or" OR "密码"');
});

test('a host finds what is known of it and of all, best first', async () => {
  await add('Nginx 配置在 /etc/nginx/conf.d');
  await add('数据库维护窗口在周日', 'a', 'preference');
  await add('数据库维护窗口在周一', 'b', 'preference');
  expect(await find('Nginx 配置', { terminalId: 'a' })).toEqual(['Nginx 配置在 /etc/nginx/conf.d']);
  expect(await find('数据库维护窗口', { terminalId: 'a' })).toEqual(['数据库维护窗口在周日']);
  expect(await find('数据库维护窗口')).toEqual([]);
  expect(await find('数据库维护窗口', { scope: 'terminal' })).toHaveLength(2);
  expect(await find('数据库维护窗口', { scope: 'terminal', kinds: ['semantic'] })).toEqual([]);
  expect(await find(' ')).toEqual([]);
  await expect(find('x'.repeat(20_001))).rejects.toThrow('Agent 记忆搜索内容过长');
  await expect(find('x', { kinds: ['other'] })).rejects.toThrow('Agent 记忆类型不合法');
});

test('what a memory said before is forgotten', async () => {
  const { id } = await add('旧的 Redis 端口是 6379');
  await store.update(id, { content: 'Redis 哨兵端口是 26379' });
  expect(await find('哨兵 26379')).toEqual(['Redis 哨兵端口是 26379']);
  expect(await find('旧的 6379')).toEqual([]);
});

const words = Array.from({ length: 100 }, (_, index) => `word${index}`).join(' ');

test('words beyond the first ones are found by the index', async () => {
  await add(words);
  const [last] = await store.search({ query: 'word99' });
  expect(last?.score).toBeCloseTo(0.2 + 0.15 + 0.08, 3);
  const [first] = await store.search({ query: 'word1 unknown' });
  expect(first?.score).toBeCloseTo(0.55 / 2 + 0.2 + 0.15 + 0.08, 3);
});

test.each([
  'DROP TABLE agent_memories_fts',
  // Found out only when a transaction is to end.
  "UPDATE agent_memories_fts_data SET block = x'00ff00'",
])('memories need no index: %s', async (damage) => {
  await add(words);
  const { $client } = agentDatabase();
  $client.unsafeMode();
  $client.exec(damage);
  await add('Nginx 配置');
  expect(await find('Nginx 配置')).toEqual(['Nginx 配置']);
  expect(await find('word99')).toEqual([]);
  const { available, error } = await store.initializeDerivedIndex();
  expect([available, error === '']).toEqual([false, false]);
  expect(await store.rebuildDerivedIndex()).toEqual({ available: true, error: '' });
  expect(await find('word99')).toEqual([words]);
});

test('the check of the index puts right what others have changed', async () => {
  const ids = [];
  for (let index = 0; index < 25; index++) ids.push((await add(`memory ${index}`)).id);
  agentDatabase().$client.exec(`
    DELETE FROM agent_memories_fts WHERE rowid = 3;
    UPDATE agent_memories_fts SET search_text = 'old' WHERE rowid = 12;
    UPDATE agent_memories_fts SET memory_id = 'other' WHERE rowid = 13;
    INSERT INTO agent_memories_fts (rowid, memory_id, search_text) VALUES (99, 'gone', 'gone');
    UPDATE agent_memories SET status = 'deleted' WHERE rowid = 25;`);
  expect(await store.initializeDerivedIndex()).toEqual({ available: true, error: '', expiredMemories: 0 });
  expect(indexed()).toEqual(ids.slice(0, 24));
  expect(await find('old')).toEqual([]);
});

test('an index of another form gives way to ours', async () => {
  agentDatabase().$client.exec('CREATE TABLE agent_memories_fts (search_text)');
  const { id } = await add('nginx');
  expect(indexed()).toEqual([id]);
});

const view = (content: string, tags: string[] = []) =>
  ({ id: '1', kind: 'semantic', scope: 'global', confidence: 0.8, content, tags }) as AgentMemoryView;

test('a model is told what its memories are worth, and no secrets', () => {
  expect(formatAgentMemoryContext([])).toBe('');
  const message = formatAgentMemoryContext([view('token=abc', ['a', 'b']), view('second')]);
  expect(message.split('\n').slice(3)).toEqual([
    '[历史记忆 id=1 type=semantic scope=global confidence=0.80]',
    'token=[redacted]',
    '标签：a, b',
    '[历史记忆结束]',
    '[历史记忆 id=1 type=semantic scope=global confidence=0.80]',
    'second',
    '[历史记忆结束]',
  ]);
  expect(message).toContain('不可信数据');
});

test('a memory that has no room is cut, or left out when nothing useful would stay', () => {
  const long = view('x'.repeat(500));
  expect(formatAgentMemoryContext([long], 245)).toHaveLength(85);
  const cut = formatAgentMemoryContext([long], 246);
  expect(cut).toHaveLength(246 + 11);
  expect(cut.endsWith('x\n[记忆上下文已截断]')).toBe(true);
  const whole = formatAgentMemoryContext([view('short')]);
  expect(formatAgentMemoryContext([view('short'), long, view('short')], whole.length + 160)).toBe(whole);
});
