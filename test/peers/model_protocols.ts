/** How each protocol asks for an answer and gives one. */
import type { ModelAnswer, ModelQuestion } from './model_service';

/**
 * The names are also the keys of `PROTOCOLS`, so what `protocolAt` finds leads straight to its
 * reader and writer.
 */
export type ModelProtocol = 'chat' | 'responses' | 'anthropic' | 'gemini';

interface Call {
  id: string;
  name: string;
  /** JSON text. */
  arguments: string;
}

/**
 * `read` brings a request into a form common to all protocols, and `write` puts one common answer
 * into the protocol's own words. Both forms of the answer are built each time; the caller takes
 * the one that was asked for.
 */
interface Protocol {
  /**
   * Only Gemini needs the path, which names the model there.
   */
  read(asked: Asked, path: string): Pick<ModelQuestion, 'model' | 'isStream' | 'from' | 'text' | 'tools'>;
  /** The stream in its events, and the same answer in one piece. */
  write(model: string, answer: ModelAnswer, calls: Call[]): { events: string[]; whole: object };
}

/** What the protocols send, each its own part of it; what is missing fails the test. */
export interface Asked {
  model: string;
  stream: boolean;
  /**
   * Read for chat and Anthropic. Tool results come as a message of the role `tool` in the first,
   * and as `tool_result` blocks in the second.
   */
  messages: {
    role: 'user' | 'tool';
    content: string | { type: 'text' | 'tool_result'; text?: string; content?: string }[];
  }[];
  /**
   * Read for the responses protocol: `output` holds the result of a tool, `content` what a user
   * wrote.
   */
  input: { type?: string; content: string; output: string }[];
  contents: { parts: { text?: string; functionResponse?: { response: object } }[] }[];
  /**
   * Three shapes in one type: `name` directly in responses and Anthropic, under `function` in
   * chat, and in lists of declarations in Gemini.
   */
  tools?: { name: string; function: { name: string }; functionDeclarations: { name: string }[] }[];
}

/**
 * Looks for the ending words anywhere in the path, so a prefix such as `/v1` or a query after them
 * makes no difference. Other paths give `undefined`.
 */
export function protocolAt(path: string): ModelProtocol | undefined {
  if (/\/chat\/completions\b/.test(path)) return 'chat';
  if (/\/responses\b/.test(path)) return 'responses';
  if (/\/messages\b/.test(path)) return 'anthropic';
  // Ignoring case lets one pattern match both `:generateContent` and `:streamGenerateContent`,
  // whose G differs.
  return /:(stream)?generateContent\b/i.test(path) ? 'gemini' : undefined;
}

/** Models write broken arguments, too, which these protocols can't carry. */
function parsed(written: string): unknown {
  try {
    return JSON.parse(written);
  } catch {
    // `{"path":` thus becomes `{}`. Chat and responses never come here, as they carry arguments as
    // text, and neither do Anthropic's streamed pieces: there the broken text arrives as it was
    // written.
    return {};
  }
}

/**
 * The empty line ends an event. JSON escapes line breaks within the data, so they can't end it
 * early.
 */
const event = (data: object) => `data: ${JSON.stringify(data)}\n\n`;
/** Some protocols repeat the type on a line of its own. */
const named = (type: string, fields: object = {}) => `event: ${type}\n${event({ type, ...fields })}`;

/**
 * With the default of 16, a text of 20 characters gives pieces of 16 and 4. The flag `u` keeps
 * surrogate pairs together, and `s` keeps line breaks, which would otherwise be lost. Missing or
 * empty content gives no pieces.
 */
const pieces = (content: string | undefined, { eventCharacters = 16 }: ModelAnswer): string[] =>
  (content ?? '').match(new RegExp(`.{1,${eventCharacters}}`, 'gsu')) ?? [];

/** What ends a stream; none of it when the answer is to end too early. */
function ending(answer: ModelAnswer, whole: string[], failure: (error: object) => string): string[] {
  if (answer.ending === 'missing') return [];
  // An object as the ending is the error itself, which takes the place of the regular end. With
  // any other value, such as `limit`, the caller has already worked the reason into `whole`.
  return typeof answer.ending === 'object' ? [failure(answer.ending)] : whole;
}

