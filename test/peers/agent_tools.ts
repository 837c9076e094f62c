import { createCurrentAgentExecutionRouter } from '../../src/class/agent/resources/router';
import type { AgentTool } from '../../src/class/agent/tools/tool';
import { AgentKnowledgeRouter } from '../../src/class/agent/web/knowledge_router';
import { addHost } from '../../src/class/hosts/hosts';
import { newId } from '../../src/common/common';
import type { AgentResourceRef } from '../../src/types/agent_resource';
import type { AgentToolResult } from '../../src/types/agent_tool_result';
import { startAgentCall } from './agent_call';
import { trustedOptions } from './file_session';
import { accessByKey, type SshServer } from './sshd';

/** Makes the server a saved host that the agent can log in to. */
export function saveServer(server: SshServer): AgentResourceRef {
  trustedOptions(server);
  const host = { ...accessByKey(server), name: 'Saved', osType: 0 };
  return { kind: 'terminal', connectionId: addHost(host, newId(), true).id };
}

/** Calls a tool as a run does, on the first of its targets. */
export async function callTool(
  tool: AgentTool,
  args: Record<string, unknown> = {},
  boundTargets: AgentResourceRef[] = [],
  runId = 'run',
  knowledgeRouter = new AgentKnowledgeRouter(),
): Promise<AgentToolResult> {
  const executionRouter = createCurrentAgentExecutionRouter();
  const call = await startAgentCall(boundTargets);
  const [targetRef] = boundTargets;
  const context = {
    ...call,
    runId,
    toolCallId: 'call',
    ...(targetRef && { targetRef }),
    ...(targetRef?.kind === 'terminal' && { terminalId: targetRef.connectionId }),
    boundTargets,
    requiredCapabilities: tool.requiredCapabilities ?? [],
    platformCapabilities: tool.requiredPlatformCapabilities ?? [],
    executionRouter,
    knowledgeRouter,
  };
  try {
    return await tool.execute(context, args);
  } finally {
    await executionRouter.endCall(call);
  }
}
