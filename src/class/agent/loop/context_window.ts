import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { ShortenedContext } from '../../../types/agent_checkpoint';
import type { AgentMessage } from '../../../types/agent_message';
import { cutText, type EarlierStep, shortJson, tellSteps } from './earlier_steps';

/**
 * Used for a model whose window isn't known. Models that read less are rare by now, and refuse what is too
 * long.
 */
const DEFAULT_CONTEXT_WINDOW = 128_000;
const MIN_INPUT_BUDGET = 256;

/** How many tokens a character counts, in hundredths, since fractions of a token don't add up exactly. */
const ASCII_CHARACTER = 25;
const OTHER_CHARACTER = 70;
const MESSAGE_OVERHEAD = 4;
const REQUEST_OVERHEAD = 2;

const CUT_RESULT_LENGTH = 1000;
const CUT_ANSWER_LENGTH = 300;
const TOLD_CALL_LENGTH = 400;
/** After a change of the model, more is told of each call, as the new model has seen none of it. */
const OTHER_MODEL_CALL_LENGTH = 4000;
/** So many of the latest results and turns stay whole: the model is working with them. */
const WHOLE_RESULTS = 2;
const WHOLE_TURNS = 2;
/** A shorter result stays as it is: a note in its place would be longer. */
const SHORT_RESULT_LENGTH = 100;
const OMITTED_NOTE = '因长度限制，此工具输出已省略；需要时重新查看。';

/** What a model can take and give, in tokens. A limit that is missing or 0 isn't known. */
export interface ContextLimits {
  contextWindow?: number;
  maxOutputTokens?: number;
}

interface PreparedContext {
  messages: AgentMessage[];
  /** To be given back with the next request of the same conversation. */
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
   * If a request begins like the one before it, services read only the rest. So a conversation is left as it
   * is until it is full. Then it is made half as long at once, and that beginning stays the same from then
   * on. What the person and the program have said stays whole: if that doesn't fit, the request fails.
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

/** Tokens that are left free, in case the estimate is too low. */
export const safetyReserve = (contextWindow: number) => Math.max(256, Math.floor(contextWindow * 0.05));

/** Shortens the beginning of a conversation, always in the same way for the same messages. */
function shorten(messages: readonly AgentMessage[], shortened: ShortenedContext | undefined): AgentMessage[] {
  if (!shortened) return [...messages];
  const beginning = compact(messages.slice(0, shortened.messages), shortened.tokens);
  return [...beginning, ...messages.slice(shortened.messages)];
}

/** Shortens old messages, and only as far as it must. */
function compact(given: readonly AgentMessage[], budget: number): AgentMessage[] {
  const fits = (messages: readonly AgentMessage[]) => estimateMessagesTokens(messages) <= budget;
  /**
   * Changes the messages that are meant one after the other until all fit. The last ones, as many as `whole`
   * says, stay as they are.
   */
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

/**
 * Replaces turns of the model by a text about them. A turn can only stay whole or become text: without its
 * reasoning and signatures, services refuse its calls.
 */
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

/**
 * The first `count` messages are from the time of another model. Its calls are told as text, and its
 * reasoning is left out.
 */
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

/** The tokens of each message. A message never changes, but is counted with each request. */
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

/** No tokenizer fits all models. This estimate tends to be too high. */
export function estimateTextTokens(text = ''): number {
  let hundredths = 0;
  // Going by code unit is ten times as fast as by character.
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code <= 0x7f) hundredths += ASCII_CHARACTER;
    else if (!isSecondHalf(text, at, code)) hundredths += OTHER_CHARACTER;
  }
  return Math.ceil(hundredths / 100);
}

/** Whether this is the second unit of a character that takes two, such as an emoji. */
function isSecondHalf(text: string, at: number, code: number): boolean {
  const before = text.charCodeAt(at - 1);
  return code >= 0xdc00 && code <= 0xdfff && before >= 0xd800 && before <= 0xdbff;
}
