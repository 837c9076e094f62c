import type { AgentPlatformCapability } from '../../../rules/agent_capabilities';
import type { AgentMessage, AgentModelToolCall } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { AgentRunRow } from '../records/event_store';
import type { AgentLocalExecutionPort } from '../tools/local_execution';
import type { ExactCheckpoints } from './exact_checkpoints';

/** One launch of a run: its start, or the way on after a decision or a crash. */
export interface AgentRunRequest {
  /** As it is stored now. */
  run: AgentRunRow;
  /** The opening of the conversation. A run that has a checkpoint goes on with the messages of that one. */
  messages: AgentMessage[];
  /** As the provider calls it. */
  model: string;
  temperature: number;
  topP: number;
  /** In tokens; 0 sets none. */
  maxOutputTokens: number;
  reasoningEffort: string;
  /** In tokens; 0 when it isn't known. */
  contextWindow: number;
  /** Another one than the run has had so far. */
  isOtherModel?: boolean;
  /** Only the first launch decides. */
  enableReview?: boolean;
  /** Fixed at the start; afterwards those of the checkpoint hold. */
  boundResources?: BoundAgentResourceSnapshot[];
  platformCapabilities?: AgentPlatformCapability[];
  /** Stops the run. */
  signal: AbortSignal;
  transientCheckpoints: ExactCheckpoints;
  /** Of a run on this machine. */
  localExecution?: AgentLocalExecutionPort;
}

/** How a launch ended. One that fails throws, after the run was ended as failed. */
export type AgentRunOutcome =
  | { status: 'completed'; content: string }
  /** Nothing of the run is under way until the person has decided. */
  | { status: 'waiting_approval'; pendingToolCall: AgentModelToolCall }
  | { status: 'cancelled' | 'interrupted'; content: string };
