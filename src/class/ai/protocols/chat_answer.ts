/** Reads the answers of the chat completions protocol. */
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterResult, AiStreamEvent, AiToolCall } from './adapter';
import { incompleteResponse, incompleteStream } from './adapter_error';
import { countOf, recordOf, textOf } from './messages';

/** The reasons for an answer that stops in the middle, in the words of different vendors. */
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
  const thoughts = new Thoughts();
  const reasoning = thoughts.take(message);
  return requireWhole({
    id: textOf(id),
    model: textOf(model),
    content: textOf(message.content),
    reasoning,
    role: 'assistant',
    finishReason: textOf(choice.finish_reason),
    toolCalls: toolCalls.list(),
    usage: mergeUsage(NO_USAGE, usage),
    raw: answer,
    ...stateOf(thoughts, toolCalls),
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
  private readonly thoughts = new Thoughts();

  constructor(
    private readonly model: string,
    private readonly onEvent: (event: AiStreamEvent) => void,
  ) {}

  /** Takes an event that isn't the last one: that is no JSON, and never comes here. */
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
    const reasoning = this.thoughts.take(delta);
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

  /**
   * The answer is whole if it has a finish reason, or has said something and ended with the protocol's last
   * event. Services leave out the one or the other.
   */
  result(hasLastEvent: boolean): AiAdapterResult {
    const { id, model, content, reasoning, finishReason, usage } = this;
    const toolCalls = this.toolCalls.list();
    if (!finishReason && (!hasLastEvent || (!content && toolCalls.length === 0))) {
      const counts = { contentLength: content.length, toolCallCount: toolCalls.length };
      throw incompleteStream({ responseId: id, ...counts });
    }
    const rest = { id, model, content, reasoning, finishReason, usage, toolCalls };
    return requireWhole({
      ...{ ...rest, role: 'assistant', raw: null },
      ...stateOf(this.thoughts, this.toolCalls),
    });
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

const NO_USAGE: AiAdapterResult['usage'] = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };

/** Adds the counts that are new. They come one by one, and more than once. */
function mergeUsage(known: AiAdapterResult['usage'], usage: unknown): AiAdapterResult['usage'] {
  const { prompt_tokens, completion_tokens, total_tokens, prompt_tokens_details, prompt_cache_hit_tokens } =
    recordOf(usage);
  const cachedTokens = countOf(recordOf(prompt_tokens_details).cached_tokens ?? prompt_cache_hit_tokens);
  return {
    ...known,
    promptTokens: Number(prompt_tokens ?? known.promptTokens),
    completionTokens: Number(completion_tokens ?? known.completionTokens),
    totalTokens: Number(total_tokens ?? known.totalTokens),
    ...(cachedTokens > 0 && { cachedTokens }),
  };
}

/** What a service wants back, beside the text and the calls. Most send nothing of the kind. */
function stateOf(thoughts: Thoughts, toolCalls: ToolCalls): Pick<AiAdapterResult, 'providerState'> {
  const state = { ...thoughts.state(), ...toolCalls.state() };
  return Object.keys(state).length > 0 ? { providerState: { protocol: 'chat_completions', ...state } } : {};
}

/** Collects what a model has thought, under one of two names, and what its service has signed of it. */
class Thoughts {
  private name = '';
  private readonly details: Record<string, unknown>[] = [];

  /** Gives the reasoning that is new. */
  take(said: Record<string, unknown>): string {
    const name = ['reasoning_content', 'reasoning'].find((one) => typeof said[one] === 'string');
    this.name ||= name ?? '';
    const details = Array.isArray(said.reasoning_details) ? said.reasoning_details : [];
    for (const detail of details.filter(isPlainRecord)) this.grow(detail);
    return textOf(said.reasoning_content) || textOf(said.reasoning);
  }

  /** Adds a detail, of which a long one comes in pieces. */
  private grow(piece: Record<string, unknown>): void {
    const last = this.details.at(-1);
    if (!last || last.type !== piece.type || last.index !== piece.index) {
      this.details.push({ ...piece });
      return;
    }
    for (const [field, value] of Object.entries(piece)) {
      const isText = ['text', 'summary', 'data'].includes(field);
      if (isText) last[field] = textOf(last[field]) + textOf(value);
      else last[field] = value ?? last[field];
    }
  }

  state() {
    return {
      ...(this.name && { reasoningName: this.name }),
      ...(this.details.length > 0 && { reasoningDetails: this.details }),
    };
  }
}

/** No model asks for as many calls at once. Beyond this the answer is something else, and would never end. */
const MOST_CALLS = 256;

/** The members where services and gateways put the signature of a call. */
const SIGNED_FIELDS = ['extra_content', 'provider_specific_fields'];

/** Puts calls together, each of which comes in pieces. Those of several calls may alternate. */
class ToolCalls {
  /** The calls by their places, which a service may count from anywhere. */
  private readonly calls = new Map<number, AiToolCall>();
  private readonly extras = new Map<number, Record<string, unknown>>();

  /** Adds a piece, and gives its call as it is so far. */
  merge(piece: Record<string, unknown>): AiToolCall & { index: number } {
    const place = typeof piece.index === 'number' ? piece.index : this.placeOf(piece);
    const known = this.calls.get(place);
    if (!known && this.calls.size >= MOST_CALLS) throw new Error(say('AI_ANSWER_TOO_LONG'));
    const { id, function: called } = known ?? { id: '', function: { name: '', arguments: '' } };
    const { name, arguments: written } = recordOf(piece.function);
    const call: AiToolCall = {
      id: textOf(piece.id) || id,
      type: 'function',
      function: {
        // Some services repeat the name with each piece.
        name: called.name === name ? called.name : called.name + textOf(name),
        arguments: called.arguments + textOf(written),
      },
    };
    this.calls.set(place, call);
    for (const field of SIGNED_FIELDS.filter((one) => piece[one])) {
      this.extras.set(place, { ...this.extras.get(place), [field]: piece[field] });
    }
    return { ...call, index: this.places().indexOf(place) };
  }

  /** Without a place, a piece with a name begins a call, and any other goes on with the last one. */
  private placeOf(piece: Record<string, unknown>): number {
    const last = this.places().at(-1) ?? -1;
    return last >= 0 && !recordOf(piece.function).name ? last : last + 1;
  }

  private places(): number[] {
    return [...this.calls.keys()].toSorted((one, other) => one - other);
  }

  list(): AiToolCall[] {
    return this.places().flatMap((place) => this.calls.get(place) ?? []);
  }

  state() {
    if (this.extras.size === 0) return {};
    return { callExtras: this.places().map((place) => this.extras.get(place) ?? {}) };
  }
}
