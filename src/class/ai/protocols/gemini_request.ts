/** Builds the requests of the Gemini protocol. */
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import { plainModelName } from '../model_names';
import type { AiAdapterRequest, AiMessage, AiTool } from './adapter';
import { providerStateOf, systemTextOf, textOf } from './messages';
import { withToldCalls } from './told_calls';

const THINKING_LEVELS = ['minimal', 'low', 'medium', 'high'];
/** This model knows all levels but the lowest. */
const MODEL_WITHOUT_MINIMAL = 'gemini-3-8-flash';
/** From this version on, a call is refused without the signature that came with it. */
const SIGNING_VERSION = 3;

const DEFAULT_THINKING_TOKENS = 4096;
/** The tokens for thinking, for models that are told how long to think, not how hard. */
const THINKING_TOKENS: Record<string, number> = {
  minimal: 512,
  low: 1024,
  medium: DEFAULT_THINKING_TOKENS,
  high: 8192,
  xhigh: 16_384,
  max: 16_384,
};

type Part = Record<string, unknown>;

interface Turn {
  role: 'user' | 'model';
  parts: Part[];
}

export function geminiBody(
  request: AiAdapterRequest,
  extraBody: Record<string, unknown>,
): Record<string, unknown> {
  const { model, messages, tools, maxOutputTokens = 0, reasoningEffort, responseFormat, isPlain } = request;
  const system = systemTextOf(messages);
  const thinkingConfig =
    !isPlain && reasoningEffort && thinkingOf(plainModelName(model), reasoningEffort.toLowerCase());
  const generationConfig = {
    ...(maxOutputTokens > 0 && { maxOutputTokens }),
    ...(thinkingConfig && { thinkingConfig }),
    ...(responseFormat !== undefined && formatOf(responseFormat)),
  };
  return {
    contents: turnsOf(messages, versionOf(model) >= SIGNING_VERSION),
    ...(system && { systemInstruction: { parts: [{ text: system }] } }),
    ...(tools?.length && { tools: [{ functionDeclarations: tools.map(declarationOf) }] }),
    ...(Object.keys(generationConfig).length > 0 && { generationConfig }),
    ...extraBody,
  };
}

/** The version in a model's name, such as 2.5; 0 if there is none. */
function versionOf(model: string): number {
  const [, major = 0, minor = 0] = /^gemini-(\d+)(?:-(\d+))?(?=-|$)/.exec(plainModelName(model)) ?? [];
  return Number(`${major}.${minor}`);
}

function thinkingOf(model: string, effort: string): Record<string, unknown> | undefined {
  if (versionOf(model) >= 3) {
    const wanted = effort === 'minimal' && model === MODEL_WITHOUT_MINIMAL ? 'low' : effort;
    const level = THINKING_LEVELS.includes(wanted) ? wanted : 'high';
    return { thinkingLevel: level.toUpperCase(), includeThoughts: true };
  }
  if (!/^gemini-2-5(-|$)/.test(model)) return undefined;
  return { thinkingBudget: THINKING_TOKENS[effort] ?? DEFAULT_THINKING_TOKENS, includeThoughts: true };
}

function formatOf(responseFormat: unknown): Record<string, unknown> {
  const { json_schema: named } = isPlainRecord(responseFormat) ? responseFormat : {};
  const { schema } = isPlainRecord(named) ? named : {};
  return { responseMimeType: 'application/json', ...(schema !== undefined && { responseSchema: schema }) };
}

const declarationOf = ({ function: { name, description = '', parameters } }: AiTool) => ({
  name,
  description,
  parametersJsonSchema: parameters ?? { type: 'object', properties: {} },
});

function turnsOf(messages: AiMessage[], isSigning: boolean): Turn[] {
  const turns: Turn[] = [];
  /**
   * The calls of the turn before, by their ids. A result names its tool, and the call by the service's own
   * id.
   */
  let calls = new Map<string, Part>();
  /**
   * The results of one turn's calls. They go together, since the service refuses a turn that answers fewer
   * calls than the one before it has asked for.
   */
  let results: Part[] = [];
  const isWhole = (turn: AiMessage) => {
    const called = ownPartsOf(turn)?.find(({ functionCall }) => functionCall);
    return called !== undefined && (!isSigning || Boolean(called.thoughtSignature));
  };
  for (const message of withToldCalls(messages, isWhole)) {
    const { role, content, tool_call_id = '' } = message;
    if (role === 'system') continue;
    if (role === 'tool') {
      if (results.length === 0) turns.push({ role: 'user', parts: results });
      const call = calls.get(tool_call_id) ?? { name: 'tool' };
      results.push({ functionResponse: { ...call, response: responseOf(content) } });
      continue;
    }
    results = [];
    calls = callsOf(message);
    const parts = role === 'user' ? [{ text: content }] : partsOf(message);
    // The service refuses an empty turn, too, and with it the whole conversation.
    if (parts.length > 0) turns.push({ role: role === 'user' ? 'user' : 'model', parts });
  }
  return turns;
}

/** The parts of a turn as the model wrote them, with their signatures; undefined if they are lost. */
function ownPartsOf({ providerState }: AiMessage): Part[] | undefined {
  const written = providerStateOf(providerState, 'gemini_native')?.content;
  if (!isPlainRecord(written) || written.role !== 'model' || !Array.isArray(written.parts)) return undefined;
  return written.parts.filter(isPlainRecord);
}

function partsOf(turn: AiMessage): Part[] {
  return ownPartsOf(turn) ?? (turn.content ? [{ text: turn.content }] : []);
}

function callsOf(turn: AiMessage): Map<string, Part> {
  const own = (ownPartsOf(turn) ?? []).flatMap(({ functionCall }) => functionCall ?? []);
  return new Map(
    (turn.tool_calls ?? []).map(({ id, function: { name } }, at) => {
      const { id: ownId } = isPlainRecord(own[at]) ? own[at] : {};
      return [id, { ...(textOf(ownId) && { id: ownId }), name }];
    }),
  );
}

/** The service takes only an object as the result of a call. */
function responseOf(content: string): Record<string, unknown> {
  const value = parseJson(content);
  return isPlainRecord(value) ? value : { result: value ?? content };
}
