/** What the agent asks its model, and what comes back, whatever the provider speaks. */
import type { AgentMessage, AgentModelToolCall } from './agent_message';

/** A tool that the model may call. */
export interface AgentModelTool {
  name: string;
  description?: string;
  /** A JSON schema. */
  parameters: Record<string, unknown>;
}

export interface AgentModelRequest {
  /** As the provider calls it. */
  model: string;
  messages: AgentMessage[];
  tools?: AgentModelTool[];
  temperature?: number;
  topP?: number;
  /** In tokens; 0 sets none. */
  maxOutputTokens?: number;
  /** Such as "medium". */
  reasoningEffort?: string;
}

/** In tokens; 0 where the provider says nothing. */
export interface AgentModelUsage {
  promptTokens: number;
  /** Of those, what the provider still had from an earlier request; missing where it says nothing of it. */
  cachedTokens?: number;
  completionTokens: number;
  totalTokens: number;
}

export interface AgentModelResponse {
  content: string;
  reasoning: string;
  toolCalls: AgentModelToolCall[];
  usage: AgentModelUsage;
  /** The provider's last record; null when only pieces came. */
  raw: unknown;
  providerState?: unknown;
}
