/** Reads the answers of the Messages protocol. */
import { say } from '../../../common/say';
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterResult, AiStreamEvent, AiToolCall } from './adapter';
import { errorInStream, incompleteResponse, incompleteStream } from './adapter_error';
import { countOf, parseArguments, recordOf, textOf } from './messages';

type Block = Record<string, unknown>;

/** No answer has as many blocks. Beyond this it is something else, and would never end. */
const MOST_BLOCKS = 1024;

/**
 * Why an answer ends in the middle: by its own limit, by the model's window, or because the service went no
 * further.
 */
const TOO_LONG = ['max_tokens', 'model_context_window_exceeded'];
const UNFINISHED = [...TOO_LONG, 'refusal'];

/** A streamed answer is put together first, and then read the same way. */
export function readAnthropicAnswer(answer: unknown): AiAdapterResult {
  const message = recordOf(answer);
  if (message.type === 'error') throw errorInStream(message);
  const finishReason = textOf(message.stop_reason);
  const id = textOf(message.id);
  if (UNFINISHED.includes(finishReason)) {
    throw incompleteResponse(TOO_LONG.includes(finishReason), { responseId: id, reason: finishReason });
  }
  const blocks = Array.isArray(message.content) ? message.content.filter(isPlainRecord) : [];
  const usage = recordOf(message.usage);
  // Cached tokens aren't a part of the other input tokens.
  const cachedTokens = countOf(usage.cache_read_input_tokens);
  const promptTokens =
    countOf(usage.input_tokens) + cachedTokens + countOf(usage.cache_creation_input_tokens);
  const completionTokens = countOf(usage.output_tokens);
  return {
    id,
    model: textOf(message.model),
    role: 'assistant',
    content: blocks.map(({ type, text }) => (type === 'text' ? textOf(text) : '')).join(''),
    reasoning: blocks.map(({ type, thinking }) => (type === 'thinking' ? textOf(thinking) : '')).join(''),
    finishReason,
    toolCalls: blocks.filter(({ type }) => type === 'tool_use').map((block) => callOf(block, block.input)),
    usage: {
      ...{ promptTokens, completionTokens, totalTokens: promptTokens + completionTokens },
      ...(cachedTokens > 0 && { cachedTokens }),
    },
    raw: answer,
    // Empty texts are left out. The service writes some, but refuses to get them back.
    providerState: {
      protocol: 'anthropic_messages',
      content: blocks.filter(({ type, text }) => type !== 'text' || textOf(text).trim() !== ''),
    },
  };
}

const callOf = ({ id, name }: Block, input: unknown): AiToolCall => ({
  id: textOf(id),
  type: 'function',
  function: { name: textOf(name), arguments: JSON.stringify(input ?? {}) },
});

/** Puts a streamed answer together, event by event. */
export class AnthropicStream {
  /**
   * Whether the answer has come to its end. Its last event says so, or the one with the reason why the model
   * has stopped.
   */
  private isWhole = false;
  private readonly message: Record<string, unknown> = {};
  /** The blocks by the places that the service gives them. */
  private readonly blocks = new Map<number, Block>();
  /** The calls by the places of their blocks. Their arguments stand as the model wrote them. */
  private readonly calls = new Map<number, AiToolCall>();

  constructor(
    private readonly model: string,
    private readonly onEvent: (event: AiStreamEvent) => void,
  ) {}

  /** Tells whether this was the last event. */
  take(event: Record<string, unknown>): boolean {
    const index = countOf(event.index);
    if (event.type === 'content_block_delta') this.grow(index, recordOf(event.delta));
    else if (event.type === 'content_block_start') this.begin(index, { ...recordOf(event.content_block) });
    else if (event.type === 'message_start') this.merge(recordOf(event.message));
    else if (event.type === 'message_delta') this.merge({ ...recordOf(event.delta), usage: event.usage });
    else if (event.type === 'error') throw errorInStream(event);
    this.isWhole ||= event.type === 'message_stop' || textOf(this.message.stop_reason) !== '';
    return event.type === 'message_stop';
  }

  result(): AiAdapterResult {
    if (!this.isWhole) throw incompleteStream({ responseId: textOf(this.message.id) });
    for (const [index, call] of this.calls) {
      const block = this.blocks.get(index) ?? {};
      // Gateways may give the arguments with the call's first event, and nothing after it.
      call.function.arguments ||= JSON.stringify(block.input ?? {});
      this.blocks.set(index, { ...block, input: parseArguments(call.function.arguments) });
    }
    const places = [...this.blocks.keys()].toSorted((one, other) => one - other);
    const content = places.map((place) => this.blocks.get(place));
    const result = readAnthropicAnswer({ ...this.message, content });
    return { ...result, model: this.model, toolCalls: [...this.calls.values()], raw: null };
  }

  private merge({ id, stop_reason, usage }: Record<string, unknown>): void {
    if (id) this.message.id = id;
    if (stop_reason) this.message.stop_reason = stop_reason;
    const counts = Object.entries(recordOf(usage)).filter(([, count]) => count !== null);
    this.message.usage = { ...recordOf(this.message.usage), ...Object.fromEntries(counts) };
  }

  private begin(index: number, block: Block): void {
    this.keep(index, block);
    if (block.type !== 'tool_use') return;
    const call = callOf(block, undefined);
    call.function.arguments = '';
    this.calls.set(index, call);
  }

  private grow(index: number, { type, text, thinking, signature, partial_json }: Block): void {
    if (type === 'text_delta') {
      this.append(index, 'text', 'text', text);
      this.onEvent({ type: 'delta', content: textOf(text) });
    } else if (type === 'thinking_delta') {
      this.append(index, 'thinking', 'thinking', thinking);
      this.onEvent({ type: 'reasoning_delta', reasoning: textOf(thinking) });
    } else if (type === 'signature_delta') {
      this.append(index, 'thinking', 'signature', signature);
    } else if (type === 'input_json_delta') {
      const call = this.calls.get(index);
      if (!call) return;
      call.function.arguments += textOf(partial_json);
      const position = [...this.calls.keys()].indexOf(index);
      this.onEvent({
        type: 'tool_call_delta',
        toolCall: { ...call, function: { ...call.function }, index: position },
      });
    }
  }

  private append(index: number, type: string, field: string, text: unknown): void {
    const block = this.blocks.get(index) ?? { type, [type]: '' };
    this.keep(index, block);
    block[field] = textOf(block[field]) + textOf(text);
  }

  private keep(index: number, block: Block): void {
    if (this.blocks.set(index, block).size > MOST_BLOCKS) throw new Error(say('AI_ANSWER_TOO_LONG'));
  }
}
