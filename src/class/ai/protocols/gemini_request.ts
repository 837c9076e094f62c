/** What a request says in the Gemini protocol. */
import { isPlainRecord } from '../../../rules/records';
import { parseJson } from '../../parse_json';
import type { AiAdapterRequest, AiMessage, AiTool } from './adapter';
import { parseArguments, providerStateOf, systemTextOf } from './messages';

const THINKING_LEVELS = ['minimal', 'low', 'medium', 'high'];
/** Knows the levels but the lowest. */
const MODEL_WITHOUT_MINIMAL = 'gemini-3.8-flash';

const DEFAULT_THINKING_TOKENS = 4096;
/** For models that are told how long to think, not how hard. */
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
  { model, messages, tools, maxOutputTokens = 0, reasoningEffort, responseFormat }: AiAdapterRequest,
  extraBody: Record<string, unknown>,
): Record<string, unknown> {
  const system = systemTextOf(messages);
  const thinkingConfig = reasoningEffort && thinkingOf(model, reasoningEffort.toLowerCase());
  const generationConfig = {
    ...(maxOutputTokens > 0 && { maxOutputTokens }),
    ...(thinkingConfig && { thinkingConfig }),
    ...(responseFormat !== undefined && formatOf(responseFormat)),
  };
  return {
    contents: turnsOf(messages),
    ...(system && { systemInstruction: { parts: [{ text: system }] } }),
    ...(tools?.length && { tools: [{ functionDeclarations: tools.map(declarationOf) }] }),
    ...(Object.keys(generationConfig).length > 0 && { generationConfig }),
    ...extraBody,
  };
}

function thinkingOf(model: string, effort: string): Record<string, unknown> | undefined {
  const [, major = '', minor] = /^gemini-(\d+)(?:\.(\d+))?(?=[.-]|$)/i.exec(model) ?? [];
  if (Number(major) >= 3) {
    const wanted = effort === 'minimal' && model === MODEL_WITHOUT_MINIMAL ? 'low' : effort;
    const level = THINKING_LEVELS.includes(wanted) ? wanted : 'high';
    return { thinkingLevel: level.toUpperCase(), includeThoughts: true };
  }
  if (major !== '2' || minor !== '5') return undefined;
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

function turnsOf(messages: AiMessage[]): Turn[] {
  /** A result goes back under its tool's name, which its message doesn't have. */
  const names = new Map(
    messages.flatMap(({ tool_calls = [] }) =>
      tool_calls.map((call) => [call.id, call.function.name] as const),
    ),
  );
  const turns: Turn[] = [];
  /** The service refuses a turn that answers fewer calls than the one before it has asked for. */
  let results: Part[] = [];
  for (const message of messages) {
    const { role, content, tool_call_id = '' } = message;
    if (role === 'system') continue;
    if (role === 'tool') {
      if (results.length === 0) turns.push({ role: 'user', parts: results });
      const name = names.get(tool_call_id) ?? 'tool';
      results.push({ functionResponse: { name, response: responseOf(content) } });
      continue;
    }
    results = [];
    const parts = role === 'user' ? [{ text: content }] : partsOf(message);
    // It refuses an empty turn, too, and with it the whole conversation.
    if (parts.length > 0) turns.push({ role: role === 'user' ? 'user' : 'model', parts });
  }
  return turns;
}

/** As the model wrote them, signatures included, when they are still there. */
function partsOf({ content, tool_calls = [], providerState }: AiMessage): Part[] {
  const written = providerStateOf(providerState, 'gemini_native')?.content;
  if (isPlainRecord(written) && written.role === 'model' && Array.isArray(written.parts))
    return written.parts;
  return [
    ...(content ? [{ text: content }] : []),
    ...tool_calls.map(({ function: { name, arguments: text } }) => ({
      functionCall: { name, args: parseArguments(text) },
    })),
  ];
}

/** Only an object is taken. */
function responseOf(content: string): Record<string, unknown> {
  const value = parseJson(content);
  return isPlainRecord(value) ? value : { result: value ?? content };
}
