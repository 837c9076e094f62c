import { isPlainRecord } from '../../../rules/records';
import { textOf } from './messages';

/**
 * Gives the calls of an answer other ids in the state that its protocol wants back. `from` and `to` are the
 * ids of all its calls in their order, since several may have the same one, or none.
 */
export function renameCalls(state: unknown, from: readonly string[], to: readonly string[]): unknown {
  const left = from.map((id, at) => ({ id, own: to[at] }));
  const rename = (items: unknown, type: string, field: string) => {
    if (!Array.isArray(items)) return items;
    return items.map((item) => {
      if (!isPlainRecord(item) || item.type !== type) return item;
      const id = textOf(item[field]) || textOf(item.id);
      const at = left.findIndex((call) => call.id === id);
      return at < 0 ? item : { ...item, [field]: left.splice(at, 1)[0]?.own };
    });
  };
  if (!isPlainRecord(state)) return state;
  const { protocol, output, content } = state;
  if (protocol === 'openai_responses')
    return { ...state, output: rename(output, 'function_call', 'call_id') };
  if (protocol === 'anthropic_messages') return { ...state, content: rename(content, 'tool_use', 'id') };
  // In the state of other protocols, calls aren't told apart by their ids.
  return state;
}
