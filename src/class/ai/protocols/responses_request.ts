/** What a request says in the Responses protocol. */
import type { AiAdapterRequest, AiMessage } from './adapter';
import { providerStateOf, systemTextOf } from './messages';

/** The models of this protocol refuse a temperature, so none is sent. */
export function responsesBody(
  {
    model,
    messages,
    tools = [],
    maxOutputTokens,
    reasoningEffort,
    toolChoice,
    responseFormat,
  }: AiAdapterRequest,
  isStream: boolean,
  extraBody: Record<string, unknown>,
): Record<string, unknown> {
  const flatTools = tools.map(({ type, function: { name, description = '', parameters } }) => ({
    type,
    name,
    description,
    parameters: parameters ?? { type: 'object', properties: {} },
  }));
  return {
    model,
    input: messages.flatMap(itemsOf),
    stream: isStream,
    instructions: systemTextOf(messages) || undefined,
    max_output_tokens: maxOutputTokens || undefined,
    reasoning: reasoningEffort ? { effort: reasoningEffort } : undefined,
    tools: flatTools.length > 0 ? flatTools : undefined,
    tool_choice: toolChoice,
    text: responseFormat === undefined ? undefined : { format: responseFormat },
    ...extraBody,
  };
}

function itemsOf({ role, content, tool_call_id, tool_calls = [], providerState }: AiMessage): unknown[] {
  if (role === 'system') return [];
  if (role === 'tool')
    return [{ type: 'function_call_output', call_id: tool_call_id ?? '', output: content }];
  const text = content ? [{ role, content }] : [];
  if (role !== 'assistant') return text;
  const native = providerStateOf(providerState, 'openai_responses')?.output;
  // Without its calls, their results would belong to nothing.
  if (Array.isArray(native) && native.length > 0) return native;
  const calls = tool_calls.map(({ id, function: called }) => ({
    type: 'function_call',
    call_id: id,
    name: called.name,
    arguments: called.arguments,
  }));
  return [...text, ...calls];
}
