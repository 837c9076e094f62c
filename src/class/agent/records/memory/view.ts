import type { AgentMemory } from '../../../../entity/agent_memory';
import { parseJson } from '../../../parse_json';
import { normalizeAgentMemoryTags } from './input';

export type AgentMemoryRow = typeof AgentMemory.$inferSelect;

export interface AgentMemoryView extends Omit<AgentMemoryRow, 'tags'> {
  tags: string[];
}

/** A memory with a number from 0 to 1 that says how well it fits. */
export interface FoundAgentMemory extends AgentMemoryView {
  score: number;
}

export const memoryView = (memory: AgentMemoryRow): AgentMemoryView => ({
  ...memory,
  tags: storedTags(memory),
});

/** Damaged tags are left out, since what the memory says is worth more. */
export function storedTags({ tags }: Pick<AgentMemoryRow, 'tags'>): string[] {
  try {
    return normalizeAgentMemoryTags(parseJson(tags));
  } catch {
    return [];
  }
}
