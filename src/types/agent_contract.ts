/** All that the page is told of the agent. Each record has its members in this order. */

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

/** The page works with no other. */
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

/** A command that goes on, although its run doesn't wait for it any more. */
export interface AgentLeftCommand {
  /** Its name. */
  server: string;
  /** False for one that would leave damage in its middle. */
  mayEnd: boolean;
}

/** What a run has done, in figures. */
export interface AgentStepCounts {
  /** Calls of tools, whatever came of them. */
  all: number;
  /** Without what commands have done, of which nobody knows. */
  changes: number;
  commands: number;
  failed: number;
  /** Nobody can say how they ended. */
  unknown: number;
}

export interface AgentRunDTO extends AgentRecord {
  /** Missing where there are none. */
  steps?: AgentStepCounts;
  /** Missing where there are none. */
  leftCommands?: AgentLeftCommand[];
  /** Null for a run that doesn't touch this machine. */
  localExecutions: LocalExecutionSnapshot[] | null;
  conversationId: string;
  parentRunId: string;
  retryOfRunId: string;
  terminalId: string;
  requestedRefs: AgentResourceRef[];
  boundTargets: AgentResourceRef[];
  /** One for each of them; null for this machine. Empty in runs of earlier versions. */
  boundMachines: (AgentMachine | null)[];
  /** What the person called each of them then; empty in runs of earlier versions. */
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
  /** From 1 for each run, without gaps. */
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
  /** Absent where the tool declares none: then only "once". */
  allowedGrantScopes?: AgentGrantScope[];
  decidedAt: string;
  createdAt: string;
  /** Of a call on this machine that waits: exactly what will happen. */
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
  /** Whether the person can have back what was there before. */
  canTakeBack: boolean;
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
  /** Of search results only. */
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

/** What the page starts a run with. */
export interface AgentTask {
  message: string;
  /** Goes on with a conversation; without it a new one begins. */
  conversationId?: string;
  requestedRefs?: AgentResourceRef[];
  platformCapabilities?: AgentPlatformCapability[];
  modelId?: string;
  enableReview?: boolean;
  /** With targets on this machine: the same id is the same task, however often it is sent. */
  requestId?: string;
  /** One for each target on this machine. */
  localContexts?: LocalContextChoice[];
}

/** What a start or a retry answers. */
export interface AgentStartResult {
  contractVersion: typeof AGENT_CONTRACT_VERSION;
  conversation: AgentConversationDTO;
  run: AgentRunDTO;
}
