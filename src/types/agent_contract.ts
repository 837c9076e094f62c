/** The records by which the page learns of the agent. Each has its members in this order. */

import type { AgentPlatformCapability } from '../rules/agent_capabilities';
import type { AgentEventType } from '../rules/agent_events';
import type { AgentMemoryKind, AgentMemoryScope, AgentMemoryStatus } from '../rules/agent_memories';
import type { AgentGrantScope, AgentToolRisk } from '../rules/agent_permissions';
import type { AgentRunState, AgentRunStatus } from '../rules/agent_run_states';
import type { AgentPermissionMode } from '../rules/permission_modes';
import type { AgentFileChangeStatus } from './agent_file_change';
import type { AgentPlan } from './agent_plan';
import type { AgentMachine, AgentResourceRef } from './agent_resource';
import type { AgentApprovalStatus, AgentGrantStatus, AgentToolCallStatus } from './agent_tool_call';
import type { LocalContextChoice, LocalExecutionSnapshot, LocalSessionState } from './local_agent_session';

/** The version of these records. The page works with no other. */
export const AGENT_CONTRACT_VERSION = 2 as const;

interface AgentRecord {
  contractVersion: typeof AGENT_CONTRACT_VERSION;
  id: string;
}

export interface AgentConversationDTO extends AgentRecord {
  title: string;
  profileId: string;
  modelId: string;
  pinned: 0 | 1;
  archived: 0 | 1;
  lastRunId: string;
  lastMessageAt: string;
  createdAt: string;
  updatedAt: string;
}

/** A command that is still running although its run no longer waits for it. */
export interface AgentLeftCommand {
  /** The server's name. */
  server: string;
  /** False for a command that would leave damage if it were ended halfway. */
  mayEnd: boolean;
}

/** What a run has done, in numbers. */
export interface AgentStepCounts {
  /** All calls of tools, whatever their result. */
  all: number;
  /** Changes to files. Those that commands have made are unknown and not counted. */
  changes: number;
  commands: number;
  failed: number;
  /** Calls of which nobody can say how they ended. */
  unknown: number;
}

export interface AgentRunDTO extends AgentRecord {
  /** Missing for a run without any steps. */
  steps?: AgentStepCounts;
  /** Missing when no command is left running. */
  leftCommands?: AgentLeftCommand[];
  /** Null for a run that doesn't touch this machine. */
  localExecutions: LocalExecutionSnapshot[] | null;
  conversationId: string;
  parentRunId: string;
  retryOfRunId: string;
  terminalId: string;
  requestedRefs: AgentResourceRef[];
  boundTargets: AgentResourceRef[];
  /** One entry for each bound target; null for this machine. Empty in runs of earlier versions. */
  boundMachines: (AgentMachine | null)[];
  /** The name that each bound target had when the run began. Empty in runs of earlier versions. */
  boundNames: string[];
  platformCapabilities: AgentPlatformCapability[];
  permissionMode: AgentPermissionMode;
  task: string;
  profileId: string;
  modelId: string;
  status: AgentRunStatus;
  state: AgentRunState;
  result: string;
  error: string;
  iterations: number;
  maxIterations: number;
  totalTokens: number;
  startedAt: string;
  finishedAt: string;
  createdAt: string;
  updatedAt: string;
}

export interface AgentEventDTO extends AgentRecord {
  runId: string;
  /** Counts the events of a run from 1, without gaps. */
  sequence: number;
  type: AgentEventType;
  state: AgentRunState;
  payload: unknown;
  createdAt: string;
}

export interface AgentEventPage {
  contractVersion: typeof AGENT_CONTRACT_VERSION;
  items: AgentEventDTO[];
  nextSequence: number;
  hasMore: boolean;
}

export interface AgentToolCallDTO extends AgentRecord {
  runId: string;
  callId: string;
  toolName: string;
  toolVersion: string;
  targetRef: AgentResourceRef | null;
  arguments: Record<string, unknown>;
  risk: AgentToolRisk;
  status: AgentToolCallStatus;
  approval: AgentApprovalStatus | 'not_required';
  output: unknown;
  error: string;
  durationMs: number;
  createdAt: string;
  updatedAt: string;
}

