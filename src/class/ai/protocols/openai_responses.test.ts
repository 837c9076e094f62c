/*
 * Checks how the Responses protocol is written and read, without a network: responsesBody makes
 * the body, ResponsesStream gathers events, and readResponsesAnswer reads an answer in one piece.
 * The same call stands here in two forms, call as the program keeps it and callItem as the service
 * has it, and the tests expect one to become the other in both directions.
 */
import { expect, test } from 'vitest';
import type { AiAdapterRequest, AiMessage, AiStreamEvent } from './adapter';
import { ResponsesStream, readResponsesAnswer } from './responses_answer';
import { responsesBody } from './responses_request';

const call = {
  id: 'call-1',
  type: 'function',
  function: { name: 'inspect', arguments: '{"host":"甲"}' },
} as const;
/**
 * Has no text of its own, so only its call becomes an item. Its reasoning isn't sent as text
 * either.
 */
const turn: AiMessage = { role: 'assistant', content: '', tool_calls: [call], reasoning_content: 'hm' };
/**
 * Temperature and topP are set in order to be missed: the body expected for this model has
 * neither.
 */
const request: AiAdapterRequest = {
  model: 'gpt-6-luna',
  messages: [
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'Look.' },
    turn,
    { role: 'tool', content: '{"ok":true}', tool_call_id: 'call-1' },
  ],
  temperature: 0.7,
  topP: 0.9,
};
const callItem = { type: 'function_call', call_id: 'call-1', name: 'inspect', arguments: '{"host":"甲"}' };

test('a conversation becomes items, and what the model wrote goes back as it was', () => {
  const tools = [{ type: 'function', function: { name: 'inspect' } }] as const;
  const more = { tools: [...tools], maxOutputTokens: 1200, reasoningEffort: 'none', responseFormat: 'f' };
  // Goes through JSON as it would on its way out, so members that are undefined fall away. A tool
  // with only a name gets an empty description and a schema without properties.
  expect(JSON.parse(JSON.stringify(responsesBody({ ...request, ...more }, true, { user: 'me' })))).toEqual({
    model: 'gpt-6-luna',
    stream: true,
    instructions: 'Be brief.',
    input: [
      { role: 'user', content: 'Look.' },
      callItem,
      { type: 'function_call_output', call_id: 'call-1', output: '{"ok":true}' },
    ],
    max_output_tokens: 1200,
    reasoning: { effort: 'none' },
    tools: [
      {
        ...{ type: 'function', name: 'inspect', description: '', strict: false },
        parameters: { type: 'object', properties: {} },
      },
    ],
    text: { format: 'f' },
    store: false,
    include: ['reasoning.encrypted_content'],
    user: 'me',
  });
  // Reasoning with its encrypted content can go back, so this output is sent unchanged instead of
  // being built from the turn.
  const native = [{ type: 'reasoning', id: 'r', encrypted_content: 'x' }, callItem];
  // Without the encrypted content the saved output is no use. The call is then built anew from
  // tool_calls, and so lacks the id 'fc_1'.
  const lost = [
    { type: 'reasoning', id: 'r' },
    { ...callItem, id: 'fc_1' },
  ];
  // An empty output and the state of another protocol lead to the same: the turn itself is the
  // source.
  const cases: [protocol: string, output: unknown[], sent: unknown[]][] = [
    ['openai_responses', native, native],
    ['openai_responses', lost, [callItem]],
    ['openai_responses', [], [callItem]],
    ['gemini_native', native, [callItem]],
  ];
  for (const [protocol, output, sent] of cases) {
    const messages = [{ ...turn, providerState: { protocol, output } }];
    expect(responsesBody({ model: 'm', messages }, true, {}).input).toEqual(sent);
  }
});

const said = (delta: string) => ({ type: 'response.output_text.delta', delta });
const done = (item: object) => ({ type: 'response.output_item.done', item });
/**
 * The last event, whose response is an account of the whole answer. Tests pass something other
 * than a list as output, too.
 */
const completed = (output: unknown, more = {}) => ({
  type: 'response.completed',
  response: { id: 'r', model: 'own', status: 'completed', output, ...more },
});
/**
 * The refusal has no text and must add nothing to the content.
 */
const message = { type: 'message', content: [{ type: 'output_text', text: '好' }, { type: 'refusal' }] };
const thought = { type: 'reasoning', summary: [{ text: '想' }] };

function listen(events: Record<string, unknown>[], hasLastEvent = false) {
  const heard: AiStreamEvent[] = [];
  const stream = new ResponsesStream('asked', (event) => heard.push(event));
  // The stream must call exactly the completed event its last. If it is the fourth, both sides
  // give 3; if there is none, both give -1.
  expect(events.map((event) => stream.take(event)).indexOf(true)).toBe(
    events.findIndex(({ type }) => type === 'response.completed'),
  );
  return { heard, result: stream.result(hasLastEvent) };
}

