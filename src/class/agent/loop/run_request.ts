import type { AgentPlatformCapability } from '../../../rules/agent_capabilities';
import type { AgentMessage, AgentModelToolCall } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { AgentRunRow } from '../records/event_store';
import type { AgentLocalExecutionPort } from '../tools/local_execution';
import type { ExactCheckpoints } from './exact_checkpoints';

/** One launch of a run: its start, or the way on after a decision or a crash. */
export interface AgentRunRequest {
  /** The row of the run as it is stored now. */
  run: AgentRunRow;
  /**
   * The opening of the conversation. A run that has a checkpoint goes on with the messages of the checkpoint.
   */
  messages: AgentMessage[];
  /** The provider's name for the model. */
  model: string;
  temperature: number;
  topP: number;
  /** In tokens; 0 sets no limit. */
  maxOutputTokens: number;
  reasoningEffort: string;
  /** In tokens; 0 if it isn't known. */
  contextWindow: number;
  /** Whether the run has worked with another model so far. */
  isOtherModel?: boolean;
  /** Whether the answer is reviewed. Only the first launch decides this. */
  enableReview?: boolean;
  /** Only needed at the run's start. Afterwards those of the checkpoint count. */
  boundResources?: BoundAgentResourceSnapshot[];
  platformCapabilities?: AgentPlatformCapability[];
  /** Fires when the run is to stop. */
  signal: AbortSignal;
  transientCheckpoints: ExactCheckpoints;
  /** Only runs on this machine have this. */
  localExecution?: AgentLocalExecutionPort;
}

/** How a launch ended. A launch that fails throws instead, after the run was ended as failed. */
export type AgentRunOutcome =
  | { status: 'completed'; content: string }
  /** Nothing of the run is under way until the person has decided. */
  | { status: 'waiting_approval'; pendingToolCall: AgentModelToolCall }
  | { status: 'cancelled' | 'interrupted'; content: string };
