import { requireHandle } from '../../../common/common';
import { AGENT_CONTRACT_VERSION, type AgentStartResult } from '../../../types/agent_contract';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { toAgentConversationDTO, toAgentRunDTO } from '../contract/records';
import { bindRequestedAgentResources, compatibleTerminalId } from '../policy/resource_refs';
import { normalizeAgentPermissionMode } from '../policy/tool_permissions';
import { formatAgentMemoryContext } from '../records/memory/context';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import {
  listAvailableAgentResources,
  resolveBoundAgentResourceSnapshots,
} from '../resources/bound_resources';
import { launchRun } from './launch';
import { storeRun } from './new_run';
import { openingMessages } from './opening';
import { recoverRuns } from './recovery';
import { parseTaskRequest } from './task_request';

const MAX_MEMORIES = 8;

/** Answers once the run is stored. Its model has been asked nothing by then. */
export async function startTask(context: LocalIpcContext, input: unknown): Promise<AgentStartResult> {
  const request = parseTaskRequest(input);
  recoverRuns();
  const { task, requestedRefs, modelId, enableReview } = request;
  const boundTargets = bindRequestedAgentResources(requestedRefs, await listAvailableAgentResources());
  const boundResources = await resolveBoundAgentResourceSnapshots(boundTargets);
  const memories = await findMemories(task, compatibleTerminalId(boundTargets));
  const permissionMode = normalizeAgentPermissionMode(requireHandle('store').get('app.agent.permissionMode'));

  const { run, conversation } = launchRun(context, modelId, (model) => {
    const facts = { boundTargets, permissionMode, modelId: model.modelId };
    const { history, ...stored } = storeRun(request, facts);
    const additionalPrompt = model.systemPrompt;
    const messages = openingMessages({ additionalPrompt, boundTargets, memories, history, task });
    return { ...stored, opening: { messages, boundResources, enableReview } };
  });
  return {
    contractVersion: AGENT_CONTRACT_VERSION,
    conversation: toAgentConversationDTO(conversation),
    run: toAgentRunDTO(run),
  };
}

/** A task can do without them. */
async function findMemories(task: string, terminalId: string): Promise<string> {
  try {
    const found = await new DatabaseAgentMemoryStore().search({
      query: task,
      terminalId,
      limit: MAX_MEMORIES,
    });
    return formatAgentMemoryContext(found);
  } catch (error) {
    console.error('Agent 可选记忆检索未完成。', error);
    return '';
  }
}
