import { AgentArtifact } from '../../../entity/agent_artifact';
import { AgentRunEvent } from '../../../entity/agent_conversation';
import { AgentFileChange } from '../../../entity/agent_file_change';
import { AgentApproval, AgentPermissionGrant, AgentToolCall } from '../../../entity/agent_tool_call';

/**
 * The rows that belong to a run, and how many of each kind are deleted at a time: an artifact can be
 * megabytes long, as can an old file.
 */
export const RUN_DEPENDENTS = [
  { name: 'events', entity: AgentRunEvent, atOnce: 20 },
  { name: 'toolCalls', entity: AgentToolCall, atOnce: 20 },
  { name: 'approvals', entity: AgentApproval, atOnce: 20 },
  { name: 'permissionGrants', entity: AgentPermissionGrant, atOnce: 50 },
  { name: 'artifacts', entity: AgentArtifact, atOnce: 1 },
  { name: 'fileChanges', entity: AgentFileChange, atOnce: 1 },
] as const;

/** How many rows of each kind were deleted. */
export type DeletedRunRows = Record<'runs' | (typeof RUN_DEPENDENTS)[number]['name'], number>;
