/*
 * Long results and texts go into an agent database through the store, and come back by listing,
 * reading in pages and searching. A call passes through workWithTexts to the functions of
 * artifact_texts.ts. The store object has no state of its own, so one serves all tests, while the
 * handles behind it are opened before each test and closed after it. Runs named by a plain word
 * such as 'run' have no row of their own, so they belong to no conversation and reach just what
 * was stored under the same word.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { requireHandle } from '../../../common/common';
import { DatabaseAgentArtifactStore } from './artifacts';
import { agentDatabase } from './database';
import { AgentEventStore } from './event_store';
import { createPreview, InlineAgentArtifactWriter } from './tool_observation';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

const store = new DatabaseAgentArtifactStore();
/**
 * Looks at the oldest artifact of the run. If there is none, the date is NaN and no comparison
 * with a number of days can succeed.
 */
const daysLeft = async (runId: string) => {
  const [artifact] = await store.list(runId);
  return (Date.parse(artifact?.expiresAt ?? '') - Date.now()) / (24 * 60 * 60 * 1000);
};

test('a result is kept apart from the conversation as soon as it is too long for it', async () => {
  const result = { ok: true, data: { text: 'a'.repeat(1000), password: 'hidden' } };
  // The limit is measured on the text after its secrets are taken out: '[redacted]' is four
  // characters longer than 'hidden', and exactly json.length still counts as short enough.
  const json = JSON.stringify({ ok: true, data: { text: 'a'.repeat(1000), password: '[redacted]' } });
  const inline = await store.storeToolResult('run', 'call', result, json.length);
  expect(inline).toEqual({ observation: JSON.parse(json) });
  expect(await store.list('run')).toEqual([]);

  const { observation, artifact } = await store.storeToolResult('run', 'call', result, json.length - 1);
  const { id = '', contentChars } = artifact ?? {};
  expect(contentChars).toBe(json.length);
  const { data, ...others } = observation as { data: { text: string; password: string } };
  expect(others).toEqual({ ok: true, artifact: { id, contentChars, truncated: true } });
  expect(data.password).toBe('[redacted]');
  // The offset that the model is told is where the text breaks off.
  const [, head = '', offset] = /^(a+)\n.*offset (\d+)/.exec(data.text) ?? [];
  const rest = (await store.read('run', id, Number(offset))).content;
  // Nine letters in a row find the start of the long value, since the 'data' before it has no such
  // run. What stands before it, the head that the model saw and the rest from the offset must join
  // without a gap or an overlap.
  expect(json).toBe(`${json.slice(0, json.indexOf('a'.repeat(9)))}${head}${rest}`);
  expect(await store.read('run', artifact?.id ?? '')).toMatchObject({
    type: 'tool_result',
    content: json,
    done: true,
  });
});

test('a long result holds no secret, and its conversation hears whether it was a failure', async () => {
  // The second line is JSON within JSON, so its quotes are escaped in the stored text, and the
  // token must be found all the same.
  const data = { lines: ['DB_PASSWORD=hidden', JSON.stringify({ token: 'hidden' })], rest: 'x'.repeat(5000) };
  const result = { ok: false, error: 'full', data };
  const { observation, artifact, isRedacted } = await store.storeToolResult('run', 'call', result, 100);
  expect(observation).toMatchObject({ ok: false, error: 'full' });
  expect(isRedacted).toBe(true);
  expect(JSON.stringify(observation)).not.toContain('hidden');
  const { content } = await store.read('run', artifact?.id ?? '');
  expect(content).toContain('DB_PASSWORD=[redacted]');
  // The preview is checked along with the content, because it is a second copy of the text's ends
  // and goes out with the descriptor.
  expect(content + artifact?.preview).not.toContain('hidden');
});

test('without a store the ends of a long result are all that is left of it', async () => {
  const writer = new InlineAgentArtifactWriter();
  const small = { ok: true, data: 'small' };
  expect(await writer.storeToolResult('run', 'call', small, 100)).toEqual({ observation: small });
  const { observation } = await writer.storeToolResult(
    'run',
    'call',
    { ok: true, data: 'x'.repeat(1000) },
    100,
  );
  // The empty id and persisted: false tell the model that there is nothing to read further.
  expect(observation).toMatchObject({ ok: true, artifact: { id: '', truncated: true, persisted: false } });
  expect(JSON.stringify(observation)).not.toContain('x'.repeat(500));
});

// A text within the bound stays whole. A longer one keeps three quarters of the bound from its
// start and one quarter from its end, with 36 characters between them, so 2401 characters become
// 2436. A bound of 10 is raised to 64, which gives 48 and 16.
test.each([
  [2400, undefined, 2400],
  [2401, undefined, 1800 + 36 + 600],
  [101, 100, 75 + 36 + 25],
  [65, 10, 48 + 36 + 16],
])('the preview of %s characters for %s', (length, bound, expected) => {
  expect(createPreview('x'.repeat(length), bound)).toHaveLength(expected);
});

