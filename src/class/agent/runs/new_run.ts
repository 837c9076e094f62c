/** Writes down a new run. What it may act on, and which model works on it, never changes afterwards. */

import { newId } from '../../../common/common';
import { say } from '../../../common/say';
import { AgentConversation } from '../../../entity/agent_conversation';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import type { AgentMessage } from '../../../types/agent_message';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { LocalExecutionSnapshot } from '../../../types/local_agent_session';
import type { Transaction } from '../../database/open';
import { insertRow, updateRow } from '../../database/rows';
import { compatibleTerminalId } from '../policy/resource_refs';
import { agentStore } from '../records/agent_store';
import { withAgentTransaction } from '../records/database';
import type { AgentConversationRow, AgentRunRow } from '../records/event_store';
import { AgentRefusal } from '../refusal';
import { listUnfinishedRuns } from '../upkeep/run_deletion';
import { conversationHistory } from './earlier_runs';
import type { TaskRequest } from './task_request';

const MAX_TITLE_CHARS = 60;

interface NewRun {
  run: AgentRunRow;
  conversation: AgentConversationRow;
  /** What was said in the conversation before. */
  history: AgentMessage[];
}

interface RunFacts {
  /** One for each environment of this machine that the run works in. */
  localExecutions?: LocalExecutionSnapshot[] | undefined;
  boundTargets: AgentResourceRef[];
  /** Where each target leads, see `class/place`; empty for this machine. */
  boundMachines?: string[];
  /** What the person calls each target. */
  boundNames?: string[];
  permissionMode: AgentPermissionMode;
  modelId: string;
  /** The runs of whose answers the model is reminded. */
  rememberedRunIds?: readonly string[];
}

/** Stores a new run, of which nobody is told yet. */
export function storeRun(request: TaskRequest, facts: RunFacts): NewRun {
  const store = agentStore();
  const { profileId } = request;
  return withAgentTransaction((tx) => {
    const place = request.conversationId
      ? placeInConversation(request)
      : { conversationId: createConversation(tx, request), parentRunId: '' };
    const terminalId = compatibleTerminalId(facts.boundTargets);
    const run = store.createRun({ ...request, ...facts, ...place, terminalId });
    updateRow(tx, AgentConversation, place.conversationId, {
      lastRunId: run.id,
      lastMessageAt: run.createdTime,
      modelId: facts.modelId,
      ...(profileId && { profileId }),
    });
    // Nobody can resume the run before this one any more.
    store.dropCheckpoint(place.parentRunId);
    const conversation = store.requireConversation(place.conversationId);
    return { run, conversation, history: conversationHistory(store, run) };
  });
}

function createConversation(tx: Transaction, { task, retryOfRunId }: TaskRequest): string {
  if (retryOfRunId) throw new AgentRefusal('AGENT_INVALID_INPUT', '重试必须指定 Agent 会话');
  const id = newId();
  insertRow(tx, AgentConversation, { id, title: task.slice(0, MAX_TITLE_CHARS).toWellFormed() });
  return id;
}

/** The place of a new run: behind the latest one, or instead of the one that is repeated. */
function placeInConversation({ conversationId, retryOfRunId }: TaskRequest) {
  const conversation = agentStore().requireConversation(conversationId);
  if (conversation.archived === 1)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CONVERSATION_ARCHIVED'));
  if (listUnfinishedRuns(conversationId).length > 0)
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CONVERSATION_AT_WORK'));
  if (!retryOfRunId) return { conversationId, parentRunId: conversation.lastRunId };

  const repeated = agentStore().getRun(retryOfRunId);
  if (repeated?.conversationId !== conversationId)
    throw new AgentRefusal('AGENT_INVALID_INPUT', '重试运行不属于当前 Agent 会话');
  assertRepeatable(repeated);
  return { conversationId, parentRunId: repeated.parentRunId };
}

/**
 * Throws unless the run can be repeated. An interrupted run goes on instead, but not on this machine, where
 * its sessions are gone.
 */
export function assertRepeatable({ status, localExecutions }: AgentRunRow): void {
  const isRepeatable = status === 'failed' || status === 'cancelled';
  if (!isRepeatable && !(localExecutions && status === 'interrupted'))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CANNOT_RETRY'));
}