// Each row brings the same text and call by another way. The saved output is that of the last
// account if it lists something, else the items that were done, as with [] and 'none'. An account
// that comes alone causes no deltas, though its text is in the result.
test.each<[string, Record<string, unknown>[], heard: string, output: unknown]>([
  ['in the last account only', [completed([thought, message, callItem])], '', [thought, message, callItem]],
  [
    'in events only',
    [said('好'), done(thought), done(callItem), completed([])],
    'delta tool_call_delta',
    [thought, callItem],
  ],
  [
    'text in events, calls in the account',
    [said('好'), completed([thought, message, callItem])],
    'delta',
    [thought, message, callItem],
  ],
  [
    'text at its end only',
    [{ type: 'response.output_text.done', text: '好' }, done(callItem), completed('none')],
    'delta tool_call_delta',
    [callItem],
  ],
  [
    'text in events and at its end',
    [said('好'), { type: 'response.output_text.done', text: '好' }, completed([callItem])],
    'delta',
    [callItem],
  ],
])('an answer counts wherever it comes: %s', (_, events, kinds, output) => {
  const { result, heard } = listen(events);
  // Text that came in a delta and again at its end must count once, so '好好' would be wrong.
  expect(result).toMatchObject({ id: 'r', model: 'own', content: '好', toolCalls: [call] });
  expect(result.providerState).toEqual({ protocol: 'openai_responses', output });
  expect(heard.map(({ type }) => type).join(' ')).toBe(kinds);
});

// No account has come, so the model is the one asked for, and without items there is no state to
// save.
test('a gateway’s own end will do when an answer has come', () => {
  expect(listen([said('好')], true).result).toMatchObject({
    content: '好',
    finishReason: 'completed',
    model: 'asked',
  });
  expect(listen([said('好')], true).result.providerState).toBeUndefined();
});

// The boolean tells whether the stream ended with a mark of its own. Even with it, a mere
// beginning is no answer; without it, text that has already come isn't enough.
test.each<[string, Record<string, unknown>[], boolean, object]>([
  [
    'nothing but a beginning',
    [{ type: 'response.created', response: { id: 'r' } }],
    true,
    { code: 'incomplete_stream', type: 'network_error' },
  ],
  ['half a text', [said('半')], false, { code: 'incomplete_stream', type: 'network_error' }],
  [
    'too long a text',
    [{ type: 'response.incomplete', response: { incomplete_details: { reason: 'max_output_tokens' } } }],
    false,
    { code: 'incomplete_response', message: '响应达到最大输出 Token 限制，未能生成完整结果' },
  ],
  [
    'a text withheld',
    [{ type: 'response.incomplete', response: {} }],
    false,
    { code: 'incomplete_response', message: '未完成本次响应，请重试' },
  ],
  [
    'an error',
    [{ type: 'error', code: 'rate_limit_exceeded', message: '慢' }],
    false,
    { code: 'rate_limit_exceeded', message: '慢' },
  ],
  [
    'a failure',
    [{ type: 'response.failed', response: { error: { code: 'x', message: '坏' } } }],
    false,
    { code: 'x', message: '坏' },
  ],
  [
    'a failure without words',
    [{ type: 'response.failed' }],
    false,
    { message: 'Responses API stream failed' },
  ],
])('no answer: %s', (_, events, hasLastEvent, error) => {
  // Some rows fail while an event is taken, others only when the result is asked for, so the whole
  // of listen is wrapped.
  expect(() => listen(events, hasLastEvent)).toThrow(
    expect.objectContaining({ data: expect.objectContaining(error) }),
  );
});

test('a whole answer says what a streamed one does', () => {
  const usage = { input_tokens: 1, output_tokens: 2, total_tokens: 3 };
  // Takes the account out of its event, so that both ways of reading are held to the same data.
  const { response } = completed([thought, message, callItem], { usage });
  expect(readResponsesAnswer(response)).toMatchObject({
    content: '好',
    reasoning: '想',
    toolCalls: [call],
    usage: { promptTokens: 1, completionTokens: 2, totalTokens: 3 },
  });
  // A text beside the output will do, even without a status. Only a status that says incomplete,
  // or an error, makes the answer fail.
  expect(readResponsesAnswer({ output_text: '好' }).content).toBe('好');
  expect(() => readResponsesAnswer({ status: 'incomplete' })).toThrow('未完成');
  expect(() => readResponsesAnswer({ error: { message: '坏' } })).toThrow('坏');
});
