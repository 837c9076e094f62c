/*
 * Pins the exact text of the line diff, first through buildBoundedArtifactDiff alone and then
 * through the tool that reads both texts from the store. The early tests cover small texts, long
 * texts with distant changes and comparisons that stop before the end. The last one opens a
 * database, stores two texts for one run and checks what the tool adds: trimmed IDs, the cut of
 * long texts and the tie to the run.
 */
import { expect, test } from 'vitest';
import { callTool } from '../../../../test/peers/agent_tools';
import { openHandles } from '../../../../test/peers/handles';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { artifactDiffTool } from './artifact_diff';
import { buildBoundedArtifactDiff } from './line_diff';

// In a changed place the added lines come before the removed ones. An empty text counts as one
// empty line, hence the bare "- " in the second row. A carriage return belongs to its line, so the
// same word with another line ending is a change. A final newline that both texts have adds no
// line to the diff, while one that only the left has shows as a removed empty line.
test.each([
  ['a\nb\nc', 'a\nx\nc', '  a\n+ x\n- b\n  c'],
  ['', 'a', '+ a\n- '],
  ['a\r\n', 'a\n', '+ a\n- a\r'],
  ['a\n', 'a', '  a\n- '],
  ['a\nb\nc\nd', 'b\nd\ne', '- a\n  b\n- c\n  d\n+ e'],
  ['a\nb', 'a\nb', '… 2 行相同'],
  ['a', 'a\na', '+ a\n  a'],
])('%j against %j', async (left, right, diff) => {
  expect(await buildBoundedArtifactDiff(left, right)).toEqual({ diff, truncated: false });
});

const numbered = (count: number, changes: Record<number, string> = {}) =>
  Array.from({ length: count }, (_, at) => changes[at + 1] ?? `${at + 1}`).join('\n');

test('differences are found wherever they are in long texts', async () => {
  const changed = numbered(1900, { 2: '2\nnew', 900: 'x', 1899: '' });
  expect(await buildBoundedArtifactDiff(numbered(1900), changed)).toEqual({
    diff: [
      ...[
        '  1',
        '  2',
        '+ new',
        '  3',
        '  4',
        '  5',
        '… 891 行相同',
        '  897',
        '  898',
        '  899',
        '+ x',
        '- 900',
      ],
      ...['  901', '  902', '  903', '… 992 行相同', '  1896', '  1897', '  1898', '+ ', '- 1899', '  1900'],
    ].join('\n'),
    truncated: false,
  });
  const longer = `${numbered(5)}\n${'more\n'.repeat(900)}${numbered(900)}`;
  const { diff, truncated } = await buildBoundedArtifactDiff(`${numbered(5)}\n${numbered(900)}`, longer);
  // Of the five shared lines at the start, two fold into one mark and three stay. Then come the
  // 900 added lines, three equal ones and the mark for the other 897, which makes 908.
  expect([diff.split('\n').length, truncated]).toEqual([3 + 1 + 900 + 3 + 1, false]);
});

test('a comparison that ends early says where', async () => {
  const others = Array.from({ length: 401 }, (_, at) => `other ${at}`).join('\n');
  expect(await buildBoundedArtifactDiff(`1\n${others}\n`, `1\n${numbered(401)}\n`)).toEqual({
    diff: '… 1 行相同\n… 左侧第 2 行、右侧第 2 行起未比较',
    truncated: true,
  });
  const long = 'a'.repeat(24_000);
  const { diff, truncated } = await buildBoundedArtifactDiff(`${long}\n1\n1\n1\nb`, 'c\n1\n1\n1\nd');
  expect([diff.length < 24_100, diff.split('\n').at(-1), truncated]).toEqual([
    true,
    '… 左侧第 5 行、右侧第 5 行起未比较',
    true,
  ]);
});

test('a run compares what is its own', async () => {
  const handles = openHandles();
  const store = async (text: string) =>
    (await new DatabaseAgentArtifactStore().storeText('run', 'call', text)).id;
  // The second text has 64,002 characters, two more than the tool reads of each side, so its
  // comparison has to be marked as truncated.
  const [short, long] = [await store('a'), await store(`a\n${'b'.repeat(64_000)}`)];
  const compare = (leftArtifactId: string, rightArtifactId: string, runId = 'run') =>
    callTool(artifactDiffTool, { leftArtifactId, rightArtifactId }, [], { runId });
  // The spaces around the left ID are dropped before the lookup, and the result names the trimmed
  // ID.
  expect(await compare(` ${short} `, short)).toEqual({
    ok: true,
    data: { leftArtifactId: short, rightArtifactId: short, diff: '… 1 行相同', truncated: false },
  });
  expect(await compare(short, long)).toMatchObject({ data: { truncated: true } });
  await expect(compare(short, ' ')).rejects.toThrow('Artifact ID 不能为空');
  await expect(compare(short, short, 'other')).rejects.toThrow('Agent Artifact 不存在');
  handles.close();
});
