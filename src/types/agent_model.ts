/**
 * The agent's requests to a model and the answers, in a form that doesn't depend on the provider's protocol.
 */
import type { AgentMessage, AgentModelToolCall } from './agent_message';

/** A tool that the model may call. */
export interface AgentModelTool {
  name: string;
  description?: string;
  /** A JSON schema. */
  parameters: Record<string, unknown>;
}

export interface AgentModelRequest {
  /** The provider's own name for the model. */
  model: string;
  messages: AgentMessage[];
  tools?: AgentModelTool[];
  temperature?: number;
  topP?: number;
  /** In tokens; 0 sets no limit. */
  maxOutputTokens?: number;
  /** A level such as "medium". */
  reasoningEffort?: string;
}

/** What a request has used, in tokens. Figures that the provider doesn't give are 0. */
export interface AgentModelUsage {
  promptTokens: number;
  /** The part of the prompt that the provider had kept from an earlier request; missing if it doesn't say. */
  cachedTokens?: number;
  completionTokens: number;
  totalTokens: number;
}

export interface AgentModelResponse {
  content: string;
  reasoning: string;
  toolCalls: AgentModelToolCall[];
  usage: AgentModelUsage;
  /** The provider's last record of the answer; null when the answer came only in pieces. */
  raw: unknown;
  providerState?: unknown;
}
