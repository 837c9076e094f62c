/** Brings a conversation into the form that chat completions takes. */
import { isPlainRecord } from '../../../rules/records';
import { plainModelName } from '../model_names';
import type { AiMessage } from './adapter';
import { argumentsText, providerStateOf, systemTextOf, textOf } from './messages';
import { withToldCalls } from './told_calls';

type Turn = Record<string, unknown>;

/** These models refuse their own calls without the reasoning that led to them, even if there was none. */
const THOUGHTFUL = /^(deepseek|kimi)/;
/** These models refuse their own calls without the signature that came with them. */
const SIGNING = /^gemini-([3-9]|\d\d)/;

/** `isPlain` leaves out the reasoning, unless the model can't do without. */
export function chatMessages(model: string, messages: AiMessage[], isPlain = false): Turn[] {
  const name = plainModelName(model);
  const isThoughtful = THOUGHTFUL.test(name);
  const isWhole = (turn: AiMessage) =>
    !SIGNING.test(name) || extrasOf(turn).length > 0 || Array.isArray(stateOf(turn).reasoningDetails);
  const turns: Turn[] = [];
  const system = systemTextOf(messages);
  // Some services take only one system message, and only as the first.
  if (system) turns.push({ role: 'system', content: system });
  for (const message of withToldCalls(messages, isWhole)) {
    const { role, content, tool_call_id, tool_calls = [] } = message;
    const last = turns.at(-1);
    if (role === 'tool') turns.push({ role, content, tool_call_id });
    // Some services want the two sides to take turns.
    else if (role === 'user' && last?.role === 'user') last.content = `${last.content}\n\n${content}`;
    else if (role === 'user') turns.push({ role, content });
    else if (role === 'assistant' && (content || tool_calls.length > 0)) {
      const thoughts = isPlain && !isThoughtful ? {} : thoughtsOf(message, isThoughtful);
      turns.push({ role, content, ...thoughts, ...callsOf(message) });
    }
  }
  return turns;
}

const stateOf = ({ providerState }: AiMessage) => providerStateOf(providerState, 'chat_completions') ?? {};

/** What came with each call of a turn, such as its signature. */
function extrasOf(turn: AiMessage): unknown[] {
  const { callExtras } = stateOf(turn);
  return Array.isArray(callExtras) ? callExtras : [];
}

/** The reasoning of a turn, under the name that the service has for it. */
function thoughtsOf(turn: AiMessage, isThoughtful: boolean): Turn {
  const { reasoning_content: thoughts = '', tool_calls = [] } = turn;
  const { reasoningName, reasoningDetails } = stateOf(turn);
  const isWanted = isThoughtful && tool_calls.length > 0;
  const name = textOf(reasoningName) || (isWanted ? 'reasoning_content' : '');
  return {
    ...(name && { [name]: thoughts }),
    ...(Array.isArray(reasoningDetails) && { reasoning_details: reasoningDetails }),
  };
}

function callsOf(turn: AiMessage): Turn {
  const { tool_calls = [] } = turn;
  if (tool_calls.length === 0) return {};
  const extras = extrasOf(turn);
  return {
    tool_calls: tool_calls.map(({ id, type, function: { name, arguments: written } }, at) => {
      const extra = extras[at];
      const called = { name, arguments: argumentsText(written) };
      return { ...(isPlainRecord(extra) && extra), id, type, function: called };
    }),
  };
}
