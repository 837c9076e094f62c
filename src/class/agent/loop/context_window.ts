import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { ShortenedContext } from '../../../types/agent_checkpoint';
import type { AgentMessage } from '../../../types/agent_message';
import { cutText, type EarlierStep, shortJson, tellSteps } from './earlier_steps';

/** Of a model that nobody knows. Those that read less are rare by now, and refuse what is too long. */
const DEFAULT_CONTEXT_WINDOW = 128_000;
const MIN_INPUT_BUDGET = 256;

/** In hundredths, since fractions of a token don't add up exactly. */
const ASCII_CHARACTER = 25;
const OTHER_CHARACTER = 70;
const MESSAGE_OVERHEAD = 4;
const REQUEST_OVERHEAD = 2;

const CUT_RESULT_LENGTH = 1000;
const CUT_ANSWER_LENGTH = 300;
const TOLD_CALL_LENGTH = 400;
/** The new model has seen none of it. */
const OTHER_MODEL_CALL_LENGTH = 4000;
/** What the model works with just now. */
const WHOLE_RESULTS = 2;
const WHOLE_TURNS = 2;
/** A note in place of it would be longer. */
const SHORT_RESULT_LENGTH = 100;
const OMITTED_NOTE = '因长度限制，此工具输出已省略；需要时重新查看。';

/** In tokens. Whatever is missing or 0 isn't known. */
export interface ContextLimits {
  contextWindow?: number;
  maxOutputTokens?: number;
}

interface PreparedContext {
  messages: AgentMessage[];
  /** For the next request of the same conversation. */
  shortened?: ShortenedContext | undefined;
  figures: {
    estimatedInputTokens: number;
    inputBudgetTokens: number;
    outputReserveTokens: number;
    toolDefinitionTokens: number;
    contextWindow: number;
    compactedMessages: number;
  };
}

/** Makes a run's conversation fit its model. */
export class AgentContextManager {
  /**
   * Services read only once what requests begin alike with. So a conversation is left as it is until it is full; then it
   * is made half as long at once, and that beginning stays. What the person and the program have said stays whole: a
   * request that can't hold that fails.
   */
  prepare(
    messages: AgentMessage[],
    tools: unknown[],
    limits: ContextLimits,
    shortened?: ShortenedContext,
  ): PreparedContext {
    const contextWindow = positive(limits.contextWindow) ?? DEFAULT_CONTEXT_WINDOW;
    const outputReserveTokens = reserveOutput(contextWindow, positive(limits.maxOutputTokens));
    const toolDefinitionTokens = estimateTextTokens(JSON.stringify(tools));
    const inputBudgetTokens =
      contextWindow - outputReserveTokens - safetyReserve(contextWindow) - toolDefinitionTokens;
    if (inputBudgetTokens < MIN_INPUT_BUDGET) {
      throw new Refusal(say('AGENT_TOOLS_TOO_LONG', { tools: toolDefinitionTokens, window: contextWindow }));
    }
    let kept = shortened;
    let sent = shorten(messages, kept);
    if (estimateMessagesTokens(sent) > inputBudgetTokens) {
      kept = { messages: messages.length, tokens: Math.floor(inputBudgetTokens / 2) };
      sent = shorten(messages, kept);
    }
    const estimatedInputTokens = estimateMessagesTokens(sent);
    if (estimatedInputTokens > inputBudgetTokens) {
      throw new Refusal(
        say('AGENT_CONVERSATION_TOO_LONG', { needed: estimatedInputTokens, available: inputBudgetTokens }),
      );
    }
    const unchanged = new Set(sent);
    const figures = {
      estimatedInputTokens,
      inputBudgetTokens,
      outputReserveTokens,
      toolDefinitionTokens,
      contextWindow,
      compactedMessages: messages.filter((message) => !unchanged.has(message)).length,
    };
    return { messages: sent, shortened: kept, figures };
  }
}

const positive = (value: number | undefined) => (value && value > 0 ? value : undefined);

function reserveOutput(contextWindow: number, maxOutputTokens: number | undefined): number {
  if (maxOutputTokens) return Math.min(maxOutputTokens, Math.max(512, Math.floor(contextWindow * 0.35)));
  return Math.min(4096, Math.max(512, Math.floor(contextWindow * 0.2)));
}

/** For what the estimate gets wrong. */
export const safetyReserve = (contextWindow: number) => Math.max(256, Math.floor(contextWindow * 0.05));

/** Always the same for the same messages. */
function shorten(messages: readonly AgentMessage[], shortened: ShortenedContext | undefined): AgentMessage[] {
  if (!shortened) return [...messages];
  const beginning = compact(messages.slice(0, shortened.messages), shortened.tokens);
  return [...beginning, ...messages.slice(shortened.messages)];
}

