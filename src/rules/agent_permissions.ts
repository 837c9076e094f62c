/** The worst that a tool can do. */
export const AGENT_TOOL_RISKS = ['read', 'controlled', 'write', 'destructive'] as const;
export type AgentToolRisk = (typeof AGENT_TOOL_RISKS)[number];

export const isChanging = (risk: AgentToolRisk | undefined): boolean =>
  risk === 'write' || risk === 'destructive';

/**
 * What an approval covers: only this call, all calls of the tool in this run, or all calls with the same
 * arguments. For a change as root, or in an area that the card names, "tool_run" covers all such changes, whichever
 * tool makes them.
 */
export const AGENT_GRANT_SCOPES = ['once', 'tool_run', 'call_signature'] as const;
export type AgentGrantScope = (typeof AGENT_GRANT_SCOPES)[number];

const FILE_CONTENT_READ_TOOLS = ['file_read', 'file_search', 'file_tail', 'ftp_read', 'ftp_search'];

/**
 * Whether the tool reads a file of a server, whole or in parts. One approval serves all of these tools, and covers
 * whatever they read or search for in the file or folder.
 */
export const isFileContentReadTool = (toolName: string): boolean =>
  FILE_CONTENT_READ_TOOLS.includes(toolName);

/** The worst that a tool for this machine can do. */
export const LOCAL_EXECUTION_CLASSES = [
  'read',
  'bounded_mutation',
  'arbitrary_command',
  'high_impact',
  'forbidden',
] as const;
export type LocalExecutionClass = (typeof LOCAL_EXECUTION_CLASSES)[number];

/** Whether a call is carried out, shown to the person for approval, or refused. */
export type AgentPolicyDecision = 'allow' | 'ask' | 'deny';
