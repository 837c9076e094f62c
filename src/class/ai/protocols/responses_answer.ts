/** Reads the answers of the Responses protocol. */
import { isPlainRecord } from '../../../rules/records';
import type { AiAdapterResult, AiProviderState, AiStreamEvent, AiToolCall } from './adapter';
import { errorInStream, incompleteResponse, incompleteStream } from './adapter_error';
import { countOf, recordOf, textOf } from './messages';

type Item = Record<string, unknown>;

const recordsOf = (value: unknown): Item[] => (Array.isArray(value) ? value.filter(isPlainRecord) : []);
const joinTexts = (parts: unknown) =>
  recordsOf(parts)
    .map(({ text }) => textOf(text))
    .join('');

export function readResponsesAnswer(answer: unknown): AiAdapterResult {
  const record = recordOf(answer);
  const { id, model, status, output, output_text, usage } = record;
  if (record.error) throw failed(record);
  if (status === 'incomplete') throw incomplete(record);
  const items = recordsOf(output);
  const counts = recordOf(usage);
  const cachedTokens = countOf(recordOf(counts.input_tokens_details).cached_tokens);
  const textIn = (type: string, field: string) =>
    items.map((item) => (item.type === type ? joinTexts(item[field]) : '')).join('');
  return {
    id: textOf(id),
    model: textOf(model),
    content: textIn('message', 'content') || textOf(output_text),
    reasoning: textIn('reasoning', 'summary'),
    role: 'assistant',
    finishReason: textOf(status),
    toolCalls: items.filter(isCall).map(callOf),
    usage: {
      promptTokens: countOf(counts.input_tokens),
      completionTokens: countOf(counts.output_tokens),
      totalTokens: countOf(counts.total_tokens),
      ...(cachedTokens > 0 && { cachedTokens }),
    },
    raw: answer,
    providerState: stateOf(items),
  };
}

const stateOf = (output: Item[]): AiProviderState => ({ protocol: 'openai_responses', output });

const isCall = ({ type }: Item) => type === 'function_call';

const callOf = ({ id, call_id, name, arguments: written }: Item): AiToolCall => ({
  id: textOf(call_id) || textOf(id),
  type: 'function',
  function: { name: textOf(name), arguments: textOf(written) },
});

/** The error for an answer that has failed. Events say why in a member of its own, or flat. */
function failed({ error, code, message }: Record<string, unknown>) {
  const given = recordOf(error ?? { code, message });
  return errorInStream({ error: { ...given, message: given.message || 'Responses API stream failed' } });
}

function incomplete({ id, status, incomplete_details }: Record<string, unknown>) {
  const reason = textOf(recordOf(incomplete_details).reason);
  return incompleteResponse(reason === 'max_output_tokens', { responseId: id, status, reason });
}

/** Puts a streamed answer together, event by event. */
export class ResponsesStream {
  private id = '';
  private content = '';
  private reasoning = '';
  private readonly toolCalls: AiToolCall[] = [];
  /** The items of the answer as the service wrote them. */
  private readonly items: Item[] = [];
  private lastEventType = '';
  /** The whole answer as the service's last event repeats it. */
  private record: Record<string, unknown> | undefined;

  constructor(
    private readonly model: string,
    private readonly onEvent: (event: AiStreamEvent) => void,
  ) {}

  /** Tells whether this was the last event. */
  take(event: Record<string, unknown>): boolean {
    const { type, delta, text, item, response } = event;
    this.lastEventType = textOf(type);
    this.id ||= textOf(recordOf(response).id);
    switch (type) {
      case 'response.output_text.delta':
        this.say(textOf(delta));
        break;
      case 'response.output_text.done':
        // This event repeats the text that has come in pieces, unless the service sends none.
        if (!this.content) this.say(textOf(text));
        break;
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        this.think(textOf(delta));
        break;
      case 'response.output_item.done':
        this.finishItem(recordOf(item));
        break;
      case 'response.incomplete':
        throw incomplete({ id: this.id, status: 'incomplete', ...recordOf(response) });
      case 'response.failed':
      case 'error':
        throw failed({ ...event, error: event.error ?? recordOf(response).error });
      case 'response.completed':
        if (isPlainRecord(response)) this.record = response;
        return this.record !== undefined;
    }
    return false;
  }

  private say(content: string): void {
    if (!content) return;
    this.content += content;
    this.onEvent({ type: 'delta', content });
  }

  private think(reasoning: string): void {
    if (!reasoning) return;
    this.reasoning += reasoning;
    this.onEvent({ type: 'reasoning_delta', reasoning });
  }

  private finishItem(item: Item): void {
    this.items.push(item);
    if (!isCall(item)) return;
    const toolCall = callOf(item);
    const index = this.toolCalls.push(toolCall) - 1;
    this.onEvent({ type: 'tool_call_delta', toolCall: { ...toolCall, index } });
  }

  /** Gateways may end a stream with a last event of their own, without a record of the whole answer. */
  result(hasLastEvent: boolean): AiAdapterResult {
    const { id, model, content, reasoning, toolCalls } = this;
    if (this.record) return this.complete(this.record);
    if (!hasLastEvent || (!content && toolCalls.length === 0)) {
      const counts = { contentLength: content.length, toolCallCount: toolCalls.length };
      throw incompleteStream({ responseId: id, lastEventType: this.lastEventType, ...counts });
    }
    const usage = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };
    const finishReason = 'completed';
    return { id, model, content, reasoning, role: 'assistant', finishReason, toolCalls, usage, raw: null };
  }

  /**
   * Completes the record of the whole answer: some services leave out of it what has come before, each
   * something else.
   */
  private complete(record: Record<string, unknown>): AiAdapterResult {
    const { content, reasoning, toolCalls, items } = this;
    const whole = readResponsesAnswer(record);
    const output = recordsOf(record.output);
    return {
      ...whole,
      model: whole.model || this.model,
      content: content || whole.content,
      reasoning: reasoning || whole.reasoning,
      toolCalls: toolCalls.length > 0 ? toolCalls : whole.toolCalls,
      providerState: stateOf(output.length < items.length ? items : output),
    };
  }
}
