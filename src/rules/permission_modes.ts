/** How much the agent may do without asking, from the least to the most. */
export const AGENT_PERMISSION_MODES = ['read_only', 'confirm', 'auto', 'full_access'] as const;
export type AgentPermissionMode = (typeof AGENT_PERMISSION_MODES)[number];
