/** Builds the requests of the Responses protocol. */
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterRequest, AiMessage } from './adapter';
import { argumentsText, providerStateOf, systemTextOf } from './messages';

/** The models of this protocol refuse a temperature, so none is sent. */
export function responsesBody(
  request: AiAdapterRequest,
  isStream: boolean,
  extraBody: Record<string, unknown>,
): Record<string, unknown> {
  const { model, messages, tools = [], maxOutputTokens, toolChoice, responseFormat } = request;
  const { reasoningEffort, isPlain } = request;
  const flatTools = tools.map(({ type, function: { name, description = '', parameters } }) => ({
    type,
    name,
    description,
    parameters: parameters ?? { type: 'object', properties: {} },
    // Otherwise the service has the model fill in what may be left out.
    strict: false,
  }));
  return {
    model,
    input: messages.flatMap(itemsOf),
    stream: isStream,
    // The service isn't to keep what was read on servers. So the model's reasoning has to travel with each
    // request, encrypted.
    store: false,
    instructions: systemTextOf(messages) || undefined,
    max_output_tokens: maxOutputTokens || undefined,
    tools: flatTools.length > 0 ? flatTools : undefined,
    tool_choice: toolChoice,
    text: responseFormat === undefined ? undefined : { format: responseFormat },
    ...(!isPlain && {
      include: ['reasoning.encrypted_content'],
      reasoning: reasoningEffort ? { effort: reasoningEffort } : undefined,
    }),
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
  // An empty list is of no use: without the calls in it, their results would belong to nothing.
  if (Array.isArray(native) && native.length > 0) return withoutLostThoughts(native);
  const calls = tool_calls.map(({ id, function: called }) => ({
    type: 'function_call',
    call_id: id,
    name: called.name,
    arguments: argumentsText(called.arguments),
  }));
  return [...text, ...calls];
}

/**
 * Leaves out thoughts that came without their encrypted text: they are known by their ids alone, and the
 * service keeps none. What followed such a thought loses its id, too, since that belongs to the thought and
 * would be refused.
 */
function withoutLostThoughts(items: unknown[]): unknown[] {
  const isLost = (item: unknown) =>
    isPlainRecord(item) && item.type === 'reasoning' && !item.encrypted_content;
  const readable = items.map((item) =>
    isPlainRecord(item) && item.type === 'function_call'
      ? { ...item, arguments: argumentsText(String(item.arguments ?? '')) }
      : item,
  );
  if (!items.some(isLost)) return readable;
  return readable.flatMap((item) => {
    if (isLost(item) || !isPlainRecord(item)) return [];
    const { id: _, ...rest } = item;
    return rest;
  });
}
