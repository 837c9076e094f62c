/** Reads for the page what is stored about runs. */

import { AGENT_LIMITS } from '../../../rules/agent_contract';
import { isPlainRecord } from '../../../rules/records';
import type { AgentEventPage, AgentRunSnapshot } from '../../../types/agent_contract';
import { storedLocalSessionStates } from '../policy/local_sessions';
import { agentStore } from '../records/agent_store';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import { boundedCount, countToSkip } from '../records/bounded_count';
import { AgentFileChangeStore } from '../records/file_changes';
import {
  agentEventPage,
  inTurns,
  planFromEvents,
  toAgentArtifactDTO,
  toAgentFileChangeDTO,
  toAgentPermissionGrantDTO,
  toAgentRunDTO,
  toAgentToolCallDTO,
  versioned,
} from '../records/page_records';
import { AgentRefusal } from '../refusal';
import { requireHostId } from '../resources/saved_host';
import { recoverRuns } from '../runs/recovery';
import { toShownApproval } from '../runs/waiting_call';
import { createBuiltinAgentTools } from '../tools/catalogue';

/**
 * Recovery comes first, so whatever it changes is already in the run and the calls read below. The
 * run row is fetched before the wait for the tool calls, so it shows the moment of the request.
 */
export async function readRun(id: string) {
  recoverRuns();
  const run = agentStore().requireRun(id);
  const toolCalls = await inTurns(agentStore().listToolCalls(run.id), toAgentToolCallDTO);
  return versioned({ run: toAgentRunDTO(run), toolCalls });
}

/** The newest runs of all conversations, newest first. */
export function listRuns(limit?: number) {
  // Recovery has to precede the query, or the list could show runs as they were before it.
  recoverRuns();
  return versioned({ items: agentStore().listRuns(limit).map(toAgentRunDTO) });
}

/**
 * Reads without recovering runs first, unlike readRun and readSnapshot. The rows are fetched
 * before the wait; only their conversion into a page comes after it.
 */
export async function readEvents(
  id: string,
  afterSequence?: unknown,
  limit?: unknown,
): Promise<AgentEventPage> {
  return agentEventPage(...eventsOf(agentStore().requireRun(id).id, afterSequence, limit));
}

/** All that there is to show of a run, as it is at this moment. */
export async function readSnapshot(id: string, options?: unknown): Promise<AgentRunSnapshot> {
  recoverRuns();
  const run = agentStore().requireRun(id);
  // Options that are not a plain record count as none. Both values then stay undefined, and
  // eventsOf has to turn them into usable bounds.
  const { afterSequence, eventLimit } = isPlainRecord(options) ? options : {};
  // Everything up to the first wait is read at once, so that nothing can change in between.
  const latestPlan = agentStore().getLatestEvent(run.id, 'plan_generated');
  // Only the rows are fetched here. Their conversion takes turns and would let other work in
  // between these reads, so it is put off until everything else is in hand.
  const toolCalls = agentStore().listToolCalls(run.id);
  const approvals = approvalsOf(run.id);
  // A snapshot asks for 200 file changes at most; another count can be had through
  // listFileChanges.
  const fileChanges = fileChangesOf({ runId: run.id, limit: 200 });
  const events = eventsOf(run.id, afterSequence, eventLimit);
  // The fields are evaluated in this order, so the run, its session states and the plan are still
  // built before the first wait. Artifacts are queried after the tool calls are converted and can
  // therefore be newer than the rest.
  return versioned({
    run: toAgentRunDTO(run),
    localSessionStates: storedLocalSessionStates(run),
    plan: planFromEvents(latestPlan ? [latestPlan] : []) ?? null,
    toolCalls: await inTurns(toolCalls, toAgentToolCallDTO),
    approvals,
    artifacts: await artifactsOf(run.id),
    fileChanges,
    events: await agentEventPage(...events),
  });
}

/** The artifacts of a run, oldest first. */
export async function listArtifacts(id: string) {
  return versioned({ items: await artifactsOf(agentStore().requireRun(id).id) });
}

export async function readArtifact(id: string, artifactId: string, offset?: number, limit?: number) {
  const run = agentStore().requireRun(id);
  return versioned(await new DatabaseAgentArtifactStore().readForPerson(run.id, artifactId, offset, limit));
}

/**
 * The approvals of one run or of all, newest first. Permission grants and file changes come in the same
 * order.
 */
export function listApprovals(id?: string) {
  // Without an id the lookup is skipped and no run restricts the list; a given id has to belong to
  // a stored run.
  return versioned({ items: approvalsOf(id && agentStore().requireRun(id).id) });
}

export function listPermissionGrants(id?: string) {
  const grants = agentStore().listPermissionGrants(id && agentStore().requireRun(id).id);
  return versioned({ items: grants.map(toAgentPermissionGrantDTO) });
}

/** Takes a grant back. From now on such calls need an approval again. */
export function revokePermissionGrant(id: string) {
  if (!id) throw new AgentRefusal('AGENT_INVALID_INPUT', 'Agent 授权 ID 不能为空');
  return toAgentPermissionGrantDTO(agentStore().revokePermissionGrant(id));
}

export function listFileChanges(options?: unknown) {
  const { runId, terminalId, limit } = isPlainRecord(options) ? options : {};
  // A run or host that is named must exist, while one left out sets no id to filter by. Number
  // turns '50' into 50 and a missing limit into NaN, which the store's list has to deal with.
  return versioned({
    items: fileChangesOf({
      runId: runId ? agentStore().requireRun(runId).id : '',
      terminalId: terminalId ? requireHostId(terminalId) : '',
      limit: Number(limit),
    }),
  });
}

/**
 * Returns the arguments for agentEventPage rather than the page, so that a caller can read the
 * rows at once and convert them later.
 */
function eventsOf(runId: string, afterSequence: unknown, limit: unknown): Parameters<typeof agentEventPage> {
  const after = countToSkip(afterSequence);
  const most = boundedCount(limit, 500, AGENT_LIMITS.eventPageSize);
  // The bounds go along with the rows, so the page is made with the same two numbers that the
  // query used.
  return [agentStore().listEvents(runId, after, most), after, most];
}

function approvalsOf(runId?: string) {
  // One catalogue is built for the whole list and shared by its rows, not one for each approval.
  const tools = createBuiltinAgentTools();
  return agentStore()
    .listApprovals(runId)
    .map((row) => toShownApproval(row, tools));
}

const artifactsOf = async (runId: string) =>
  (await new DatabaseAgentArtifactStore().list(runId)).map(toAgentArtifactDTO);

/**
 * Has no wait in it, which is why readSnapshot can use it among its first reads.
 */
const fileChangesOf = (filter: { runId: string; terminalId?: string; limit: number }) =>
  new AgentFileChangeStore().list(filter).map(toAgentFileChangeDTO);
