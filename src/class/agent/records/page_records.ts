/** What the page is told of the agent's rows: only the columns that are named here, in this order. */
import { setImmediate } from 'node:timers/promises';
import { say } from '../../../common/say';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import { isPlainRecord } from '../../../rules/records';
import {
  AGENT_CONTRACT_VERSION,
  type AgentApprovalDTO,
  type AgentArtifactDTO,
  type AgentConversationDTO,
  type AgentEventDTO,
  type AgentEventPage,
  type AgentFileChangeDTO,
  type AgentMemoryDTO,
  type AgentPermissionGrantDTO,
  type AgentRunDTO,
  type AgentToolCallDTO,
} from '../../../types/agent_contract';
import type { AgentPlan } from '../../../types/agent_plan';
import type { AgentMachine } from '../../../types/agent_resource';
import { parseJson } from '../../parse_json';
import { readPlace, tellLogin } from '../../place';
import { storedLocalExecutions } from '../policy/local_sessions';
import { parseStoredAgentPlatformCapabilities } from '../policy/platform_capabilities';
import { parseOptionalStoredAgentResourceRef, parseStoredAgentResourceRefs } from '../policy/resource_refs';
import type { AgentApprovalRow, AgentPermissionGrantRow } from './approval_store';
import type { AgentArtifactInfo } from './artifact_texts';
import type { AgentRunEventRow } from './event_log';
import type { AgentConversationRow, AgentRunRow } from './event_store';
import { type AgentFileChangeRow, canBeTakenBack, isNewFile } from './file_changes';
import { leftCommandsOf } from './left_commands';
import type { AgentMemoryView, FoundAgentMemory } from './memory/view';
import { tellRefusedRollback } from './refused_rollback';
import { countSteps } from './step_counts';
import type { AgentToolCallRow } from './tool_call_store';

/** So many rows are converted in one turn. Each can have some 16 KB. */
const ROWS_A_TURN = 20;

/** Adds the version of the contract to an answer with several records, or with more than a record. */
export const versioned = <Data extends object>(data: Data) => ({
  contractVersion: AGENT_CONTRACT_VERSION,
  ...data,
});

/**
 * The title is copied with the other columns and then set again. The later value wins, but the
 * field keeps its earlier place. Flags other than 1 are told as 0.
 */
export function toAgentConversationDTO(row: AgentConversationRow): AgentConversationDTO {
  return {
    ...opening(row, 'title', 'profileId', 'modelId'),
    // The title is empty if it was encrypted under a lock whose password was forgotten. Only that password
    // would bring it back.
    title: row.title || say('AGENT_CONVERSATION_UNREADABLE'),
    pinned: row.pinned === 1 ? 1 : 0,
    archived: row.archived === 1 ? 1 : 0,
    lastRunId: row.lastRunId,
    lastMessageAt: row.lastMessageAt,
    ...changed(row),
  };
}

/**
 * Joins the row with what is known elsewhere of the run. Steps and left commands are omitted when
 * there are none, so the page must expect these fields to be missing. The references are parsed
 * with the run's terminal at hand, and damaged ones throw, so one such row makes the whole
 * conversion fail. The checkpoint isn't named here and therefore stays with the agent.
 */
export function toAgentRunDTO(row: AgentRunRow): AgentRunDTO {
  const { localExecutions, terminalId } = row;
  // Just these two fields go on, whatever else is known of a left command.
  const leftCommands = leftCommandsOf(row.id).map(({ server, mayEnd }) => ({ server, mayEnd }));
  // This is a query for each run, which matters where many runs are converted. Without stored
  // calls `all` is 0, and the steps are left out below.
  const steps = countSteps(row.id);
  return {
    ...(steps.all > 0 && { steps }),
    ...(leftCommands.length > 0 && { leftCommands }),
    localExecutions: localExecutions ? storedLocalExecutions(row) : null,
    ...opening(row, 'conversationId', 'parentRunId', 'retryOfRunId', 'terminalId'),
    requestedRefs: parseStoredAgentResourceRefs(row.requestedRefs, terminalId),
    boundTargets: parseStoredAgentResourceRefs(row.boundTargets, terminalId),
    boundMachines: (JSON.parse(row.boundMachines) as string[]).map((place) =>
      place ? toMachine(place) : null,
    ),
    boundNames: JSON.parse(row.boundNames),
    platformCapabilities: parseStoredAgentPlatformCapabilities(row.platformCapabilities),
    permissionMode: row.permissionMode || 'confirm',
    ...columns(row, 'task', 'profileId', 'modelId', 'status', 'state', 'result', 'error'),
    ...columns(row, 'iterations', 'maxIterations', 'totalTokens', 'startedAt', 'finishedAt'),
    ...changed(row),
  };
}