export interface AgentApprovalDTO extends AgentRecord {
  runId: string;
  toolCallId: string;
  terminalId: string;
  targetRef: AgentResourceRef | null;
  toolName: string;
  toolVersion: string;
  risk: AgentToolRisk;
  arguments: Record<string, unknown>;
  status: AgentApprovalStatus;
  grantScope: AgentGrantScope;
  /** Missing where the tool declares none: then only "once" is allowed. The first one is chosen. */
  allowedGrantScopes?: AgentGrantScope[];
  /** With these, "tool_run" covers all changes in these folders or files, whichever tool makes them. */
  areas?: string[];
  decidedAt: string;
  createdAt: string;
  /** Set for a call on this machine that waits for approval: exactly what will happen. */
  localPreview?: Record<string, unknown>;
}

export interface AgentPermissionGrantDTO extends AgentRecord {
  runId: string;
  terminalId: string;
  targetRef: AgentResourceRef | null;
  toolName: string;
  toolVersion: string;
  risk: AgentToolRisk;
  scope: AgentGrantScope;
  argumentBound: boolean;
  status: AgentGrantStatus;
  expiresAt: string;
  revokedAt: string;
  createdAt: string;
}

export interface AgentArtifactDTO extends AgentRecord {
  runId: string;
  toolCallId: string;
  type: string;
  preview: string;
  sizeBytes: number;
  contentChars: number;
  sha256: string;
  mimeType: string;
  encoding: string;
  expiresAt: string;
  createdAt: string;
}

export interface AgentArtifactPage extends AgentRecord {
  type: string;
  offset: number;
  nextOffset: number;
  done: boolean;
  totalChars: number;
  content: string;
}

export interface AgentFileChangeDTO extends AgentRecord {
  /** Whether the person can take the change back. */
  canTakeBack: boolean;
  /** Taking the change back deletes the file, since there was none before. */
  isNewFile: boolean;
  runId: string;
  toolCallId: string;
  terminalId: string;
  path: string;
  backupPath: string;
  originalSha256: string;
  appliedSha256: string;
  validator: string;
  status: AgentFileChangeStatus;
  error: string;
  appliedAt: string;
  rollbackRunId: string;
  rollbackToolCallId: string;
  rolledBackAt: string;
  createdAt: string;
}

export interface AgentMemoryDTO extends AgentRecord {
  kind: AgentMemoryKind;
  scope: AgentMemoryScope;
  terminalId: string;
  content: string;
  tags: string[];
  sourceRunId: string;
  source: string;
  confidence: number;
  expiresAt: string;
  status: AgentMemoryStatus;
  /** How well the memory matches. Only search results have it. */
  score?: number;
  createdAt: string;
  updatedAt: string;
}

export interface AgentRunSnapshot {
  contractVersion: typeof AGENT_CONTRACT_VERSION;
  run: AgentRunDTO;
  localSessionStates: LocalSessionState[];
  plan: AgentPlan | null;
  toolCalls: AgentToolCallDTO[];
  approvals: AgentApprovalDTO[];
  artifacts: AgentArtifactDTO[];
  fileChanges: AgentFileChangeDTO[];
  events: AgentEventPage;
}

/** What the page sends to start a run. */
export interface AgentTask {
  message: string;
  /** The conversation that the task continues. Without it, a new one begins. */
  conversationId?: string;
  requestedRefs?: AgentResourceRef[];
  platformCapabilities?: AgentPlatformCapability[];
  modelId?: string;
  enableReview?: boolean;
  /**
   * Needed for tasks with targets on this machine. A task that is sent again with the same id isn't started
   * twice.
   */
  requestId?: string;
  /** One entry for each target on this machine. */
  localContexts?: LocalContextChoice[];
}

/** The answer to starting or retrying a run. */
export interface AgentStartResult {
  contractVersion: typeof AGENT_CONTRACT_VERSION;
  conversation: AgentConversationDTO;
  run: AgentRunDTO;
}
