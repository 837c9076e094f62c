/** What a request says in the Messages protocol. */
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterRequest, AiMessage, AiTool } from './adapter';
import { markForCache } from './cache_marks';
import { parseArguments, providerStateOf, systemTextOf } from './messages';

/** These are told how long to think; every other one decides by itself. Exactly these names. */
const ANTHROPIC_EXTENDED_THINKING_MODELS = [
  'claude-opus-4-5',
  'claude-sonnet-4-5',
  'claude-haiku-4-5',
  'claude-opus-4-1',
];
/** Of those, the ones that can also be told how hard to try. */
const ANTHROPIC_EXTENDED_EFFORT_MODELS = ['claude-opus-4-5'];
/** Of those, the ones that can think between two tool calls when they are asked to. */
export const ANTHROPIC_INTERLEAVED_THINKING_MODELS = [
  'claude-opus-4-5',
  'claude-sonnet-4-5',
  'claude-opus-4-1',
];

const THINKING_TOKENS: Record<string, number> = {
  low: 4096,
  medium: 8192,
  high: 16_384,
  xhigh: 32_768,
  max: 49_152,
};
/** The least that the service takes, and what is kept for the answer itself. */
const MIN_THINKING_TOKENS = 1024;
const DEFAULT_OUTPUT_TOKENS = { extended: 16_384, adaptive: 4096 };

type Block = Record<string, unknown>;

export interface AnthropicTurn {
  role: 'user' | 'assistant';
  content: string | Block[];
}

export function anthropicBody(
  request: AiAdapterRequest,
  stream: boolean,
  extraBody: Record<string, unknown>,
): Record<string, unknown> {
  const { model, messages, tools, reasoningEffort } = request;
  const isExtended = ANTHROPIC_EXTENDED_THINKING_MODELS.includes(model);
  const outputTokens = Number(extraBody.max_tokens) || outputLimit(request, isExtended);
  const system = systemTextOf(messages);
  const turns = turnsOf(messages);
  const takesEffort = !isExtended || ANTHROPIC_EXTENDED_EFFORT_MODELS.includes(model);
  return {
    model,
    stream,
    max_tokens: outputTokens,
    // Only work with tools goes on with the same beginning.
    ...(tools?.length
      ? { ...markForCache(system, turns), tools: tools.map(toolOf) }
      : { messages: turns, ...(system && { system }) }),
    ...extraBody,
    // What the answer is read by: it needs the reasoning in the form that the model gives.
    thinking: isExtended
      ? extendedThinking(reasoningEffort, outputTokens)
      : { type: 'adaptive', display: 'summarized' },
    ...(reasoningEffort && takesEffort && { output_config: { effort: reasoningEffort } }),
  };
}

/** The protocol wants a limit in any case. */
function outputLimit(
  { maxOutputTokens = 0, possibleOutputTokens = 0 }: AiAdapterRequest,
  isExtended: boolean,
): number {
  const { extended, adaptive } = DEFAULT_OUTPUT_TOKENS;
  const limit = [maxOutputTokens, possibleOutputTokens].find((tokens) => tokens > 0);
  if (!isExtended) return limit ?? adaptive;
  return Math.max(limit ?? extended, 2 * MIN_THINKING_TOKENS);
}

function extendedThinking(effort = '', outputTokens: number) {
  const wanted = THINKING_TOKENS[effort] ?? THINKING_TOKENS.medium ?? MIN_THINKING_TOKENS;
  const budget = Math.max(MIN_THINKING_TOKENS, Math.min(wanted, outputTokens - MIN_THINKING_TOKENS));
  return { type: 'enabled', budget_tokens: budget };
}

const toolOf = ({ function: { name, description = '', parameters } }: AiTool) => ({
  name,
  description,
  input_schema: parameters ?? { type: 'object', properties: {} },
});

function turnsOf(messages: AiMessage[]): AnthropicTurn[] {
  const turns: AnthropicTurn[] = [];
  /** All answers to one turn's calls must come in the next turn. */
  let results: Block[] = [];
  for (const message of messages) {
    const { role, content } = message;
    if (role === 'system') continue;
    if (role === 'tool') {
      if (results.length === 0) turns.push({ role: 'user', content: results });
      results.push({ type: 'tool_result', tool_use_id: message.tool_call_id ?? '', content });
      continue;
    }
    results = [];
    const blocks = role === 'user' ? content : blocksOf(message);
    // The service refuses an empty turn, and with it the whole conversation.
    if (blocks.length > 0) turns.push({ role, content: blocks });
  }
  return turns;
}

/** As the model wrote them, signatures included, when they are still there. */
function blocksOf({ content, tool_calls = [], providerState }: AiMessage): Block[] {
  const written = providerStateOf(providerState, 'anthropic_messages')?.content;
  if (Array.isArray(written) && written.every(isPlainRecord)) return written;
  return [
    ...(content ? [{ type: 'text', text: content }] : []),
    ...tool_calls.map(({ id, function: { name, arguments: text } }) => ({
      type: 'tool_use',
      id,
      name,
      input: parseArguments(text),
    })),
  ];
}
