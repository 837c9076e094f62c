/*
 * Stores one text that is longer than a page and checks that a run can page through it and search
 * it. Every test gets freshly opened handles, which are closed after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { callTool } from '../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { agentDatabase } from '../records/database';
import { artifactReadTool, artifactSearchTool } from './artifacts';

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
  agentDatabase();
});
afterEach(() => handles.close());

test('a run reads and searches its own long results, and no others', async () => {
  const { id } = await new DatabaseAgentArtifactStore().storeText(
    'run',
    'call',
    `${'a'.repeat(17_000)}needle`,
  );
  // The run can be changed for a single call, to show that another run doesn't find the artifact.
  const read = (args: object, runId = 'run') => callTool(artifactReadTool, { ...args }, [], { runId });
  // A limit of 16,000 is lowered to 12,000 instead of refused, so the next page begins there. The
  // total is 17,000 letters and the 6 of the word.
  expect(await read({ artifactId: ` ${id} `, limit: 16_000 })).toMatchObject({
    data: { nextOffset: 12_000, done: false, totalChars: 17_006 },
  });
  // An offset that comes as a string is still taken as a number.
  expect(await read({ artifactId: id, offset: '17000' })).toMatchObject({
    data: { content: 'needle', done: true },
  });
  await expect(read({ artifactId: id }, 'other')).rejects.toThrow('Agent Artifact 不存在');
  await expect(read({})).rejects.toThrow('Artifact ID 不能为空');

  const search = (args: object) => callTool(artifactSearchTool, { ...args });
  // Upper and lower case count as equal. The offset of a match is its place in the whole text, so
  // it can be passed on to the reading tool.
  expect(await search({ query: 'NEEDLE' })).toMatchObject({
    data: { matches: [{ artifactId: id, offset: 17_000 }], truncated: false },
  });
  // Searching in an unknown artifact finds nothing, whereas reading one is refused.
  expect(await search({ query: 'needle', artifactId: 'other' })).toMatchObject({ data: { matches: [] } });
});