/**
 * Splits a stored place into the login to show and the way to get there. The caller turns an empty
 * place into null instead of dropping it, so the others keep their positions in the list.
 */
function toMachine(place: string): AgentMachine {
  return { login: tellLogin(place), way: readPlace(place).way };
}

/**
 * Where `parseJson` gives undefined, the payload becomes null, since JSON would leave out an
 * undefined field. `agentEventPage` needs the sequence to tell where the next page starts.
 */
export function toAgentEventDTO(row: AgentRunEventRow): AgentEventDTO {
  return {
    ...opening(row, 'runId', 'sequence', 'type', 'state'),
    payload: parseJson(row.payload) ?? null,
    createdAt: row.createdTime,
  };
}

/** Converts rows that hold long results, a few at a time, since keys typed in terminals wait for it. */
export async function inTurns<Row, Told>(rows: readonly Row[], tell: (row: Row) => Told): Promise<Told[]> {
  const told: Told[] = [];
  for (const row of rows) {
    told.push(tell(row));
    // With 45 rows it pauses after the 20th and the 40th. `setImmediate` lets waiting input be
    // handled, which a promise that is already resolved would not. The results keep the order of
    // the rows.
    if (told.length % ROWS_A_TURN === 0) await setImmediate();
  }
  return told;
}

/** A page of events that follow `afterSequence`. If there is one more row than `limit`, there are others. */
export async function agentEventPage(
  rows: readonly AgentRunEventRow[],
  afterSequence: number,
  limit: number,
): Promise<AgentEventPage> {
  // The extra row is cut off and only answers whether there are more: 51 rows with a limit of 50
  // give 50 items and `hasMore`. The caller must therefore fetch one row beyond the limit, in
  // ascending order.
  const items = await inTurns(rows.slice(0, limit), toAgentEventDTO);
  // The last item that is told counts, not the extra row, which would otherwise be skipped by the
  // next page.
  const nextSequence = items.at(-1)?.sequence ?? afterSequence;
  return versioned({ items, nextSequence, hasMore: rows.length > limit });
}

/** The latest plan of a run. If it can't be read, there is none, whatever was planned before it. */
export function planFromEvents(rows: readonly AgentRunEventRow[]): AgentPlan | undefined {
  // The rows must be in the order of the events, as the last match is taken for the latest.
  const latest = rows.findLast(({ type }) => type === 'plan_generated');
  const payload = latest && (parseJson(latest.payload) as { plan?: AgentPlan } & Partial<AgentPlan>);
  // A wrapped plan is returned as it was stored. Beyond its version, nothing in it is checked.
  if (payload?.plan?.version === 1) return payload.plan;
  // Earlier versions stored the plan without a wrapping.
  const { objective, steps } = payload ?? {};
  // The unwrapped form gets its version here, and the time of its event as the time of the plan.
  // If the payload has neither form, the answer is undefined.
  return latest && typeof objective === 'string' && Array.isArray(steps)
    ? { version: 1, objective, steps, createdAt: latest.createdTime }
    : undefined;
}

/**
 * A call without a target of its own tells null, as no terminal is passed to stand in for it. The
 * output is null as well until something readable is stored. The hash of the arguments isn't named
 * and so isn't told.
 */
export function toAgentToolCallDTO(row: AgentToolCallRow): AgentToolCallDTO {
  return {
    ...opening(row, 'runId', 'callId', 'toolName', 'toolVersion'),
    targetRef: parseOptionalStoredAgentResourceRef(row.targetRef) ?? null,
    arguments: storedArguments(row),
    ...columns(row, 'risk', 'status', 'approval'),
    output: parseJson(row.output) ?? null,
    ...columns(row, 'error', 'durationMs'),
    ...changed(row),
  };
}

/**
 * Without `allowedGrantScopes` the field is missing, while an empty list is told as an empty list.
 * The scopes come from the caller, as the row holds just the one that was granted.
 */
