import type { AgentFindings } from './agent_findings';

/** One call of a tool that the model asked for. */
export interface AgentModelToolCall {
  /** Models leave it out, or repeat it in a later answer. In a run's conversation each call has one of its own. */
  id: string;
  /** Of the tool. */
  name: string;
  /** As the model wrote it: meant to be a JSON object, but nothing has checked that. */
  arguments: string;
}

/** One that waits for the person. */
export interface AskedToolCall extends AgentModelToolCall {
  found?: AgentFindings;
}

/** One message of a run's conversation with its model. */
export interface AgentMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  /** For "tool" the JSON text of what came of the call. */
  content: string;
  /** Of "tool": the call that is answered. */
  toolCallId?: string;
  /** Of "assistant": what it asked for, in its order. */
  toolCalls?: AgentModelToolCall[];
  reasoning?: string;
  /** What the provider wants back unchanged with the next request. Only its own protocol reads it. */
  providerState?: unknown;
}
