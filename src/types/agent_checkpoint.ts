import type { AgentPlatformCapability } from '../rules/agent_capabilities';
import type { AgentMessage, AgentModelToolCall, AskedToolCall } from './agent_message';
import type { AgentPlan } from './agent_plan';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from './agent_resource';

/**
 * Says how the beginning of a conversation was shortened for the model. The same messages always give the
 * same shortened text.
 */
export interface ShortenedContext {
  /** How many messages were shortened, counted from the first one. */
  messages: number;
  /** The most tokens that they were meant to take. */
  tokens: number;
}

/** Everything that a run needs to go on after a pause or a restart. A member without a value is absent. */
export interface AgentCheckpoint {
  version: 1;
  /** The whole conversation, before anything is shortened for the model. */
  messages: AgentMessage[];
  /** The number of model calls that have begun so far. */
  iterations: number;
  shortened?: ShortenedContext;
  /**
   * How many messages, counted from the first one, come from another model. Their reasoning and signatures
   * are sent to no other service.
   */
  ofOtherModel?: number;
  /** The next request is the first one to this model. */
  hasOtherModel?: boolean;
  boundTargets: AgentResourceRef[];
  /** One for each bound target, in the same order. */
  boundResources: BoundAgentResourceSnapshot[];
  platformCapabilities: AgentPlatformCapability[];
  /**
   * Set once a file that holds secrets was read: the keys of all machines that may learn of it, as the person
   * has approved.
   */
  exposedTo?: string[];
  /** The keys of the servers that were already described to the model, together with a result. */
  describedServers?: string[];
  /** The keys of the servers on which `sudo` has refused the login. */
  withoutRoot?: string[];
  plan?: AgentPlan;
  reviewEnabled?: boolean;
  /** A run is reviewed only once. */
  isReviewed?: boolean;
  /** The call that waits for the person's approval. */
  pendingToolCall?: AskedToolCall;
  /** The calls that the model asked for in the same answer, after the one that waits. */
  remainingToolCalls?: AgentModelToolCall[];
  /**
   * The calls that are being carried out. After a crash nobody knows how they ended. A call that runs alone
   * is in the first member, several are in the second.
   */
  inFlightToolCall?: AgentModelToolCall;
  inFlightToolCalls?: AgentModelToolCall[];
}
