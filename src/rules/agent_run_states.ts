/** Where a run stands, step by step. */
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

/** What the person can do with a run depends on this alone. */
export type AgentRunStatus =
  'created' | 'running' | 'waiting_approval' | 'completed' | 'failed' | 'cancelled' | 'interrupted';

/** A run that has one of these never goes on. */
export const AGENT_TERMINAL_STATUSES = ['completed', 'failed', 'cancelled'] as const;
export type AgentTerminalStatus = (typeof AGENT_TERMINAL_STATUSES)[number];

/** State and status are always written together, in these pairs. */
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
