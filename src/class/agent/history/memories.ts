/** What the agent remembers beyond one run, as the person reads and corrects it. */

import { AgentMemory } from '../../../entity/agent_memory';
import { isPlainRecord } from '../../../rules/records';
import type { AgentMemoryDTO } from '../../../types/agent_contract';
import { findRow } from '../../database/rows';
import { agentDatabase } from '../records/database';
import type { AgentMemoryInput } from '../records/memory/input';
import type { AgentMemoryListOptions } from '../records/memory/rows';
import type { AgentMemorySearchOptions } from '../records/memory/search';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { toAgentMemoryDTO, versioned } from '../records/page_records';
import { AgentRefusal } from '../refusal';
import { requireHostId } from '../resources/saved_host';

const memories = new DatabaseAgentMemoryStore();

export async function listMemories(options?: AgentMemoryListOptions) {
  // Whatever the store returns besides the items is passed on to the page as it is.
  const { items, ...page } = await memories.list(options);
  return versioned({ items: items.map(toAgentMemoryDTO), ...page });
}

export async function searchMemories(options: AgentMemorySearchOptions) {
  // The type isn't relied on at run time: options that aren't a record leave `query` undefined and
  // end in the same refusal as a blank one.
  const { query } = isPlainRecord(options) ? options : {};
  if (typeof query !== 'string' || !query.trim())
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆搜索内容不能为空');
  return versioned({ items: (await memories.search(options)).map(toAgentMemoryDTO) });
}

export async function addMemory(input: AgentMemoryInput): Promise<AgentMemoryDTO> {
  if (input.kind === 'episodic')
    throw new AgentRefusal('AGENT_INVALID_INPUT', 'Episodic 记忆只能由完成的 Agent 运行生成');
  requireHostOf(input);
  // The two fields after the spread override the input, so a caller can't pass a memory off as the
  // product of a run.
  return toAgentMemoryDTO(await memories.add({ ...input, source: 'manual', sourceRunId: '' }));
}

export async function updateMemory(id: string, changes: AgentMemoryInput): Promise<AgentMemoryDTO> {
  requireId(id);
  // Changes may hold only one of the two fields, so the pair is checked as it will be after the
  // update. With a stored scope of 'terminal' and only a new `terminalId`, the new host is
  // checked. An empty `terminalId` doesn't fall back to the stored one and is refused.
  const { scope, terminalId } = findRow(agentDatabase(), AgentMemory, id) ?? {};
  requireHostOf({ scope: changes.scope ?? scope, terminalId: changes.terminalId ?? terminalId });
  return toAgentMemoryDTO(await memories.update(id, changes));
}

export async function deleteMemory(id: string): Promise<AgentMemoryDTO> {
  requireId(id);
  return toAgentMemoryDTO(await memories.delete(id));
}

function requireId(id: unknown): void {
  if (typeof id !== 'string' || !id) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 记忆 ID 不能为空');
}

/** A memory about a host that isn't saved would never be found again. */
function requireHostOf({ scope, terminalId }: AgentMemoryInput): void {
  // Memories of any other scope need no host and pass unchecked.
  if (scope !== 'terminal') return;
  if (!terminalId) throw new AgentRefusal('AGENT_INVALID_INPUT', '终端范围的 Agent 记忆必须指定终端');
  requireHostId(terminalId);
}
