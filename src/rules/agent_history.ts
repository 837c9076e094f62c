export const AGENT_HISTORY_SETTING = 'app.agent.history';

/** How much is kept of what the agent has done. */
export const AGENT_HISTORY_MODES = ['count', 'forever'] as const;

export interface AgentHistoryPolicy {
  /** "forever" keeps everything, whatever the numbers say. */
  retentionMode: (typeof AGENT_HISTORY_MODES)[number];
  maxConversations: number;
  eventRetentionDays: number;
  artifactTtlDays: number;
}

export const DEFAULT_AGENT_HISTORY: AgentHistoryPolicy = {
  retentionMode: 'count',
  maxConversations: 300,
  eventRetentionDays: 30,
  artifactTtlDays: 7,
};

/** The most that each number can be; the least is 1. */
export const AGENT_HISTORY_LIMITS = {
  maxConversations: 1000,
  eventRetentionDays: 365,
  artifactTtlDays: 365,
} as const;
