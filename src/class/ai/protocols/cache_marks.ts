import type { AnthropicTurn } from './anthropic_request';

const MARK = { cache_control: { type: 'ephemeral' } };

/**
 * The service remembers a request up to each mark, and reads a later one only from there on; without marks it
 * reads all of it each time. The last mark but one lies where the previous request has ended.
 */
export function markForCache(system: string, turns: readonly AnthropicTurn[]) {
  const asked = turns.filter(({ role }) => role === 'user').slice(-2);
  return {
    ...(system && { system: [{ type: 'text', text: system, ...MARK }] }),
    messages: turns.map((turn) => (asked.includes(turn) ? withMark(turn) : turn)),
  };
}

function withMark({ role, content }: AnthropicTurn): AnthropicTurn {
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  return {
    role,
    content: blocks.map((block, at) => (at < blocks.length - 1 ? block : { ...block, ...MARK })),
  };
}
