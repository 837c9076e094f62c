/**
 * Why services refuse a request, in their own words, as their documentation and their users' reports have it. The
 * scripted service refuses the same by the name of the model, so that no test passes with what a real one won't take.
 */
import type { ModelProtocol } from './model_protocols';

type Fields = Record<string, unknown>;

/**
 * One shape serves three protocols: chat reads `tool_calls` and `tool_call_id`, anthropic reads
 * the blocks in `content`, and gemini reads `parts`. The index signature lets fields that only
 * some models use, such as `reasoning_content`, be read without a cast.
 */
interface Turn {
  role: string;
  content?: string | Fields[] | null;
  tool_calls?: { id: string; function: { arguments: string }; extra_content?: unknown }[];
  tool_call_id?: string;
  parts?: Fields[];
  [field: string]: unknown;
}

/**
 * `status` becomes the HTTP status of the answer, and the whole object goes out again as `error`
 * in its JSON body.
 */
export interface Refusal {
  status: number;
  message: string;
}

const refuse = (message: string, status = 400): Refusal => ({ status, message });
/**
 * Text that can't be parsed counts as no object, and so do `null`, numbers and quoted strings. An
 * array passes, since it is an instance of Object too.
 */
const isObject = (text: string) => {
  try {
    return JSON.parse(text) instanceof Object;
  } catch {
    return false;
  }
};

