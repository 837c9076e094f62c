import type { AgentPlatformCapability } from '../rules/agent_capabilities';
import type { AgentMessage, AgentModelToolCall, AskedToolCall } from './agent_message';
import type { AgentPlan } from './agent_plan';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from './agent_resource';

/** How the beginning of a conversation was shortened for the model; the same messages give the same text. */
export interface ShortenedContext {
  /** So many, from the first one on. */
  messages: number;
  /** What they were to take at most, if possible. */
  tokens: number;
}

/** All that a run needs to go on after a pause or a restart. A member that isn't set is absent. */
export interface AgentCheckpoint {
  version: 1;
  /** The whole conversation, before anything is shortened for the model. */
  messages: AgentMessage[];
  /** Model calls begun so far. */
  iterations: number;
  shortened?: ShortenedContext;
  /** So many messages, from the first one on, are of another model: its reasoning and signatures go to no other service. */
  ofOtherModel?: number;
  /** The next request is the first one to this model. */
  hasOtherModel?: boolean;
  boundTargets: AgentResourceRef[];
  /** One for each bound target, in the same order. */
  boundResources: BoundAgentResourceSnapshot[];
  platformCapabilities: AgentPlatformCapability[];
  /** Since a file that holds secrets was read: the keys of all resources that may know it, with the person's yes. */
  exposedTo?: string[];
  /** The keys of the servers that the model was told about with a result. */
  describedServers?: string[];
  /** The keys of those on which `sudo` has refused the login. */
  withoutRoot?: string[];
  plan?: AgentPlan;
  reviewEnabled?: boolean;
  /** Once is enough. */
  isReviewed?: boolean;
  /** Waits for the person's approval. */
  pendingToolCall?: AskedToolCall;
  /** What the same answer asked for after the one that waits. */
  remainingToolCalls?: AgentModelToolCall[];
  /** Being carried out; after a crash nobody knows how they ended. The single one is set when it is alone. */
  inFlightToolCall?: AgentModelToolCall;
  inFlightToolCalls?: AgentModelToolCall[];
}
