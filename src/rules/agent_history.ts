export const AGENT_HISTORY_SETTING = 'app.agent.history';

/** Whether old records of the agent are deleted beyond certain numbers or kept forever. */
export const AGENT_HISTORY_MODES = ['count', 'forever'] as const;

export interface AgentHistoryPolicy {
  /** With "forever" everything is kept, and the numbers below have no effect. */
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

/** The highest value of each number; the lowest is 1. */
export const AGENT_HISTORY_LIMITS = {
  maxConversations: 1000,
  eventRetentionDays: 365,
  artifactTtlDays: 365,
} as const;