test('a text is kept letter by letter, and read page by page', async () => {
  const text = `password=a\n${'字😀'.repeat(6000)}`;
  // The bound is the exact size in bytes, which is still accepted.
  const options = { type: 'resource_copy_source', maxBytes: Buffer.byteLength(text) };
  const { id, sizeBytes, contentChars } = await store.storeText('run', 'call', text, options);
  // The first line has 11 characters of one byte. Each pair after it takes 3 + 4 bytes but 1 + 2
  // UTF-16 units, so 6000 pairs add 42,000 bytes and 18,000 characters.
  expect([sizeBytes, contentChars]).toEqual([42_011, 18_011]);
  // The text may be a server's file with secrets in it, so it is encrypted.
  const onDisk = agentDatabase().$client.prepare('SELECT content, preview FROM agent_artifacts').get();
  expect(JSON.stringify(onDisk)).not.toContain('password');
  expect((await store.list('run'))[0]?.preview).toContain('password=a');
  const first = await store.read('run', id);
  expect(first).toMatchObject({ offset: 0, nextOffset: 16_000, done: false, totalChars: 18_011 });
  const second = await store.read('run', id, first.nextOffset);
  expect(second).toMatchObject({ type: 'resource_copy_source', nextOffset: 18_011, done: true });
  // The first page ends in the middle of an emoji: 16,000 - 11 leaves two units after the last
  // whole pair. Pages are cut by UTF-16 units, so they fit together only if nobody mends the
  // halves.
  expect(first.content + second.content).toBe(text);
  // A negative offset becomes 0, but a negative limit becomes 1 and not the usual page, which is
  // kept for 0 and for what is no number.
  expect(await store.read('run', id, -5, -5)).toMatchObject({ offset: 0, content: 'p' });
  expect(await store.read('run', id, 99_999)).toMatchObject({ content: '', nextOffset: 18_011, done: true });
  await expect(store.read('other', id)).rejects.toThrow('Agent Artifact 不存在');

  const tooSmall = { maxBytes: options.maxBytes - 1 };
  await expect(store.storeText('run', 'call', text, tooSmall)).rejects.toThrow(
    'Artifact content exceeds 42010 bytes',
  );
  // An empty text would fit any bound, so it is the bound itself that is refused: it must be a
  // whole number of at least 1.
  await expect(store.storeText('run', 'call', '', { maxBytes: 0.5 })).rejects.toThrow('exceeds 0.5 bytes');
});

test('a run finds what it has kept itself, and only as much as it wants', async () => {
  const text = `${'a'.repeat(200)}Needle needle${'b'.repeat(200)}`;
  const { id } = await store.storeText('run', 'first', text);
  const second = await store.storeText('run', 'second', 'NEEDLE');
  const other = await store.storeText('other', 'call', 'needle another');
  const found = await store.search('run', ' needle ');
  expect(found).toMatchObject({ query: 'needle', truncated: false });
  expect(found.matches.map(({ artifactId, offset }) => [artifactId, offset])).toEqual([
    [id, 200],
    [id, 207],
    [second.id, 0],
  ]);
  // The preview runs from 200 - 120 = 80 to 206 + 180 = 386. Both needles end at 213, which leaves
  // 173 of the letters behind them.
  expect(found.matches[0]?.preview).toBe(`${'a'.repeat(120)}Needle needle${'b'.repeat(173)}`);
  // There are exactly three matches, yet the search stops at its limit without looking further, so
  // it can't rule out more.
  expect(await store.search('run', 'needle', undefined, 3)).toMatchObject({ truncated: true });
  expect((await store.search('run', 'needle', second.id)).matches).toHaveLength(1);
  // Unlike reading, a search in an artifact of another run is no error; it just finds nothing.
  expect((await store.search('run', 'needle', other.id)).matches).toEqual([]);
  expect((await store.search('run', 'another')).matches).toEqual([]);
  // The mark stands in the tool's own data, so the text was cut before it was stored. The result
  // must be longer than the 100 characters allowed below, or no artifact would be there to search.
  const cut = { ok: true, data: { stdout: 'x'.repeat(200), truncated: true } };
  await store.storeToolResult('run', 'third', cut, 100);
  expect(found).not.toHaveProperty('incomplete');
  expect(await store.search('run', 'lost')).toMatchObject({ matches: [], incomplete: expect.any(String) });
  await expect(store.search('run', ' ')).rejects.toThrow('Artifact 搜索内容不能为空');
  await expect(store.search('run', 'x'.repeat(257))).rejects.toThrow('Artifact 搜索内容过长');
});

test('the next task of a conversation reads what the one before has kept', async () => {
  const runs = new AgentEventStore();
  const [first, second, other] = ['talk', 'talk', 'another'].map(
    (conversationId) => runs.createRun({ conversationId, task: 'look' }).id,
  );
  const { id } = await store.storeText(first ?? '', 'call', 'needle');
  expect(await store.read(second ?? '', id)).toMatchObject({ content: 'needle' });
  expect((await store.search(second ?? '', 'needle')).matches).toHaveLength(1);
  // The refusal is the same as for an id that doesn't exist, so it doesn't tell that another
  // conversation has it.
  await expect(store.read(other ?? '', id)).rejects.toThrow('Agent Artifact 不存在');
});

test('how long it is kept is settled when it is stored', async () => {
  requireHandle('store').set('app.agent.history.artifactTtlDays', 3);
  await store.storeText('three', '', 'a');
  // The rules of the setting don't accept 366, so the default of 7 days is used. The artifact
  // stored before keeps its 3 days, since the date was written with it.
  requireHandle('store').set('app.agent.history.artifactTtlDays', 366);
  await store.storeText('seven', '', 'a');
  expect(await daysLeft('three')).toBeCloseTo(3, 1);
  expect(await daysLeft('seven')).toBeCloseTo(7, 1);
});
