/** Reads the answers of the Gemini protocol. A whole answer has the form of a streamed piece. */
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterResult, AiStreamEvent, AiToolCall } from './adapter';
import { errorInStream, incompleteResponse, incompleteStream } from './adapter_error';
import { countOf, recordOf, textOf } from './messages';

export function readGeminiAnswer(answer: unknown): AiAdapterResult {
  const record = recordOf(answer);
  if (!record.candidates && !record.promptFeedback) throw errorInStream(record);
  const whole = new GeminiStream(textOf(record.modelVersion), () => {});
  whole.take(record);
  return { ...whole.result(), raw: answer };
}

export class GeminiStream {
  private id = '';
  /** The reason comes with the last piece; there is no other sign of the end. */
  private finishReason = '';
  private content = '';
  private reasoning = '';
  private readonly toolCalls: AiToolCall[] = [];
  private readonly usage: AiAdapterResult['usage'] = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };
  /**
   * The parts of the answer. They are never joined: each may have a signature, and some have nothing else.
   */
  private readonly parts: Record<string, unknown>[] = [];

  constructor(
    private readonly model: string,
    private readonly onEvent: (event: AiStreamEvent) => void,
  ) {}

  /**
   * Never tells that a piece was the last: one that only counts may follow, so the stream's own end is
   * awaited.
   */
  take(piece: Record<string, unknown>): boolean {
    const { responseId, candidates, promptFeedback, usageMetadata } = piece;
    const candidate = recordOf(Array.isArray(candidates) ? candidates[0] : undefined);
    // A request that is turned away gets no candidate at all.
    const finishReason = candidate.finishReason ?? recordOf(promptFeedback).blockReason;
    if (responseId) this.id = textOf(responseId);
    if (finishReason) this.finishReason = textOf(finishReason);
    const { parts } = recordOf(candidate.content);
    if (Array.isArray(parts)) this.read(parts);
    if (usageMetadata) this.count(recordOf(usageMetadata));
    return false;
  }

  private count(usage: Record<string, unknown>): void {
    this.usage.promptTokens = countOf(usage.promptTokenCount) || this.usage.promptTokens;
    this.usage.completionTokens = countOf(usage.candidatesTokenCount) || this.usage.completionTokens;
    this.usage.totalTokens = countOf(usage.totalTokenCount) || this.usage.totalTokens;
    if (usage.cachedContentTokenCount) this.usage.cachedTokens = countOf(usage.cachedContentTokenCount);
  }

  private read(parts: unknown[]): void {
    let content = '';
    let reasoning = '';
    const calls: Record<string, unknown>[] = [];
    for (const part of parts) {
      if (!isPlainRecord(part)) continue;
      // An empty text says nothing, and some services refuse to get it back.
      if (Object.keys(part).join() !== 'text' || part.text) this.parts.push(part);
      if (part.thought === true) reasoning += textOf(part.text);
      else content += textOf(part.text);
      if (part.functionCall) calls.push(recordOf(part.functionCall));
    }
    this.content += content;
    this.reasoning += reasoning;
    if (content) this.onEvent({ type: 'delta', content });
    if (reasoning) this.onEvent({ type: 'reasoning_delta', reasoning });
    for (const call of calls) this.call(call);
  }

  private call({ id, name, args = {} }: Record<string, unknown>): void {
    const index = this.toolCalls.length;
    const toolCall: AiToolCall = {
      id: textOf(id) || `gemini-call-${index}`,
      type: 'function',
      function: { name: textOf(name), arguments: JSON.stringify(args ?? {}) },
    };
    this.toolCalls.push(toolCall);
    this.onEvent({ type: 'tool_call_delta', toolCall: { ...toolCall, index } });
  }

  result(): AiAdapterResult {
    const { id, model, finishReason, content, reasoning, toolCalls, usage, parts } = this;
    if (!finishReason) throw incompleteStream({ responseId: id });
    if (finishReason !== 'STOP') {
      throw incompleteResponse(finishReason === 'MAX_TOKENS', { responseId: id, reason: finishReason });
    }
    const providerState = { protocol: 'gemini_native', content: { role: 'model', parts } } as const;
    return {
      id,
      model,
      content,
      reasoning,
      role: 'assistant',
      finishReason,
      toolCalls,
      usage,
      raw: null,
      providerState,
    };
  }
}
