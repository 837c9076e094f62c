import type { AgentFindings } from './agent_findings';

/** A call of a tool that the model has asked for. */
export interface AgentModelToolCall {
  /**
   * Unique within a run's conversation. Some models send no id, or repeat one in a later answer; such a call
   * gets a new id.
   */
  id: string;
  /** The tool's name. */
  name: string;
  /** The arguments as the model wrote them. They should be a JSON object, but nothing has checked that. */
  arguments: string;
}

/** A call that waits for the person's approval. */
export interface AskedToolCall extends AgentModelToolCall {
  found?: AgentFindings;
  /** The areas in which a yes can allow all changes. Absent if it can only be to this call. */
  areas?: string[];
}

/** One message of a run's conversation with its model. */
export interface AgentMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  /** In messages of the role "tool", this is the call's result as JSON. */
  content: string;
  /** Set for the role "tool": the id of the call whose result this is. */
  toolCallId?: string;
  /** Set for the role "assistant": the calls that the model asked for, in its order. */
  toolCalls?: AgentModelToolCall[];
  reasoning?: string;
  /**
   * Data that the provider wants back unchanged with the next request. Only the code for its own protocol
   * reads it.
   */
  providerState?: unknown;
}
