/** What the agent asks its model, and what comes back, whatever the provider speaks. */

export interface AgentModelToolCall {
  id: string;
  /** Of the tool. */
  name: string;
  /** JSON text as the model wrote it; nothing has checked it. */
  arguments: string;
}

export interface AgentModelMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string;
  /** Of "tool": the call that is answered. */
  toolCallId?: string;
  /** Of "assistant", like the rest. */
  toolCalls?: AgentModelToolCall[];
  reasoning?: string;
  /** What the provider wants back unchanged with the next request. Only its own protocol reads it. */
  providerState?: unknown;
}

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
  messages: AgentModelMessage[];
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
