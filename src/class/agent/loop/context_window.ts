import { Refusal } from '../../../common/errors';
import { say } from '../../../common/say';
import type { AgentMessage } from '../../../types/agent_message';

const DEFAULT_CONTEXT_WINDOW = 32_768;
const MIN_INPUT_BUDGET = 256;

/** In hundredths, since fractions of a token don't add up exactly. */
const ASCII_CHARACTER = 25;
const OTHER_CHARACTER = 70;
const MESSAGE_OVERHEAD = 4;
const REQUEST_OVERHEAD = 2;

const CUT_MARKER = '\n...[context compacted]...\n';
const MAX_CUT_TAIL = 240;
const CUT_RESULT_LENGTH = 1000;
const CUT_ANSWER_LENGTH = 300;
/** What the model works with just now. */
const WHOLE_RESULTS = 2;
const RECENT_MESSAGES = 4;
/** A note in place of it would be longer. */
const SHORT_RESULT_LENGTH = 100;
const STORED_NOTE = 'Earlier tool output is stored in the run audit or artifact store.';
const OMITTED_NOTE = 'Tool output omitted from this model request due to context limits.';

/** In tokens. Whatever is missing or 0 isn't known. */
export interface ContextLimits {
  contextWindow?: number;
  maxOutputTokens?: number;
}

interface PreparedContext {
  messages: AgentMessage[];
  estimatedInputTokens: number;
  inputBudgetTokens: number;
  outputReserveTokens: number;
  toolDefinitionTokens: number;
  contextWindow: number;
  compactedMessages: number;
}

/** Makes a run's conversation fit its model. */
export class AgentContextManager {
  /**
   * Shortens what is old, and only as far as it must. Every message stays, so that each tool call keeps its
   * answer, and what the person and the program have said stays whole: a request that can't hold that fails.
   */
  prepare(messages: AgentMessage[], tools: unknown[], limits: ContextLimits): PreparedContext {
    const contextWindow = positive(limits.contextWindow) ?? DEFAULT_CONTEXT_WINDOW;
    const outputReserveTokens = reserveOutput(contextWindow, positive(limits.maxOutputTokens));
    const toolDefinitionTokens = estimateTextTokens(JSON.stringify(tools));
    const inputBudgetTokens =
      contextWindow - outputReserveTokens - safetyReserve(contextWindow) - toolDefinitionTokens;
    if (inputBudgetTokens < MIN_INPUT_BUDGET) {
      throw new Refusal(say('AGENT_TOOLS_TOO_LONG', { tools: toolDefinitionTokens, window: contextWindow }));
    }
    const conversation = new Compaction(messages, inputBudgetTokens);
    conversation.compact();
    if (!conversation.fits()) {
      throw new Refusal(
        say('AGENT_CONVERSATION_TOO_LONG', { needed: conversation.tokens, available: inputBudgetTokens }),
      );
    }
    return {
      messages: conversation.messages,
      estimatedInputTokens: conversation.tokens,
      inputBudgetTokens,
      outputReserveTokens,
      toolDefinitionTokens,
      contextWindow,
      compactedMessages: conversation.touched.size,
    };
  }
}

const positive = (value: number | undefined) => (value && value > 0 ? value : undefined);

function reserveOutput(contextWindow: number, maxOutputTokens: number | undefined): number {
  if (maxOutputTokens) return Math.min(maxOutputTokens, Math.max(512, Math.floor(contextWindow * 0.35)));
  return Math.min(4096, Math.max(512, Math.floor(contextWindow * 0.2)));
}

/** For what the estimate gets wrong. */
export const safetyReserve = (contextWindow: number) => Math.max(256, Math.floor(contextWindow * 0.05));

/** A copy of a conversation that gets smaller step by step, with its size. */
class Compaction {
  readonly messages: AgentMessage[];
  readonly touched = new Set<number>();
  tokens: number;

  constructor(
    given: AgentMessage[],
    private readonly budget: number,
  ) {
    this.messages = [...given];
    this.tokens = estimateMessagesTokens(given);
  }

  fits(): boolean {
    return this.tokens <= this.budget;
  }

  compact(): void {
    const results = this.messages.flatMap(({ role }, at) => (role === 'tool' ? at : []));
    this.change(results.slice(0, -WHOLE_RESULTS), (message) => ({
      ...message,
      content: cut(message.content, CUT_RESULT_LENGTH),
    }));
    const older = this.messages.slice(0, -RECENT_MESSAGES).flatMap(({ role }, at) => {
      return role === 'tool' || role === 'assistant' ? at : [];
    });
    this.change(older, (message) => {
      if (message.role === 'tool') return withNote(message, STORED_NOTE);
      const { reasoning: _reasoning, providerState: _state, ...rest } = message;
      return { ...rest, content: cut(message.content, CUT_ANSWER_LENGTH) };
    });
    this.change(results, (message) => withNote(message, OMITTED_NOTE));
  }

  private change(places: number[], shorten: (message: AgentMessage) => AgentMessage): void {
    for (const at of places) {
      const message = this.messages[at];
      if (!message || this.fits()) return;
      const shorter = shorten(message);
      this.tokens += estimateMessage(shorter) - estimateMessage(message);
      this.messages[at] = shorter;
      this.touched.add(at);
    }
  }
}

function withNote(message: AgentMessage, note: string): AgentMessage {
  const { content, toolCallId = '' } = message;
  if (content.length <= SHORT_RESULT_LENGTH) return message;
  return { ...message, content: JSON.stringify({ compacted: true, toolCallId, note }) };
}

function cut(text: string, length: number): string {
  if (text.length <= length) return text;
  const tail = Math.min(MAX_CUT_TAIL, Math.floor(length / 4));
  return text.slice(0, length - tail) + CUT_MARKER + text.slice(-tail);
}

export function estimateMessagesTokens(messages: AgentMessage[]): number {
  return messages.reduce((sum, message) => sum + estimateMessage(message), REQUEST_OVERHEAD);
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
