/** Conversations with their runs: read, named, put away and deleted. */

import { say } from '../../../common/say';
import { AgentConversation } from '../../../entity/agent_conversation';
import { isPlainRecord } from '../../../rules/records';
import type { AgentConversationDTO } from '../../../types/agent_contract';
import { updateRow } from '../../database/rows';
import { trimmedText } from '../../trimmed_text';
import { agentStore } from '../records/agent_store';
import { withAgentTransaction } from '../records/database';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { toAgentConversationDTO, toAgentRunDTO, versioned } from '../records/page_records';
import { AgentRefusal } from '../refusal';
import { recoverRuns } from '../runs/recovery';
import { agentRuns } from '../runs/runs';
import { deleteConversationRow, deleteRunsCascade, listAllConversationRunIds } from '../upkeep/run_deletion';

const MAX_TITLE_CHARS = 100;

export function listConversations(limit?: number, archived?: boolean, skip?: number) {
  // Recovery runs before the read, so that the list shows any row it changes.
  recoverRuns();
  const conversations = agentStore().listConversations(limit, archived === true, skip);
  return versioned({ items: conversations.map(toAgentConversationDTO) });
}

export function readConversation(id: string): AgentConversationDTO {
  return toAgentConversationDTO(agentStore().requireConversation(id));
}

/** The newest runs of a conversation, oldest first. */
export function listConversationRuns(id: string, limit?: number, skip?: number) {
  const conversation = agentStore().requireConversation(id);
  const runs = agentStore().listConversationRuns(conversation.id, limit, skip);
  return versioned({ items: runs.map(toAgentRunDTO) });
}

/**
 * Changes that aren't a plain record count as none, and keys other than these three are ignored. A
 * field that is left out keeps its stored value.
 */
export function updateConversation(id: string, changes: unknown): AgentConversationDTO {
  const conversation = agentStore().requireConversation(id);
  const { title, pinned, archived } = isPlainRecord(changes) ? changes : {};
  // Only the number 1 switches a flag on: `{ pinned: true }` stores 0. A refused title throws
  // before `updateRow` is called, so the other fields aren't written either.
  withAgentTransaction((tx) =>
    updateRow(tx, AgentConversation, conversation.id, {
      ...(title !== undefined && { title: requireTitle(title) }),
      ...(pinned !== undefined && { pinned: pinned === 1 ? 1 : 0 }),
      ...(archived !== undefined && { archived: archived === 1 ? 1 : 0 }),
    }),
  );
  return readConversation(conversation.id);
}

/**
 * The length is checked after trimming, in UTF-16 units: 100 pass, 101 are refused.
 */
function requireTitle(value: unknown): string {
  const title = trimmedText(value);
  if (!title) throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_TITLE_EMPTY'));
  if (title.length > MAX_TITLE_CHARS)
    throw new AgentRefusal('AGENT_INVALID_INPUT', say('AGENT_TITLE_TOO_LONG'));
  return title;
}

export async function deleteConversation(id: string) {
  recoverRuns();
  const { id: conversationId } = agentStore().requireConversation(id);
  // The ids are collected while the conversation's row still exists. One live run among them makes
  // `deleteRuns` refuse, and then the conversation stays as well.
  const runIds = listAllConversationRunIds(conversationId);
  const deleted = await deleteRuns(runIds, () => deleteConversationRow(conversationId));
  return versioned({ conversationId, ...deleted });
}

export async function deleteRun(id: string) {
  recoverRuns();
  const { id: runId, conversationId } = agentStore().requireRun(id);
  // The conversation's `lastRunId` may name the run that goes, so it is set anew as part of the
  // deletion.
  return versioned({ runId, ...(await deleteRuns([runId], () => nameLatestRun(conversationId))) });
}

/**
 * Deletes runs, and the copies of old texts that were kept for them. Those on servers go at the next login
 * there.
 */
async function deleteRuns(runIds: string[], alsoDelete: () => void) {
  // A run that is stored as ended may still be letting go of something.
  if (runIds.some((runId) => agentRuns().isLive(runId)))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_STOP_BEFORE_DELETING'));
  // The rows go first, then the memories are detached from these runs. If the cascade fails, the
  // memories are not touched. The results of both steps are merged into what the caller returns.
  const rows = await deleteRunsCascade(runIds, alsoDelete);
  return { ...rows, ...(await new DatabaseAgentMemoryStore().detachDeletedRuns(runIds)) };
}

/** Names the run that the next task of the conversation goes on from. */
function nameLatestRun(conversationId: string): void {
  // A limit of 1 gives the newest run, the one `lastRunId` has to name. If no run is left, the
  // empty string is stored, which stands for none.
  const [latest] = agentStore().listConversationRuns(conversationId, 1);
  withAgentTransaction((tx) =>
    updateRow(tx, AgentConversation, conversationId, { lastRunId: latest?.id ?? '' }),
  );
}