export function toAgentApprovalDTO(
  row: AgentApprovalRow,
  allowedGrantScopes?: readonly AgentGrantScope[],
): AgentApprovalDTO {
  return {
    ...opening(row, 'runId', 'toolCallId', 'terminalId'),
    targetRef: parseOptionalStoredAgentResourceRef(row.targetRef, row.terminalId) ?? null,
    ...columns(row, 'toolName', 'toolVersion', 'risk'),
    arguments: storedArguments(row),
    ...columns(row, 'status', 'grantScope'),
    ...(allowedGrantScopes && { allowedGrantScopes: [...allowedGrantScopes] }),
    decidedAt: row.decidedAt,
    createdAt: row.createdTime,
  };
}

/**
 * The page learns whether the grant holds for certain arguments, but not their hash.
 */
export function toAgentPermissionGrantDTO(row: AgentPermissionGrantRow): AgentPermissionGrantDTO {
  return {
    ...opening(row, 'runId', 'terminalId'),
    targetRef: parseOptionalStoredAgentResourceRef(row.targetRef, row.terminalId) ?? null,
    ...columns(row, 'toolName', 'toolVersion', 'risk', 'scope'),
    argumentBound: row.argumentHash !== '',
    ...columns(row, 'status', 'expiresAt', 'revokedAt'),
    createdAt: row.createdTime,
  };
}

/**
 * The preview and the sizes are told, but not the content, which can be megabytes long.
 */
export function toAgentArtifactDTO(row: AgentArtifactInfo): AgentArtifactDTO {
  return {
    ...opening(row, 'runId', 'toolCallId', 'type', 'preview', 'sizeBytes', 'contentChars'),
    ...columns(row, 'sha256', 'mimeType', 'encoding', 'expiresAt'),
    createdAt: row.createdTime,
  };
}

/**
 * A failed rollback has its stored reason put into words: LOCAL_AGENT_FILE_CONFLICT becomes the
 * text for AGENT_FILE_CHANGED_SINCE, with the path in it. In other states the error goes out as it
 * was stored.
 */
export function toAgentFileChangeDTO(row: AgentFileChangeRow): AgentFileChangeDTO {
  return {
    canTakeBack: canBeTakenBack(row),
    isNewFile: isNewFile(row),
    ...opening(row, 'runId', 'toolCallId', 'terminalId', 'path', 'backupPath', 'originalSha256'),
    ...columns(row, 'appliedSha256', 'validator', 'status', 'appliedAt'),
    error: row.status === 'rollback_failed' ? tellRefusedRollback(row.path, row.error) : row.error,
    ...columns(row, 'rollbackRunId', 'rollbackToolCallId', 'rolledBackAt'),
    createdAt: row.createdTime,
  };
}

/**
 * Whether there is a score depends on the field being there and not on its value, so a score of 0
 * is told, too.
 */
export function toAgentMemoryDTO(memory: AgentMemoryView | FoundAgentMemory): AgentMemoryDTO {
  return {
    ...opening(memory, 'kind', 'scope', 'terminalId', 'content', 'tags', 'sourceRunId', 'source'),
    ...columns(memory, 'confidence', 'expiresAt', 'status'),
    ...('score' in memory && { score: memory.score }),
    ...changed(memory),
  };
}

/**
 * Starts a record with the contract's version and the row's id. The columns are spread last, so
 * one of the same name would replace these.
 */
function opening<Row extends { id: string }, Name extends keyof Row>(row: Row, ...names: Name[]) {
  return versioned({ id: row.id, ...columns(row, ...names) });
}

/**
 * The type admits only names of the row's columns, so a misspelt one doesn't compile. The cast is
 * needed because `Object.fromEntries` forgets which keys it was given.
 */
function columns<Row extends object, Name extends keyof Row>(row: Row, ...names: Name[]): Pick<Row, Name> {
  return Object.fromEntries(names.map((name) => [name, row[name]])) as Pick<Row, Name>;
}

/**
 * For rows that store both times. Converters of rows without a time of change set `createdAt`
 * themselves.
 */
const changed = ({ createdTime, updatedTime }: { createdTime: string; updatedTime: string }) => ({
  createdAt: createdTime,
  updatedAt: updatedTime,
});

/**
 * Arguments that can't be read as a plain record become an empty one. The page can thus look up
 * fields without a check, but can't tell damaged arguments from none.
 */
function storedArguments(row: { arguments: string }): Record<string, unknown> {
  const args = parseJson(row.arguments);
  return isPlainRecord(args) ? args : {};
}
