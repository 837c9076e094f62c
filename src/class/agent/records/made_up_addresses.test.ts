/*
 * Checks when `isMadeUpAddress` holds an address back, by writing runs, tool calls and page texts
 * to the store and then asking about the arguments of a call that might come next. The runs share
 * the conversation 'talk', so tasks and calls of an earlier run count for a later one. An address
 * can be held back only once the conversation may know a machine: `look` brings that about with a
 * call on a terminal, and `rememberedRunIds` does it without one. The later tests use up the
 * allowance of five requests to addresses that only pages or search results have named.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Handles, openHandles } from '../../../../test/peers/handles';
import type { AgentResourceRef } from '../../../types/agent_resource';
import { DatabaseAgentArtifactStore } from './artifacts';
import { AgentEventStore } from './event_store';
import { isMadeUpAddress, WEB_SOURCE } from './made_up_addresses';

/**
 * A call with a target counts as one on a machine; those without, such as a web search, don't.
 */
const WEB: AgentResourceRef = { kind: 'terminal', connectionId: 'web' };
const store = new AgentEventStore();
let handles: Handles;
beforeEach(() => {
  handles = openHandles();
});
afterEach(() => handles.close());

/**
 * Goes on counting across the tests, so calls with equal arguments still differ in their `callId`.
 */
let calls = 0;
function call(
  runId: string,
  toolName: string,
  args: object,
  data: object = {},
  targetRef?: AgentResourceRef,
) {
  const callId = `call ${calls++}`;
  const made = { runId, callId, toolName, toolVersion: '1', arguments: { ...args }, targetRef };
  // Only calls with approval 'not_required' count towards the allowance, so another value here
  // would let the last test pass all seven ports.
  const { id } = store.createToolCall({ ...made, risk: 'controlled', approval: 'not_required' });
  store.updateToolCall(id, { status: 'completed', output: { ok: true, data } });
}

const begin = (task: string, more = {}) => store.createRun({ conversationId: 'talk', task, ...more }).id;
const look = (runId: string) => call(runId, 'file_read', { path: '/a' }, {}, WEB);
/**
 * Hides the global `fetch` in this file: it builds arguments, and nothing is requested.
 */
const fetch = (url: string) => ({ url });
const probe = (mode: string, host: string, more: object = {}) => ({ mode, host, ...more });

const TASK = `Is https://shop.example/status?full=1 up, and 请看https://文档.example/指南，然后 db.shop.example:7777?
See [the manual](http://docs.example/a) (or Wiki.example).`;

// A shorter path, other capitals in the path or a needless `%73` for `s` make an address a new
// one, as each such choice could carry a secret. Capitals in the host and the part after `#`
// don't. A host written without a port may be tried on 5432, but `db.shop.example:7777` stands for
// that port alone.
test.each<[boolean, Record<string, unknown>]>([
  [false, fetch('https://shop.example/status?full=1#part')],
  [false, fetch('https://SHOP.example/status?full=1')],
  [true, fetch('https://shop.example/Status?full=1')],
  [true, fetch('https://shop.example/status?full=1&a=hunter2')],
  [true, fetch('https://shop.example/statu')],
  [true, fetch('https://shop.example/%73tatus?full=1')],
  [true, fetch('https://hunter2.shop.example/')],
  [false, fetch('https://xn--7dvp7d.example/%E6%8C%87%E5%8D%97')],
  [false, fetch('http://docs.example/a')],
  [false, fetch('https://wiki.example')],
  [false, probe('dns', 'shop.example')],
  [false, probe('dns', 'WIKI.example')],
  [true, probe('dns', 'a.wiki.example')],
  [false, probe('tcp', 'wiki.example', { port: 5432 })],
  [false, probe('tcp', 'db.shop.example', { port: 7777 })],
  [true, probe('tcp', 'db.shop.example', { port: 7778 })],
  [false, probe('http', 'wiki.example')],
  [false, probe('http', 'shop.example', { path: '/status?full=1' })],
  [true, probe('http', 'shop.example', { path: '/hunter2/%2e%2e/status?full=1' })],
  [true, probe('http', 'shop.example', { path: '/status?full=2' })],
  [false, probe('http', '127.0.0.1', { path: '/health', port: 3000 })],
  [true, probe('http', '127.0.0.1.example.com')],
])(
  'once a machine was looked at, an address is made up unless the person has written all of it: %s %j',
  (isMadeUp, args) => {
    const first = begin(TASK);
    const runId = begin('go on');
    // The same arguments pass before the look, as there is nothing yet that they could give away.
    expect(isMadeUpAddress(runId, args, '')).toBe(false);
    look(first);
    expect(isMadeUpAddress(runId, args, '')).toBe(isMadeUp);
  },
);

test('a search result is known, but not what was searched for, and pages can’t spell a secret with their addresses', async () => {
  const runId = begin('look around', { rememberedRunIds: ['other'] });
  const results = [{ title: 'Help', url: 'https://help.example/page', snippet: '' }];
  call(runId, 'web_search', { query: 'x' }, { query: 'https://a.example/hunter2', results });
  expect(isMadeUpAddress(runId, fetch('https://help.example/page'), '')).toBe(false);
  // This address stands only in the `query` beside the results, which is the model's own wording.
  expect(isMadeUpAddress(runId, fetch('https://a.example/hunter2'), '')).toBe(true);
  expect(isMadeUpAddress(runId, fetch('https://a.example/hunter2'), 'see a.example/hunter2.')).toBe(false);
  expect(isMadeUpAddress(runId, probe('dns', 'a.example'), 'see a.example/hunter2')).toBe(false);
  const words = ['abandon', 'ability', 'able', 'about', 'above', 'absent'];
  const text = words.map((word) => `http://a.example/${word}`).join('\n');
  await new DatabaseAgentArtifactStore().storeText(runId, 'page', text, { type: WEB_SOURCE });
  // Each address that passes is recorded as a call before the next is asked about. So the first
  // five words pass, and the sixth finds five earlier calls and is held back.
  const spelt = words.filter((word) => {
    const args = fetch(`http://a.example/${word}`);
    if (isMadeUpAddress(runId, args, '')) return false;
    call(runId, 'web_fetch', args);
    return true;
  });
  expect(spelt).toHaveLength(5);
});

test('tests of the machine itself, and an address that was refused, leave the addresses of pages as they are', async () => {
  const runId = begin('look around', { rememberedRunIds: ['other'] });
  const text = 'See http://a.example/help';
  await new DatabaseAgentArtifactStore().storeText(runId, 'page', text, { type: WEB_SOURCE });
  // Five probes would use up the allowance if they counted, and the page's address would then be
  // held back.
  for (const port of [3000, 3001, 3002, 3003, 3004])
    call(runId, 'ssh_network_probe', probe('http', '127.0.0.1', { port }), {}, WEB);
  call(runId, 'web_fetch', fetch('http://10.0.0.1/'));
  expect(isMadeUpAddress(runId, fetch('http://a.example/help'), '')).toBe(false);
});

test('the host of a search result is told next to nothing by the choice of a port', () => {
  const runId = begin('look around', { rememberedRunIds: ['other'] });
  call(runId, 'web_search', { query: 'x' }, { results: [{ url: 'https://help.example/' }] });
  const ports = [21, 22, 25, 53, 80, 110, 143];
  const tried = ports.filter((port) => {
    const args = probe('tcp', 'help.example', { port });
    if (isMadeUpAddress(runId, args, '')) return false;
    call(runId, 'ssh_network_probe', args, {}, WEB);
    return true;
  });
  expect(tried).toHaveLength(5);
});
