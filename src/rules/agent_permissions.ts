/** What a tool can do at worst. */
export const AGENT_TOOL_RISKS = ['read', 'controlled', 'write', 'destructive'] as const;
export type AgentToolRisk = (typeof AGENT_TOOL_RISKS)[number];

export const isChanging = (risk: AgentToolRisk | undefined): boolean =>
  risk === 'write' || risk === 'destructive';

/** How far an approval reaches: this call, every call of the tool in this run, or every equal call. */
export const AGENT_GRANT_SCOPES = ['once', 'tool_run', 'call_signature'] as const;
export type AgentGrantScope = (typeof AGENT_GRANT_SCOPES)[number];

/** What a tool that acts on this machine does at worst. */
export const LOCAL_EXECUTION_CLASSES = [
  'read',
  'bounded_mutation',
  'arbitrary_command',
  'high_impact',
  'forbidden',
] as const;
export type LocalExecutionClass = (typeof LOCAL_EXECUTION_CLASSES)[number];

/** Of one call: carried out, put before the person, or refused. */
export type AgentPolicyDecision = 'allow' | 'ask' | 'deny';
