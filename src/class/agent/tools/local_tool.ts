/** What all tools that work on this machine have in common. */
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { LocalExecutionClass } from '../../../rules/agent_permissions';
import type { AgentToolResult } from '../../../types/agent_tool_result';
import { LOCAL_NATIVE_ADAPTER, LOCAL_WSL_ADAPTER } from '../resources/adapters';
import { schemaOf } from './schema';
import type { AgentTool } from './tool';

interface LocalTool
  extends Pick<
    AgentTool,
    'paths' | 'pathBehind' | 'version' | 'timeoutMs' | 'parallelSafe' | 'approvalScopes'
  > {
  name: string;
  description: string;
  properties: Record<string, object>;
  required?: readonly string[];
  executionClass: LocalExecutionClass;
  capability: AgentCapability;
  /** The answer to a call that wasn't prepared for this tool. */
  refusal: AgentToolResult;
}

/** The risk of each class of tools: what they can do at worst. */
export const LOCAL_TOOL_RISKS = {
  read: 'read',
  bounded_mutation: 'write',
  high_impact: 'destructive',
  arbitrary_command: 'destructive',
  forbidden: 'destructive',
} as const satisfies Record<LocalExecutionClass, AgentTool['risk']>;

/** A local tool only carries out the call that was prepared. It never reads the model's arguments itself. */
export function localTool({
  name,
  description,
  properties,
  required,
  executionClass,
  capability,
  refusal,
  ...tool
}: LocalTool): AgentTool {
  return {
    ...tool,
    definition: { name, description, parameters: schemaOf(properties, required) },
    risk: LOCAL_TOOL_RISKS[executionClass],
    localExecutionClass: executionClass,
    targetKinds: ['local'],
    requiredCapabilities: [capability],
    executionAdapterIds: [LOCAL_NATIVE_ADAPTER.id, LOCAL_WSL_ADAPTER.id],
    async execute({ targetRef, localCall, signal }) {
      const isMeant = targetRef?.kind === 'local' && localCall?.toolName === name;
      return isMeant ? localCall.execute(signal) : refusal;
    },
  };
}