/** This vendor signs its calls, also for whoever speaks the common protocol. */
const signed = (model: string) =>
  model.includes('gemini') ? { extra_content: { google: { thought_signature: 'signed' } } } : {};

const chat: Protocol = {
  read({ model, stream: isStream, messages, tools = [] }) {
    // Only the last message counts, since the earlier ones are the history that is sent along
    // again. Its role tells a tool's result from a user's question.
    const { role: from = 'user', content } = messages.at(-1) ?? {};
    return { model, isStream, from, text: String(content), tools: tools.map((tool) => tool.function.name) };
  },
  write(model, answer, calls) {
    const head = { id: 'chatcmpl-1', object: 'chat.completion', created: 1, model };
    const { input = 0, output = 0 } = answer.usage ?? {};
    const usage = { prompt_tokens: input, completion_tokens: output, total_tokens: input + output };
    const wellEnded = calls.length > 0 ? 'tool_calls' : 'stop';
    // The limit goes before the calls: an answer that was cut says `length` even if it holds some.
    const finish_reason = answer.ending === 'limit' ? 'length' : wellEnded;
    // The reason stays null in all chunks but the closing one.
    const chunk = (delta: object, reason: string | null = null) =>
      event({ ...head, choices: [{ index: 0, delta, finish_reason: reason }] });
    // A call begins with a chunk that has its id and name but empty arguments. The pieces after it
    // name only the `index`, by which the reader has to put them together. The usage follows in a
    // chunk without choices, and only if the answer has one; `[DONE]` isn't JSON and so is written
    // out.
    const events = [
      chunk({ role: 'assistant', content: '' }),
      ...pieces(answer.reasoning, answer).map((reasoning_content) => chunk({ reasoning_content })),
      ...pieces(answer.text, answer).map((content) => chunk({ content })),
      ...calls.flatMap(({ id, name, arguments: written }, index) => [
        chunk({
          tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' }, ...signed(model) }],
        }),
        ...pieces(written, answer).map((piece) =>
          chunk({ tool_calls: [{ index, function: { arguments: piece } }] }),
        ),
      ]),
      ...ending(
        answer,
        [
          chunk({}, finish_reason),
          ...(answer.usage ? [event({ ...head, choices: [], usage })] : []),
          'data: [DONE]\n\n',
        ],
        (error) => event({ error }),
      ),
    ];
    // An answer of calls alone has `null` as its content. Missing reasoning stays `undefined`,
    // which JSON leaves out.
    const message = {
      role: 'assistant',
      content: answer.text ?? null,
      reasoning_content: answer.reasoning,
      tool_calls: calls.map(({ id, ...call }) => ({ id, type: 'function', function: call })),
    };
    return { events, whole: { ...head, choices: [{ index: 0, message, finish_reason }], usage } };
  },
};

