/** What comes back in the chat completions protocol. */
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterResult, AiStreamEvent, AiToolCall } from './adapter';
import { incompleteResponse, incompleteStream } from './adapter_error';
import { recordOf, textOf } from './messages';

/** Vendors have their own words for an answer that stops in the middle. */
const TOO_LONG = ['length', 'max_tokens', 'model_context_window_exceeded'];
const WITHHELD = ['content_filter', 'sensitive'];
const BROKEN_OFF = ['error', 'network_error', 'insufficient_system_resource'];

export function readChatAnswer(answer: unknown): AiAdapterResult {
  const { id, model, choices, usage } = recordOf(answer);
  const choice = firstChoice(choices);
  const message = recordOf(choice.message);
  const calls = Array.isArray(message.tool_calls) ? message.tool_calls.filter(isPlainRecord) : [];
  const toolCalls = new ToolCalls();
  for (const call of calls) toolCalls.merge({ ...call, index: undefined });
  return requireWhole({
    id: textOf(id),
    model: textOf(model),
    content: textOf(message.content),
    reasoning: reasoningOf(message),
    role: 'assistant',
    finishReason: textOf(choice.finish_reason),
    toolCalls: toolCalls.list(),
    usage: mergeUsage(NO_USAGE, usage),
    raw: answer,
  });
}

/** Puts a streamed answer together, piece by piece. */
export class ChatStream {
  private id = '';
  private content = '';
  private reasoning = '';
  private finishReason = '';
  private usage = NO_USAGE;
  private readonly toolCalls = new ToolCalls();

  constructor(
    private readonly model: string,
    private readonly onEvent: (event: AiStreamEvent) => void,
  ) {}

  /** None of them is the last: that one is no JSON. */
  take(piece: Record<string, unknown>): boolean {
    this.id = textOf(piece.id) || this.id;
    if (piece.usage) this.usage = mergeUsage(this.usage, piece.usage);
    const choice = firstChoice(piece.choices);
    this.finishReason = textOf(choice.finish_reason) || this.finishReason;
    const delta = recordOf(choice.delta);
    const content = textOf(delta.content);
    if (content) {
      this.content += content;
      this.onEvent({ type: 'delta', content });
    }
    const reasoning = reasoningOf(delta);
    if (reasoning) {
      this.reasoning += reasoning;
      this.onEvent({ type: 'reasoning_delta', reasoning });
    }
    const calls = Array.isArray(delta.tool_calls) ? delta.tool_calls.filter(isPlainRecord) : [];
    for (const call of calls) {
      this.onEvent({ type: 'tool_call_delta', toolCall: this.toolCalls.merge(call) });
    }
    return false;
  }

  /** The finish reason or, after an answer, the protocol's last event: services leave out the one or the other. */
  result(hasLastEvent: boolean): AiAdapterResult {
    const { id, model, content, reasoning, finishReason, usage } = this;
    const toolCalls = this.toolCalls.list();
    if (!finishReason && (!hasLastEvent || (!content && toolCalls.length === 0))) {
      const counts = { contentLength: content.length, toolCallCount: toolCalls.length };
      throw incompleteStream({ responseId: id, ...counts });
    }
    const rest = { id, model, content, reasoning, finishReason, usage, toolCalls };
    return requireWhole({ ...rest, role: 'assistant', raw: null });
  }
}

function requireWhole(result: AiAdapterResult): AiAdapterResult {
  const { id: responseId, finishReason: reason } = result;
  if (BROKEN_OFF.includes(reason)) throw incompleteStream({ responseId, reason });
  const isTooLong = TOO_LONG.includes(reason);
  if (isTooLong || WITHHELD.includes(reason)) throw incompleteResponse(isTooLong, { responseId, reason });
  return result;
}

const firstChoice = (choices: unknown) => recordOf(Array.isArray(choices) ? choices[0] : undefined);
const reasoningOf = ({ reasoning_content, reasoning }: Record<string, unknown>) =>
  textOf(reasoning_content) || textOf(reasoning);

const NO_USAGE: AiAdapterResult['usage'] = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };

/** Counts come one by one, and more than once. */
function mergeUsage(known: AiAdapterResult['usage'], usage: unknown): AiAdapterResult['usage'] {
  const { prompt_tokens, completion_tokens, total_tokens } = recordOf(usage);
  return {
    promptTokens: Number(prompt_tokens ?? known.promptTokens),
    completionTokens: Number(completion_tokens ?? known.completionTokens),
    totalTokens: Number(total_tokens ?? known.totalTokens),
  };
}

/** Each call comes in pieces, and those of several may alternate. */
class ToolCalls {
  private readonly calls: AiToolCall[] = [];

  /** Gives the call as it is so far. A piece without a place begins a call. */
  merge(piece: Record<string, unknown>): AiToolCall & { index: number } {
    const index = typeof piece.index === 'number' ? piece.index : this.calls.length;
    const { id, function: called } = this.calls[index] ?? { id: '', function: { name: '', arguments: '' } };
    const added = recordOf(piece.function);
    const call: AiToolCall = {
      id: textOf(piece.id) || id,
      type: 'function',
      function: {
        name: called.name + textOf(added.name),
        arguments: called.arguments + textOf(added.arguments),
      },
    };
    this.calls[index] = call;
    return { ...call, index };
  }

  /** Filtering closes the gaps of places that never came. */
  list(): AiToolCall[] {
    return this.calls.filter(Boolean);
  }
}
