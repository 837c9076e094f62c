/** Builds the requests of the Messages protocol. */
import { isPlainRecord } from '../../../rules/records';
import { familyIn, plainModelName } from '../model_names';
import type { AiAdapterRequest, AiMessage, AiTool } from './adapter';
import { markForCache } from './cache_marks';
import { providerStateOf, systemTextOf, textOf } from './messages';
import { withToldCalls } from './told_calls';

/** These models are told how long to think; every later one decides by itself. */
const EXTENDED_THINKING_MODELS = [
  ...['claude-opus-4-5', 'claude-sonnet-4-5', 'claude-haiku-4-5', 'claude-opus-4-1'],
  ...['claude-opus-4', 'claude-sonnet-4', 'claude-3-7-sonnet'],
];
/** The models above that can also be told how hard to try. */
const EXTENDED_EFFORT_MODELS = ['claude-opus-4-5'];
/** The models above that can think between two tool calls when they are asked to. */
const INTERLEAVED_THINKING_MODELS = [
  ...['claude-opus-4-5', 'claude-sonnet-4-5', 'claude-opus-4-1', 'claude-opus-4', 'claude-sonnet-4'],
];
/** Models that are older than the ones above don't think. */
const THOUGHTLESS_MODEL = /^claude-(3-(?!7)|[12]|instant)/;

export const isInterleaving = (model: string) => familyIn(INTERLEAVED_THINKING_MODELS, model) !== undefined;

const THINKING_TOKENS: Record<string, number> = {
  low: 4096,
  medium: 8192,
  high: 16_384,
  xhigh: 32_768,
  max: 49_152,
};
/** The service takes no smaller number of tokens for thinking, and as many are kept for the answer itself. */
const MIN_THINKING_TOKENS = 1024;
const DEFAULT_OUTPUT_TOKENS = { extended: 16_384, adaptive: 32_000 };
/** Every model can give an answer of so many tokens. */
const PLAIN_OUTPUT_TOKENS = 4096;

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
  const { model, messages, tools, reasoningEffort, isPlain } = request;
  const isExtended = familyIn(EXTENDED_THINKING_MODELS, model) !== undefined;
  const outputTokens = Number(extraBody.max_tokens) || outputLimit(request, isExtended);
  const system = systemTextOf(messages);
  const takesEffort = !isExtended || familyIn(EXTENDED_EFFORT_MODELS, model);
  const turns = turnsOf(messages);
  const mayThink = !THOUGHTLESS_MODEL.test(plainModelName(model)) && !(isExtended && lacksThought(turns));
  return {
    model,
    stream,
    max_tokens: outputTokens,
    // Marks for the cache only help in work with tools, where the next request begins in the same way.
    ...(tools?.length && !isPlain
      ? markForCache(system, turns)
      : { messages: turns, ...(system && { system }) }),
    ...(tools?.length && { tools: tools.map(toolOf) }),
    ...extraBody,
    // These members replace what the person has added: the answer can only be read if the reasoning comes in
    // this form.
    ...(mayThink &&
      !isPlain && {
        thinking: isExtended
          ? extendedThinking(reasoningEffort, outputTokens)
          : { type: 'adaptive', display: 'summarized' },
        ...(reasoningEffort && takesEffort && { output_config: { effort: reasoningEffort } }),
      }),
  };
}

/** The limit of the answer in tokens, which the protocol wants in any case. */
function outputLimit(
  { maxOutputTokens = 0, possibleOutputTokens = 0, isPlain }: AiAdapterRequest,
  isExtended: boolean,
): number {
  const { extended, adaptive } = DEFAULT_OUTPUT_TOKENS;
  if (isPlain) return Math.min(maxOutputTokens || PLAIN_OUTPUT_TOKENS, PLAIN_OUTPUT_TOKENS);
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

/**
 * Whether a row of calls has begun without a thought. Models with extended thinking refuse to think on there.
 */
function lacksThought(turns: readonly AnthropicTurn[]): boolean {
  const blocksAt = (at: number): readonly Block[] => {
    const { content = [] } = turns[at] ?? {};
    return typeof content === 'string' ? [] : content;
  };
  const begin = turns.findLastIndex(
    ({ role }, at) => role === 'user' && !blocksAt(at).some(({ type }) => type === 'tool_result'),
  );
  const [first] = blocksAt(begin + 1);
  return first !== undefined && !textOf(first.type).endsWith('thinking');
}

function turnsOf(messages: AiMessage[]): AnthropicTurn[] {
  const turns: AnthropicTurn[] = [];
  /** All answers to one turn's calls must come in the next turn. */
  let results: Block[] = [];
  for (const message of withToldCalls(messages, (turn) => ownBlocksOf(turn) !== undefined)) {
    const { role, content } = message;
    if (role === 'system') continue;
    if (role === 'tool') {
      if (results.length === 0) turns.push({ role: 'user', content: results });
      results.push({ type: 'tool_result', tool_use_id: message.tool_call_id ?? '', content });
      continue;
    }
    results = [];
    const blocks = role === 'user' ? content : blocksOf(message);
    // An empty turn is left out: the service would refuse it, and with it the whole conversation.
    if (blocks.length > 0) turns.push({ role, content: blocks });
  }
  return turns;
}

/** The blocks of a turn as the model wrote them, with their signatures; undefined if they are lost. */
function ownBlocksOf({ providerState }: AiMessage): Block[] | undefined {
  const written = providerStateOf(providerState, 'anthropic_messages')?.content;
  return Array.isArray(written) && written.every(isPlainRecord) ? written : undefined;
}

function blocksOf(turn: AiMessage): Block[] {
  return ownBlocksOf(turn) ?? (turn.content.trim() ? [{ type: 'text', text: turn.content }] : []);
}