const responses: Protocol = {
  read({ model, stream: isStream, input, tools = [] }) {
    const { type, output = '', content = '' } = input.at(-1) ?? {};
    const names = tools.map(({ name }) => name);
    // A tool's result is known by the type of the item, not by a role, and its text is in
    // `output`.
    if (type === 'function_call_output') return { model, isStream, from: 'tool', text: output, tools: names };
    return { model, isStream, from: 'user', text: content, tools: names };
  },
  write(model, answer, calls) {
    const { input = 0, output = 0 } = answer.usage ?? {};
    const isCut = answer.ending === 'limit';
    // Used twice, in `output` of the response and in the events that report finished items, so
    // both agree in order and content. A call has two ids: `a` gives the item `fc_a`, while its
    // result is to refer to `call_id`, which stays `a`.
    const items = [
      ...(answer.reasoning
        ? [
            {
              ...{ type: 'reasoning', id: 'rs_1', encrypted_content: 'ciphered' },
              summary: [{ type: 'summary_text', text: answer.reasoning }],
            },
          ]
        : []),
      ...(answer.text
        ? [{ type: 'message', id: 'msg_1', content: [{ type: 'output_text', text: answer.text }] }]
        : []),
      ...calls.map(({ id, ...call }) => ({ type: 'function_call', id: `fc_${id}`, call_id: id, ...call })),
    ];
    const head = { id: 'resp_1', object: 'response', model };
    // Serves as the answer in one piece and as the content of the stream's last event, so a reader
    // can check the pieces against it.
    const response = {
      ...head,
      status: isCut ? 'incomplete' : 'completed',
      incomplete_details: isCut ? { reason: 'max_output_tokens' } : null,
      output: items,
      usage: { input_tokens: input, output_tokens: output, total_tokens: input + output },
    };
    // The pieces of arguments don't say which call they belong to; the id, the name and the full
    // arguments follow in `response.output_item.done`.
    const events = [
      named('response.created', { response: { ...head, status: 'in_progress' } }),
      ...pieces(answer.reasoning, answer).map((delta) =>
        named('response.reasoning_summary_text.delta', { delta }),
      ),
      ...pieces(answer.text, answer).map((delta) => named('response.output_text.delta', { delta })),
      ...(answer.text ? [named('response.output_text.done', { text: answer.text })] : []),
      ...calls.flatMap(({ arguments: written }) =>
        pieces(written, answer).map((delta) => named('response.function_call_arguments.delta', { delta })),
      ),
      ...items.map((item, output_index) => named('response.output_item.done', { output_index, item })),
      ...ending(
        answer,
        [named(isCut ? 'response.incomplete' : 'response.completed', { response })],
        (error) => named('response.failed', { response: { ...head, status: 'failed', error } }),
      ),
    ];
    return { events, whole: response };
  },
};

const anthropic: Protocol = {
  read({ model, stream: isStream, messages, tools = [] }) {
    const { content = '' } = messages.at(-1) ?? {};
    const names = tools.map(({ name }) => name);
    // Plain text can only come from a user, because results of tools need blocks.
    if (typeof content === 'string') return { model, isStream, from: 'user', text: content, tools: names };
    // A result has its text in `content`, a text block in `text`. Both are joined in their order,
    // one per line.
    const said = content.map((block) => block.content ?? block.text).join('\n');
    // One result among the blocks is enough for the whole message to count as the tool's.
    const from = content.some(({ type }) => type === 'tool_result') ? 'tool' : 'user';
    return { model, isStream, from, text: said, tools: names };
  },
  write(model, answer, calls) {
    const { input = 0, output = 0 } = answer.usage ?? {};
    const wellEnded = calls.length > 0 ? 'tool_use' : 'end_turn';
    const stop_reason = answer.ending === 'limit' ? 'max_tokens' : wellEnded;
    // Each block is kept in both forms: `whole` for the answer in one piece, `start` and `deltas`
    // for the stream. Its place in this list becomes its `index`, so the order of the pushes below
    // matters: thinking, text, calls.
    const blocks: { whole: object; start: object; deltas: object[] }[] = [];
    if (answer.reasoning) {
      const thinking = answer.reasoning;
      // The signature comes as a delta of its own after the last piece of thinking, and matches
      // the one in `whole`.
      blocks.push({
        whole: { type: 'thinking', thinking, signature: 'signed' },
        start: { type: 'thinking', thinking: '', signature: '' },
        deltas: [
          ...pieces(thinking, answer).map((piece) => ({ type: 'thinking_delta', thinking: piece })),
          { type: 'signature_delta', signature: 'signed' },
        ],
      });
    }
    if (answer.text) {
      blocks.push({
        whole: { type: 'text', text: answer.text },
        start: { type: 'text', text: '' },
        deltas: pieces(answer.text, answer).map((piece) => ({ type: 'text_delta', text: piece })),
      });
    }
    // The stream starts a call with an empty `input` and sends the JSON as text, which the reader
    // can parse only once the block has stopped.
    for (const { id, name, arguments: written } of calls) {
      blocks.push({
        whole: { type: 'tool_use', id, name, input: parsed(written) },
        start: { type: 'tool_use', id, name, input: {} },
        deltas: pieces(written, answer).map((partial_json) => ({ type: 'input_json_delta', partial_json })),
      });
    }
    const head = { id: 'msg_1', type: 'message', role: 'assistant', model };
    // The input is known at the start, but the output isn't yet: its real count comes with
    // `message_delta`, next to the reason for stopping.
    const begun = { ...head, content: [], usage: { input_tokens: input, output_tokens: 1 } };
    // Blocks don't overlap: each is started, filled and stopped before the next one begins.
    const events = [
      named('message_start', { message: begun }),
      named('ping'),
      ...blocks.flatMap(({ start, deltas }, index) => [
        named('content_block_start', { index, content_block: start }),
        ...deltas.map((delta) => named('content_block_delta', { index, delta })),
        named('content_block_stop', { index }),
      ]),
      ...ending(
        answer,
        [
          named('message_delta', { delta: { stop_reason }, usage: { output_tokens: output } }),
          named('message_stop'),
        ],
        (error) => named('error', { error }),
      ),
    ];
    const usage = { input_tokens: input, output_tokens: output };
    return { events, whole: { ...head, content: blocks.map(({ whole }) => whole), stop_reason, usage } };
  },
};

