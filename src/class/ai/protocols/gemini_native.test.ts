/*
 * Checks `geminiBody` alone, with nothing sent: first how a conversation becomes `contents`, then
 * how the model's name and the options of a request become `generationConfig`.
 */
import { expect, test } from 'vitest';
import type { AiAdapterRequest, AiMessage } from './adapter';
import { geminiBody } from './gemini_request';

const call = {
  id: 'call-1',
  type: 'function',
  function: { name: 'inspect', arguments: '{"host":"甲"}' },
} as const;

test('a conversation becomes turns, with all results of one answer together under the names of their tools', () => {
  const state = (protocol: string, parts: unknown[]) => ({
    providerState: { protocol, content: { role: 'model', parts } },
  });
  // The id `own` differs from `call-1`, by which the conversation knows the call, so the results
  // below show which of the two is sent. With the signature the turn counts as whole, as version 3
  // and later need it.
  const written = [{ functionCall: { id: 'own', name: 'inspect', args: {} }, thoughtSignature: 's' }];
  // Two results belong to `call-1`, and one names a call that no turn has made. The last two turns
  // have neither text nor parts, and must vanish instead of becoming empty turns.
  const messages: AiMessage[] = [
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'Look.' },
    { role: 'assistant', content: '', tool_calls: [call], ...state('gemini_native', written) },
    { role: 'tool', content: '{"ok":true}', tool_call_id: 'call-1' },
    { role: 'tool', content: 'plain', tool_call_id: 'lost' },
    { role: 'tool', content: '[1]', tool_call_id: 'call-1' },
    { role: 'assistant', content: 'Yes.', ...state('gemini_native', written) },
    { role: 'assistant', content: 'No.', ...state('anthropic_messages', written) },
    { role: 'assistant', content: '' },
    { role: 'assistant', content: '', ...state('gemini_native', []) },
  ];
  const parameters = { type: 'object', properties: { host: {} } };
  const tools = [{ type: 'function', function: { name: 'inspect', parameters } }] as const;
  // `temperature` and `topP` must not show up in the body, and as no other option is set,
  // `generationConfig` is left out as well.
  const request = { model: 'gemini-3.6-flash', messages, tools: [...tools], temperature: 0.7, topP: 1 };
  // An object goes into `response` as it is; the text `plain` and the list `[1]` are wrapped under
  // `result`.
  const result = (called: object, response: object) => ({ functionResponse: { ...called, response } });
  const sent = geminiBody(request, {});
  expect(sent).toEqual({
    systemInstruction: { parts: [{ text: 'Be brief.' }] },
    tools: [
      { functionDeclarations: [{ name: 'inspect', description: '', parametersJsonSchema: parameters }] },
    ],
    contents: [
      { role: 'user', parts: [{ text: 'Look.' }] },
      { role: 'model', parts: written },
      {
        role: 'user',
        parts: [
          result({ id: 'own', name: 'inspect' }, { ok: true }),
          result({ name: 'tool' }, { result: 'plain' }),
          result({ id: 'own', name: 'inspect' }, { result: [1] }),
        ],
      },
      { role: 'model', parts: written },
      { role: 'model', parts: [{ text: 'No.' }] },
    ],
  });
});

const levels = (thinkingLevel: string) => ({ thinkingConfig: { thinkingLevel, includeThoughts: true } });
const tokens = (thinkingBudget: number) => ({ thinkingConfig: { thinkingBudget, includeThoughts: true } });

// Versions are compared as numbers, so 10 is later than 3. From 3 on, an effort becomes a level,
// and `xhigh`, which is none, becomes `HIGH`. The 2.5 family gets a budget of tokens instead,
// 16384 for `max`. The version of `gemini-2.50-pro` is 2.5 as a number, too, but the budget goes
// by the text of the name, so it gets none.
test.each<[string, Partial<AiAdapterRequest>, unknown]>([
  ['gemini-3.8-flash', { reasoningEffort: 'minimal' }, levels('LOW')],
  ['gemini-3.6-flash', { reasoningEffort: 'minimal' }, levels('MINIMAL')],
  [
    'Gemini-10-pro',
    { reasoningEffort: 'xhigh', maxOutputTokens: 1200 },
    { maxOutputTokens: 1200, ...levels('HIGH') },
  ],
  ['gemini-2.5-pro', { reasoningEffort: 'medium' }, tokens(4096)],
  ['gemini-2.5', { reasoningEffort: 'max' }, tokens(16_384)],
  ['gemini-2.50-pro', { reasoningEffort: 'max' }, undefined],
  ['gemini-2.0-flash', { reasoningEffort: 'medium' }, undefined],
  ['gemini-3.6-flash', {}, undefined],
  [
    'gemini-2.0-flash',
    { responseFormat: { json_schema: { schema: { type: 'array' } } } },
    { responseMimeType: 'application/json', responseSchema: { type: 'array' } },
  ],
])('%s is told how to think as its family takes it: %j', (model, request, expected) => {
  expect(geminiBody({ model, messages: [], ...request }, {}).generationConfig).toEqual(expected);
});
