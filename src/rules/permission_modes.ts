/** How much the agent may do without asking, from least to most. */
export const AGENT_PERMISSION_MODES = ['read_only', 'confirm', 'auto', 'full_access'] as const;
export type AgentPermissionMode = (typeof AGENT_PERMISSION_MODES)[number];
