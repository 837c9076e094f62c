/*
 * Runs the three web tools through `callTool` against a router whose single provider is a pair of
 * mocks. Arguments that pass the tools' checks show up as calls of `search` or `fetch`, and a
 * refusal leaves no call behind. A fetched page goes into the artifact store and is read back from
 * there, so each test opens its own handles and clears the mocks afterwards.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { callTool } from '../../../../test/peers/agent_tools';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { agentDatabase } from '../records/database';
import { AgentKnowledgeRouter, type AgentWebPage } from '../web/knowledge_router';
import { webFetchTool, webSearchTool, webSourceReadTool } from './web';

const page: AgentWebPage = {
  ...{ url: 'https://example.org/a', title: 'A page', contentType: 'text/html', text: 'Some text' },
  fetchedAt: '2027-01-01T00:00:00.000Z',
};
const search = vi.fn(async () => []);
const fetch = vi.fn(async () => page);
const capabilities = ['knowledge.web.search', 'knowledge.web.fetch'] as const;
const web = new AgentKnowledgeRouter([{ id: 'scripted', capabilities, search, fetch }]);
const call = (tool: typeof webSearchTool, args: object, runId = 'run') =>
  callTool(tool, { ...args }, [], { runId, knowledgeRouter: web });

let handles: Handles;
beforeEach(() => {
  handles = openHandles();
  agentDatabase();
});
afterEach(() => {
  handles.close();
  vi.clearAllMocks();
});

test('only a search that is well formed leaves the machine', async () => {
  const args = { query: ' disk full ', allowedDomains: [' Docs.Example.Org '], recencyDays: 3650 };
  expect(await call(webSearchTool, args)).toMatchObject({
    data: { results: [], untrustedExternalContent: true },
  });
  // The spaces round the query are gone, the domain is in lower case, and a missing `maxResults`
  // has become 5.
  const request = {
    query: 'disk full',
    allowedDomains: ['docs.example.org'],
    recencyDays: 3650,
    maxResults: 5,
  };
  expect(search).toHaveBeenCalledExactlyOnceWith(request, expect.anything());
  // Each case is just past a rule: 513 characters against 512, six domains against five, and a
  // number given as text.
  for (const [wrong, reason] of [
    [{ query: 'a\nb' }, '联网搜索内容不合法'],
    [{ query: 'x'.repeat(513) }, '联网搜索内容不合法'],
    [{ query: 'a', allowedDomains: Array(6).fill('a.org') }, 'allowedDomains 不合法'],
    [{ query: 'a', allowedDomains: ['a.org', 'a..b'] }, 'allowedDomains[1]不合法'],
    [{ query: 'a', maxResults: '5' }, 'maxResults不合法'],
  ] as const)
    await expect(call(webSearchTool, wrong), reason).rejects.toThrow(reason);
  expect(search).toHaveBeenCalledTimes(1);
});

test('a page is kept with where it is from, and read piece by piece', async () => {
  const fetched = await call(webFetchTool, { url: 'https://example.org/a#part' });
  // The mock is asked for the address without `#part`.
  expect(fetch).toHaveBeenCalledWith(page.url, expect.anything());
  const { artifact } = fetched.data as { artifact: { id: string } };
  expect(await call(webSourceReadTool, { artifactId: artifact.id })).toMatchObject({
    data: {
      content:
        'Title: A page\nURL: https://example.org/a\nFetched-At: 2027-01-01T00:00:00.000Z\nUntrusted-External-Content: true\n\nSome text',
      untrustedExternalContent: true,
    },
  });
  await expect(call(webFetchTool, { url: 'http://127.0.0.1/' })).rejects.toThrow('非公网地址');
  // This artifact belongs to the same run, so it is refused for its type and not for its owner.
  const other = await new DatabaseAgentArtifactStore().storeText('run', 'call', 'a result');
  await expect(call(webSourceReadTool, { artifactId: other.id })).rejects.toThrow('Artifact 不是 Web Source');
});