const gemini: Protocol = {
  read({ contents, tools = [] }, path) {
    const { parts = [] } = contents.at(-1) ?? {};
    // Parts without a result add nothing to the list, so its length tells whether a tool is
    // speaking.
    const results = parts.flatMap(({ functionResponse }) => functionResponse ?? []);
    const said = parts.map(({ text }) => text ?? '').join('\n');
    // Model and streaming are in the path, not in the body:
    // `/models/some%2Fname:streamGenerateContent` gives `some/name` and true. If there are
    // results, their JSON is the text, and what else was said is left out.
    return {
      model: decodeURIComponent(/models\/([^/:]+):/.exec(path)?.[1] ?? ''),
      isStream: /:streamGenerateContent/i.test(path),
      from: results.length > 0 ? 'tool' : 'user',
      text: results.map(({ response }) => JSON.stringify(response)).join('\n') || said,
      tools: tools.flatMap(({ functionDeclarations }) => functionDeclarations.map(({ name }) => name)),
    };
  },
  write(model, answer, calls) {
    const { input = 0, output = 0 } = answer.usage ?? {};
    // Reasoning and text are cut into pieces, but a call stays one part, as its arguments are an
    // object here and can't be split. The answer in one piece has the same parts.
    const parts = [
      ...pieces(answer.reasoning, answer).map((text) => ({ text, thought: true })),
      ...pieces(answer.text, answer).map((text) => ({ text })),
      ...calls.map(({ id, name, arguments: written }) => ({
        functionCall: { id, name, args: parsed(written) },
        thoughtSignature: 'signed',
      })),
    ];
    const usageMetadata = {
      promptTokenCount: input,
      candidatesTokenCount: output,
      totalTokenCount: input + output,
    };
    // Without a reason the field is left out altogether. The usage goes with each event, not just
    // with the last.
    const answered = (some: object[], finishReason?: string) => ({
      candidates: [
        { content: { role: 'model', parts: some }, index: 0, ...(finishReason && { finishReason }) },
      ],
      usageMetadata,
      modelVersion: model,
      responseId: 'gemini-1',
    });
    const finishReason = answer.ending === 'limit' ? 'MAX_TOKENS' : 'STOP';
    // One event for each part, then one with an empty text that brings the reason. Calls don't
    // change that reason: it is `STOP` with or without them.
    const events = [
      ...parts.map((part) => event(answered([part]))),
      ...ending(answer, [event(answered([{ text: '' }], finishReason))], (error) => event({ error })),
    ];
    return { events, whole: answered(parts, finishReason) };
  },
};

/**
 * The type asks for an entry for each name, so a protocol added to `ModelProtocol` won't compile
 * until it is here, too.
 */
export const PROTOCOLS: Record<ModelProtocol, Protocol> = { chat, responses, anthropic, gemini };
