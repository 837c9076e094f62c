import {
  deleteConversation,
  deleteRun,
  listConversationRuns,
  listConversations,
  readConversation,
  updateConversation,
} from '../class/agent/history/conversations';
import { listDrafts, saveDraft } from '../class/agent/history/drafts';
import {
  addMemory,
  deleteMemory,
  listMemories,
  searchMemories,
  updateMemory,
} from '../class/agent/history/memories';
import {
  listApprovals,
  listArtifacts,
  listFileChanges,
  listPermissionGrants,
  listRuns,
  readArtifact,
  readEvents,
  readRun,
  readSnapshot,
  revokePermissionGrant,
} from '../class/agent/history/runs';
import { listRestorableFiles, takeBackChange } from '../class/agent/history/taken_back';
import { maintainHistory } from '../class/agent/history/upkeep';
import { AgentPersistence } from '../class/agent/records/database';
import type { AgentMemoryInput } from '../class/agent/records/memory/input';
import type { AgentMemoryListOptions } from '../class/agent/records/memory/rows';
import type { AgentMemorySearchOptions } from '../class/agent/records/memory/search';
import { versioned } from '../class/agent/records/page_records';
import { listAvailableAgentResources } from '../class/agent/resources/bound_resources';
import { endLeftCommands } from '../class/agent/resources/follow_command';
import { decideCall } from '../class/agent/runs/approve';
import { resumeRun } from '../class/agent/runs/resume';
import { retryRun } from '../class/agent/runs/retry';
import { startTask } from '../class/agent/runs/start';
import { stopRun } from '../class/agent/runs/stop';
import { listTools } from '../class/agent/tools/catalogue';
import { assertLocalIpcContext } from '../class/page_document/caller';
import { AGENT_CONTRACT } from '../rules/agent_contract';
import type { AgentGrantScope } from '../rules/agent_permissions';
import type { AgentTask } from '../types/agent_contract';
import type { LocalIpcContext } from '../types/local_ipc_context';
import type { ServiceResult } from '../types/service_result';
import { agentApiError } from './agent_failure';
import { ServiceBase } from './base';

/**
 * The agent: its runs, and everything that it keeps of them. Events of the runs arrive on `agent_callbacks`.
 */
export class Agent extends ServiceBase {
  static override readonly requiresIpcContext = true;

  /** Starts a run, and answers once it is stored. Everything else about it arrives as events. */
  static start(context: LocalIpcContext, request: AgentTask) {
    return run(context, () => startTask(context, request));
  }

  /** Stops a run, and answers before it has ended. Its end arrives as an event. */
  static stop(context: LocalIpcContext, runId: string) {
    return run(context, () => stopRun(runId));
  }

  /** Ends commands that a run has left running on servers, as far as possible. */
  static endLeftCommands(context: LocalIpcContext, runId: string) {
    return run(context, () => endLeftCommands(runId));
  }

  /** Continues a run that was interrupted by the end of the program. */
  static resume(context: LocalIpcContext, runId: string) {
    return run(context, () => resumeRun(context, runId));
  }

  /**
   * Starts the task of a run again that has failed or was stopped. If it works on this machine, the page
   * gives the request an id, so that it can repeat it.
   */
  static retry(context: LocalIpcContext, runId: string, options?: { requestId: string }) {
    return run(context, () => retryRun(context, runId, options));
  }

  /** Approves or refuses a waiting call, and lets the run go on. */
  static approve(
    context: LocalIpcContext,
    runId: string,
    callId: string,
    approved: boolean,
    options?: { scope?: AgentGrantScope; expiresInMinutes?: number },
  ) {
    return run(context, () => decideCall(context, runId, callId, approved, options));
  }

  /** Gives a run with its tool calls. */
  static get(context: LocalIpcContext, runId: string) {
    return run(context, () => readRun(runId));
  }

  static list(context: LocalIpcContext, limit?: number) {
    return run(context, () => listRuns(limit));
  }

  static conversations(context: LocalIpcContext, limit?: number, archived?: boolean, skip?: number) {
    return run(context, () => listConversations(limit, archived, skip));
  }

  static conversation(context: LocalIpcContext, conversationId: string) {
    return run(context, () => readConversation(conversationId));
  }

  static conversationRuns(context: LocalIpcContext, conversationId: string, limit?: number, skip?: number) {
    return run(context, () => listConversationRuns(conversationId, limit, skip));
  }

  static updateConversation(
    context: LocalIpcContext,
    conversationId: string,
    changes: { title?: string; pinned?: 0 | 1; archived?: 0 | 1 },
  ) {
    return run(context, () => updateConversation(conversationId, changes));
  }

