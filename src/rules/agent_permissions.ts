/** What a tool can do at worst. */
export const AGENT_TOOL_RISKS = ['read', 'controlled', 'write', 'destructive'] as const;
export type AgentToolRisk = (typeof AGENT_TOOL_RISKS)[number];

/** How far an approval reaches: this call, every call of the tool in this run, or every equal call. */
export const AGENT_GRANT_SCOPES = ['once', 'tool_run', 'call_signature'] as const;
export type AgentGrantScope = (typeof AGENT_GRANT_SCOPES)[number];
