import { expect, test } from 'vitest';
import { callTool } from '../../../../test/peers/agent_tools';
import { openHandles } from '../../../../test/peers/handles';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { artifactDiffTool, buildBoundedArtifactDiff } from './artifact_diff';

const lines = (count: number) => Array.from({ length: count }, (_, at) => `${at}`).join('\n');

test.each([
  ['a\nb\nc', 'a\nx\nc', '  a\n+ x\n- b\n  c'],
  ['', 'a', '+ a\n- '],
  ['a\r\n', 'a\n', '+ a\n- a\r\n  '],
  ['a\nb\nc\nd', 'b\nd\ne', '- a\n  b\n- c\n  d\n+ e'],
])('%j against %j', (left, right, diff) => {
  expect(buildBoundedArtifactDiff(left, right)).toEqual({ diff, truncated: false });
});

test('a long comparison ends early, and says so', () => {
  expect(buildBoundedArtifactDiff(lines(400), lines(400)).truncated).toBe(false);
  const { diff, truncated } = buildBoundedArtifactDiff(lines(401), lines(400));
  expect([diff.split('\n').length, truncated]).toEqual([400, true]);
  const long = 'a'.repeat(23_998);
  expect(buildBoundedArtifactDiff(long, long)).toEqual({ diff: `  ${long}`, truncated: false });
  expect(buildBoundedArtifactDiff(`${long}b`, `${long}b`)).toEqual({ diff: `  ${long}`, truncated: true });
});

test('a run compares what is its own', async () => {
  const handles = openHandles();
  const store = async (text: string) =>
    (await new DatabaseAgentArtifactStore().storeText('run', 'call', text)).id;
  const [short, long] = [await store('a'), await store(`a\n${'b'.repeat(64_000)}`)];
  const compare = (leftArtifactId: string, rightArtifactId: string, runId = 'run') =>
    callTool(artifactDiffTool, { leftArtifactId, rightArtifactId }, [], { runId });
  expect(await compare(` ${short} `, short)).toEqual({
    ok: true,
    data: { leftArtifactId: short, rightArtifactId: short, diff: '  a', truncated: false },
  });
  expect(await compare(short, long)).toMatchObject({ data: { truncated: true } });
  await expect(compare(short, ' ')).rejects.toThrow('Artifact ID 不能为空');
  await expect(compare(short, short, 'other')).rejects.toThrow('Agent Artifact 不存在');
  handles.close();
});