/** Shortens what is old, and only as far as it must. */
function compact(given: readonly AgentMessage[], budget: number): AgentMessage[] {
  const fits = (messages: readonly AgentMessage[]) => estimateMessagesTokens(messages) <= budget;
  /** One after the other, all but the last ones of their kind. */
  const change = (
    messages: readonly AgentMessage[],
    isMeant: (message: AgentMessage) => boolean,
    whole: number,
    shorter: (message: AgentMessage) => AgentMessage,
  ) => {
    const changed = [...messages];
    const places = changed.flatMap((message, at) => (isMeant(message) ? at : []));
    for (const at of places.slice(0, places.length - whole)) {
      const message = changed[at];
      if (!message || fits(changed)) break;
      changed[at] = shorter(message);
    }
    return changed;
  };
  const cutResults = change(given, isResult, WHOLE_RESULTS, (message) => ({
    ...message,
    content: cutText(message.content, CUT_RESULT_LENGTH),
  }));
  const cutAnswers = change(cutResults, isAnswer, 1, ({ role, content }) => ({
    role,
    content: cutText(content, CUT_ANSWER_LENGTH),
  }));
  const turns = cutAnswers.filter(({ toolCalls }) => toolCalls?.length).slice(0, -WHOLE_TURNS);
  let told = cutAnswers;
  for (let count = 1; count <= turns.length && !fits(told); count += 1)
    told = tellTurns(cutAnswers, turns.slice(0, count));
  return change(told, isResult, 0, omitResult);
}

const isResult = ({ role }: AgentMessage) => role === 'tool';
const isAnswer = ({ role, toolCalls = [] }: AgentMessage) => role === 'assistant' && toolCalls.length === 0;

function omitResult(message: AgentMessage): AgentMessage {
  if (message.content.length <= SHORT_RESULT_LENGTH) return message;
  return { ...message, content: JSON.stringify({ compacted: true, note: OMITTED_NOTE }) };
}

/** A turn goes whole or as text: without its reasoning and signatures, services refuse its calls. */
function tellTurns(
  messages: readonly AgentMessage[],
  turns: readonly AgentMessage[],
  length = TOLD_CALL_LENGTH,
): AgentMessage[] {
  const results = new Map(messages.map(({ toolCallId, content }) => [toolCallId, content]));
  const toldCalls = new Set(turns.flatMap(({ toolCalls = [] }) => toolCalls.map(({ id }) => id)));
  const told: AgentMessage[] = [];
  let steps: EarlierStep[] = [];
  for (const message of messages) {
    if (message.toolCallId !== undefined && toldCalls.has(message.toolCallId)) continue;
    if (turns.includes(message)) {
      steps.push(...stepsOf(message, results, length));
      continue;
    }
    if (steps.length > 0) told.push(tellSteps(steps));
    steps = [];
    told.push(message);
  }
  return steps.length > 0 ? [...told, tellSteps(steps)] : told;
}

/** The first `count` messages were another model's: what it did goes as text, and its reasoning stays behind. */
export function withoutOtherModel(messages: AgentMessage[], count = 0): AgentMessage[] {
  if (count === 0) return messages;
  const before = messages.slice(0, count).map((message) => {
    const { reasoning: _reasoning, providerState: _state, ...rest } = message;
    return message.role === 'assistant' ? rest : message;
  });
  const turns = before.filter(({ toolCalls }) => toolCalls?.length);
  return [...tellTurns(before, turns, OTHER_MODEL_CALL_LENGTH), ...messages.slice(count)];
}

function stepsOf(
  { content, toolCalls = [] }: AgentMessage,
  results: ReadonlyMap<string | undefined, string>,
  length: number,
): EarlierStep[] {
  return toolCalls.map(({ id, name, arguments: written }, at) => ({
    ...(content && at === 0 && { said: cutText(content, CUT_ANSWER_LENGTH) }),
    tool: name,
    arguments: shortJson(written, length),
    output: shortJson(results.get(id) ?? '', length),
  }));
}

export function estimateMessagesTokens(messages: readonly AgentMessage[]): number {
  return messages.reduce((sum, message) => sum + tokensOf(message), REQUEST_OVERHEAD);
}

/** A message never changes, and is counted with each request. */
const counted = new WeakMap<AgentMessage, number>();

function tokensOf(message: AgentMessage): number {
  const tokens = counted.get(message) ?? estimateMessage(message);
  counted.set(message, tokens);
  return tokens;
}

function estimateMessage({ content, reasoning, toolCalls, providerState }: AgentMessage): number {
  return (
    MESSAGE_OVERHEAD +
    estimateTextTokens(content) +
    estimateTextTokens(reasoning) +
    (toolCalls?.length ? estimateTextTokens(JSON.stringify(toolCalls)) : 0) +
    (providerState ? estimateTextTokens(JSON.stringify(providerState)) : 0)
  );
}

/** No tokenizer fits all models. This one tends to count too much. */
export function estimateTextTokens(text = ''): number {
  let hundredths = 0;
  // By code unit, which is ten times as fast as by character.
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code <= 0x7f) hundredths += ASCII_CHARACTER;
    else if (!isSecondHalf(text, at, code)) hundredths += OTHER_CHARACTER;
  }
  return Math.ceil(hundredths / 100);
}

/** Of a character that takes two units, such as an emoji. */
function isSecondHalf(text: string, at: number, code: number): boolean {
  const before = text.charCodeAt(at - 1);
  return code >= 0xdc00 && code <= 0xdfff && before >= 0xd800 && before <= 0xdbff;
}
