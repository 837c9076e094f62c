/** What a run is doing, step by step. */
export const AGENT_STATES = [
  'created',
  'preparing',
  'planning',
  'model_call',
  'tool_validating',
  'waiting_approval',
  'tool_running',
  'observing',
  'reviewing',
  'completed',
  'failed',
  'cancelled',
  'interrupted',
] as const;
export type AgentRunState = (typeof AGENT_STATES)[number];

/** A summary of the run's state, which alone decides what the person can do with the run. */
export type AgentRunStatus =
  'created' | 'running' | 'waiting_approval' | 'completed' | 'failed' | 'cancelled' | 'interrupted';

/** A run with one of these statuses never goes on. */
export const AGENT_TERMINAL_STATUSES = ['completed', 'failed', 'cancelled'] as const;
export type AgentTerminalStatus = (typeof AGENT_TERMINAL_STATUSES)[number];

/** The status that belongs to each state. Both are always written together. */
export const AGENT_STATUS_OF_STATE: Readonly<Record<AgentRunState, AgentRunStatus>> = {
  created: 'created',
  preparing: 'running',
  planning: 'running',
  model_call: 'running',
  tool_validating: 'running',
  waiting_approval: 'waiting_approval',
  tool_running: 'running',
  observing: 'running',
  reviewing: 'running',
  completed: 'completed',
  failed: 'failed',
  cancelled: 'cancelled',
  interrupted: 'interrupted',
};