  /** Deletes a conversation with all its runs. Refused while one of them can still go on. */
  static deleteConversation(context: LocalIpcContext, conversationId: string) {
    return run(context, () => deleteConversation(conversationId));
  }

  /** What is written for the agent and not sent yet. */
  static drafts(context: LocalIpcContext) {
    return run(context, listDrafts);
  }

  static saveDraft(context: LocalIpcContext, conversationId: string, text: string) {
    return run(context, () => saveDraft(conversationId, text));
  }

  static deleteRun(context: LocalIpcContext, runId: string) {
    return run(context, () => deleteRun(runId));
  }

  /** The saved hosts and FTP connections that can be given to a run. */
  static availableResources(context: LocalIpcContext) {
    return run(context, async () => versioned({ items: await listAvailableAgentResources() }));
  }

  static events(context: LocalIpcContext, runId: string, afterSequence?: number, limit?: number) {
    return run(context, () => readEvents(runId, afterSequence, limit));
  }

  /** Everything about a run, with the first part of its events. */
  static snapshot(
    context: LocalIpcContext,
    runId: string,
    options?: { afterSequence?: number; eventLimit?: number },
  ) {
    return run(context, () => readSnapshot(runId, options));
  }

  static artifacts(context: LocalIpcContext, runId: string) {
    return run(context, () => listArtifacts(runId));
  }

  static artifact(
    context: LocalIpcContext,
    runId: string,
    artifactId: string,
    offset?: number,
    limit?: number,
  ) {
    return run(context, () => readArtifact(runId, artifactId, offset, limit));
  }

  static approvals(context: LocalIpcContext, runId?: string) {
    return run(context, () => listApprovals(runId));
  }

  static permissionGrants(context: LocalIpcContext, runId?: string) {
    return run(context, () => listPermissionGrants(runId));
  }

  static revokePermissionGrant(context: LocalIpcContext, grantId: string) {
    return run(context, () => revokePermissionGrant(grantId));
  }

  static fileChanges(
    context: LocalIpcContext,
    options?: { runId?: string; terminalId?: string; limit?: number },
  ) {
    return run(context, () => listFileChanges(options));
  }

  /** Undoes a change by restoring what was there before. No model is used for that. */
  static takeBackChange(context: LocalIpcContext, changeId: string) {
    return run(context, () => takeBackChange(changeId));
  }

  /** The files that could no longer be restored if these conversations were deleted. */
  static restorableFiles(context: LocalIpcContext, conversationIds: string[]) {
    return run(context, () => listRestorableFiles(conversationIds));
  }

  static memories(context: LocalIpcContext, options?: AgentMemoryListOptions) {
    return run(context, () => listMemories(options));
  }

  static searchMemories(context: LocalIpcContext, options: AgentMemorySearchOptions) {
    return run(context, () => searchMemories(options));
  }

  static addMemory(context: LocalIpcContext, memory: AgentMemoryInput) {
    return run(context, () => addMemory(memory));
  }

  static updateMemory(context: LocalIpcContext, memoryId: string, changes: AgentMemoryInput) {
    return run(context, () => updateMemory(memoryId, changes));
  }

  static deleteMemory(context: LocalIpcContext, memoryId: string) {
    return run(context, () => deleteMemory(memoryId));
  }

  static tools(context: LocalIpcContext) {
    return run(context, listTools);
  }

  /** The values that the page needs before any other call. */
  static contract(context: LocalIpcContext) {
    return run(context, () => AGENT_CONTRACT);
  }

  /** Whether the agent can store its records. If it can't, that is the answer, and no error. */
  static persistence(context: LocalIpcContext) {
    return run(context, () => versioned(AgentPersistence.state()));
  }

  /** Deletes old records now. */
  static maintenance(
    context: LocalIpcContext,
    options?: { historyPolicy?: unknown; batchLimit?: number; memoryGraceDays?: number },
  ) {
    return run(context, () => maintainHistory(options));
  }
}

type Data<T> = T extends void ? null : T;

/**
 * Runs a call for a page document. If that has gone, nothing is done, and no result is given. Work that waits
 * checks this again before it changes anything.
 */
async function run<T>(context: LocalIpcContext, work: () => T | Promise<T>): Promise<ServiceResult<Data<T>>> {
  try {
    assertLocalIpcContext(context);
    const data = ((await work()) ?? null) as Data<T>;
    assertLocalIpcContext(context);
    return { ok: true, data };
  } catch (error) {
    const { message, code } = agentApiError(error);
    return Agent.err(message, code);
  }
}
