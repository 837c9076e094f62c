/*
 * Lets a scripted model ask for tools in whole runs, and checks what the tools are given and what
 * the next request to the model says. The first test is about the ids that tie results to calls,
 * the second about arguments that a model has written in an unusual form. Both register a tool
 * that notes its input, so they see the arguments after they were prepared.
 */
import { expect, test } from 'vitest';
import { openAgentRuns, tool } from '../../../../../test/peers/agent_runs';

/** The ids of calls and of results in a request, whatever its protocol calls them. */
function idsIn(value: unknown): { calls: unknown[]; results: unknown[] } {
  const ids = { calls: [] as unknown[], results: [] as unknown[] };
  const walk = (part: unknown): void => {
    if (typeof part !== 'object' || part === null) return;
    const record = part as Record<string, unknown>;
    if (record.type === 'function_call') ids.calls.push(record.call_id);
    // The definition of a tool in a request can have the type "function", too, but no id, so it
    // isn't counted as a call.
    if (record.type === 'tool_use' || (record.type === 'function' && record.id)) ids.calls.push(record.id);
    const result = record.tool_use_id ?? record.tool_call_id;
    if (record.type === 'function_call_output') ids.results.push(record.call_id);
    else if (result) ids.results.push(result);
    Object.values(record).forEach(walk);
  };
  walk(value);
  return ids;
}

test.each([
  ['anthropic', 'repeats', 'toolu_0'],
  ['openai', 'repeats', 'call_0'],
  ['openai', 'leaves out', ''],
  ['deepseek', 'leaves out', ''],
  ['google', 'leaves out', ''],
])('each call is carried out and answered, though %s %s ids', async (vendor, _, id) => {
  const agent = await openAgentRuns(vendor);
  const done: unknown[] = [];
  agent.tools.register(
    tool('note', async (_context, { text }) => {
      done.push(text);
      return { ok: true, data: `noted ${text}` };
    }),
  );
  // All three calls get the same id, two within one answer and one in the next, so both kinds of
  // repetition occur.
  const note = (text: string) => ({ name: 'note', arguments: { text }, id });
  agent.script.push({ toolCalls: [note('a'), note('b')] }, { toolCalls: [note('c')] }, { text: 'done' });
  const runId = agent.start();
  expect(await agent.launch(runId)).toEqual({ status: 'completed', content: 'done' });
  expect(done).toEqual(['a', 'b', 'c']);
  const last = agent.questions.at(-1)?.body;
  const { calls, results } = idsIn(last);
  expect(results).toEqual(calls);
  // Requests to Google show no ids here, so both lists are empty and only the order of the texts
  // below tells that the answers fit.
  expect(new Set(calls).size).toBe(vendor === 'google' ? 0 : 3);
  expect(JSON.stringify(last)).toMatch(/noted a.*noted b.*noted c/);
  const rows = agent.store.listToolCalls(runId);
  expect(rows.map(({ status }) => status)).toEqual(['completed', 'completed', 'completed']);
  await agent.close();
});

// Only "content" is required, so its empty text stays while the empty "validator" and the null
// "limit" go. In the second case "content" is declared a string and stays as written, whereas
// "list" is parsed, and then its first item as well; "a" is no JSON object and stays a text.
test.each<[string, properties: object, written: object, meant: object]>([
  [
    'filled in with nothing counts as left out, where it may be',
    { content: { type: 'string' }, validator: { type: 'string' }, limit: { type: 'integer' } },
    { content: '', validator: '', limit: null },
    { content: '' },
  ],
  [
    'written as JSON within a text counts as what that says, where no text is expected',
    { content: { type: 'string' }, list: { type: 'array', items: { type: 'object' } } },
    { content: '{"a":1}', list: '["{\\"a\\":1}", {"a":2}, "a"]' },
    { content: '{"a":1}', list: [{ a: 1 }, { a: 2 }, 'a'] },
  ],
])('what a model has %s', async (_, properties, written, meant) => {
  const agent = await openAgentRuns();
  const given: unknown[] = [];
  const parameters = { type: 'object', required: ['content'], properties };
  const execute = async (_context: unknown, input: unknown) => {
    given.push(input);
    return { ok: true, data: '' };
  };
  agent.tools.register(
    tool('write', execute, { definition: { name: 'write', description: '', parameters } }),
  );
  agent.script.push({ toolCalls: [{ name: 'write', arguments: written }] }, { text: 'done' });
  expect(await agent.launch(agent.start())).toMatchObject({ status: 'completed' });
  expect(given).toEqual([meant]);
  await agent.close();
});