/** What every service of a protocol wants, then what some models want besides. */
const RULES: Record<ModelProtocol, (body: Fields, model: string) => Refusal | undefined> = {
  chat(body, model) {
    const turns = body.messages as Turn[];
    // The ids of calls that still wait for a result. An assistant turn fills the list, each tool
    // turn takes its own id out, and any other turn is refused until the list is empty. After
    // calls a and b the results may come as b, a, but a second result for b is refused.
    let open: string[] = [];
    for (const [at, turn] of turns.entries()) {
      const { role, content, tool_calls: calls = [], tool_call_id: answered = '' } = turn;
      if (role === 'tool' && !open.includes(answered))
        return refuse(
          "Messages with role 'tool' must be a response to a preceding message with 'tool_calls'",
        );
      open = role === 'tool' ? open.filter((id) => id !== answered) : open;
      if (role !== 'tool' && open.length > 0)
        return refuse("An assistant message with 'tool_calls' must be followed by tool messages");
      if (role !== 'assistant') continue;
      // Nothing is waiting any more at this point, so the list can be replaced without losing an
      // id.
      open = calls.map(({ id }) => id);
      if (!content && calls.length === 0)
        return refuse(
          `Invalid request: the message at position ${at} with role 'assistant' must not be empty`,
        );
      if (/^deepseek/.test(model) && calls.length > 0 && typeof turn.reasoning_content !== 'string')
        return refuse('The `reasoning_content` in the thinking mode must be passed back to the API.');
      if (/^kimi/.test(model) && calls.length > 0 && typeof turn.reasoning_content !== 'string')
        return refuse(
          `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${at}`,
        );
      if (/^qwen/.test(model) && calls.some((call) => !isObject(call.function.arguments)))
        return refuse('The "function.arguments" parameter of the code model must be in JSON format.');
      // Only the first call of a turn needs the signature; those beside it may lack one.
      if (/gemini-3/.test(model) && calls[0] && !calls[0].extra_content)
        return refuse('Function call is missing a thought_signature in functionCall parts.');
    }
    if (turns.slice(1).some(({ role }) => role === 'system'))
      return refuse('System message must be at the beginning.');
    if (!turns.some(({ role }) => role === 'user')) return refuse('No user query found in messages.');
    // The first turn has none before it, so it can't clash. Tool turns are exempt, because several
    // results may follow one another.
    if (/^gemma/.test(model) && turns.some(({ role }, at) => role !== 'tool' && role === turns[at - 1]?.role))
      return refuse('Conversation roles must alternate user/assistant/user/assistant/...');
    if (/^(mistral|magistral)/.test(model) && body.stream_options)
      return refuse('Extra inputs are not permitted: stream_options', 422);
    return undefined;
  },
  responses(body, model) {
    const items = body.input as Fields[];
    const calls = items.filter(({ type }) => type === 'function_call');
    const results = items.filter(({ type }) => type === 'function_call_output');
    // Calls and results are paired by `call_id` wherever they stand in the list, so their order
    // doesn't matter here as it does in `chat`. The same search is then made the other way round,
    // for results without a call.
    const lost = calls.find(({ call_id: id }) => !results.some((result) => result.call_id === id));
    if (lost) return refuse(`No tool output found for function call ${lost.call_id}.`);
    const stray = results.find(({ call_id: id }) => !calls.some((call) => call.call_id === id));
    if (stray) return refuse(`No tool call found for function call output with call_id ${stray.call_id}.`);
    const thoughts = items.filter(({ type }) => type === 'reasoning');
    // Only an explicit `store: false` makes the encrypted content necessary; when `store` is left
    // out, the item passes without it.
    const unkept = thoughts.find(({ encrypted_content: ciphered }) => body.store === false && !ciphered);
    if (unkept)
      return refuse(
        `Item with id '${unkept.id}' not found. Items are not persisted when \`store\` is false.`,
        404,
      );
    // A call that carries no `id` of its own passes, and a single reasoning item anywhere in the
    // input is enough for all calls.
    const orphan = calls.find(({ id }) => id && !items.some(({ type }) => type === 'reasoning'));
    if (orphan && thoughts.length === 0 && /^o\d|^gpt-5-codex/.test(model))
      return refuse(`Item '${orphan.id}' was provided without its required 'reasoning' item.`);
    if (body.temperature !== undefined)
      return refuse("Unsupported parameter: 'temperature' is not supported with this model.");
    if (/^gpt-4/.test(model) && body.include)
      return refuse('Encrypted content is not supported with this model.');
    return undefined;
  },
  anthropic(body, model) {
    const turns = body.messages as Turn[];
    const { type: way, budget_tokens: budget = 0 } = (body.thinking ?? {}) as {
      type?: string;
      budget_tokens?: number;
    };
    // The `$` keeps later minor versions out: `claude-opus-4-1-20250805` and `claude-sonnet-4`
    // match, `claude-sonnet-4-6` doesn't. Any name with `claude-3` counts as old, whatever
    // follows.
    const isOld = /claude-(3|(opus|sonnet|haiku)-4([-.][015])?(-\d{8})?$)/.test(model);
    if (way === 'adaptive' && isOld) return refuse('adaptive thinking is not supported on this model');
    if (way === 'enabled' && !isOld)
      return refuse('"thinking.type.enabled" is not supported for this model. Use "thinking.type.adaptive".');
    // The 3-5 models are old as well, so they have to be asked for first to get the smaller limit.
    const limit = /claude-3-5/.test(model) ? 8192 : isOld ? 64_000 : 128_000;
    const outputTokens = Number(body.max_tokens);
    // A missing `max_tokens` becomes NaN, which fails every comparison; the negated form catches
    // it along with zero and negative numbers.
    if (!(outputTokens > 0)) return refuse('max_tokens: Field required');
    if (outputTokens > limit)
      return refuse(
        `max_tokens: ${outputTokens} > ${limit}, which is the maximum allowed number of output tokens`,
      );
    // A budget that was left out counts as 0 and is refused here. With 4096 output tokens, budgets
    // from 1024 to 4095 pass.
    if (way === 'enabled' && (budget < 1024 || budget >= outputTokens))
      return refuse('`max_tokens` must be greater than `thinking.budget_tokens`');
    if (turns.at(-1)?.role !== 'user') return refuse('The conversation must end with a user message.');
    // Splitting at the quoted key gives one part more than there are marks. Text that merely
    // mentions the key isn't counted, because its quotes are escaped in the JSON.
    const marks = JSON.stringify(body).split('"cache_control"').length - 1;
    if (marks > 4) return refuse(`A maximum of 4 blocks with cache_control may be provided. Found ${marks}.`);
    let open: unknown[] = [];
    let first: Fields | undefined;
    for (const { role, content } of turns) {
      if (!content?.length) return refuse('all messages must have non-empty content');
      const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
      if (blocks.some(({ type, text }) => type === 'text' && !String(text).trim()))
        return refuse('text content blocks must contain non-whitespace text');
      const answered = blocks.flatMap(({ type, tool_use_id: id }) => (type === 'tool_result' ? [id] : []));
      // Results must stand in the very next turn and in the order of the calls: after a and b,
      // only a, b will do. Two empty lists are equal, so turns without tools pass.
      if (answered.join() !== open.join())
        return refuse('`tool_use` ids were found without `tool_result` blocks immediately after');
      open = blocks.flatMap(({ type, id }) => (type === 'tool_use' ? [id] : []));
      // A turn of results keeps `first`, while a new question clears it. So it ends as the opening
      // block of the first assistant turn since the last real question: after question, thinking
      // with a call, result, bare call, result, it is still the thinking block.
      if (role === 'user' && answered.length === 0) first = undefined;
      if (role === 'assistant') first ??= blocks[0];
    }
    // One thought ahead of the last row of calls will do.
    if (way === 'enabled' && first?.type === 'tool_use')
      return refuse('Expected `thinking` or `redacted_thinking`, but found `tool_use`.');
    return undefined;
  },
  gemini(body, model) {
    const turns = body.contents as Turn[];
    const { thinkingConfig: thinking = {} } = (body.generationConfig ?? {}) as { thinkingConfig?: Fields };
    if (/gemini-2/.test(model) && thinking.thinkingLevel)
      return refuse('Thinking level is not supported for this model.');
    for (const [at, { parts = [] }] of turns.entries()) {
      if (parts.length === 0) return refuse('contents.parts must not be empty.');
      const calls = parts.filter(({ functionCall }) => functionCall);
      // The turn after the last one counts as having no results, so calls at the very end are
      // refused. Results that follow a turn without calls are refused as well.
      const results = (turns[at + 1]?.parts ?? []).filter(({ functionResponse }) => functionResponse);
      if (calls.length !== results.length)
        return refuse('the number of function response parts is equal to the number of function call parts');
      if (calls[0] && /gemini-3/.test(model) && !calls[0].thoughtSignature)
        return refuse('Function call is missing a thought_signature in functionCall parts.');
    }
    return undefined;
  },
};

/**
 * The service asks this before it takes an answer from its script, so a refused request uses none
 * up.
 */
export function refusalOf(protocol: ModelProtocol, body: Fields, model: string): Refusal | undefined {
  // The rules match bare lower-case names, many from their first letter, so a vendor's prefix has
  // to go: `Google/Gemini-3-Pro` is judged as `gemini-3-pro`.
  return RULES[protocol](body, model.toLowerCase().split('/').at(-1) ?? '');
}
