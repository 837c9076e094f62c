/*
 * Calls the agent's tools without a run or a model, on connections that have been saved. Both ways
 * in, carrying out a tool and looking first, go through one helper that binds the targets, builds
 * the context and ends the call on its router, even if the tool fails. What looking first returns
 * can be passed on as the arguments of the call itself.
 */
import { createCurrentAgentExecutionRouter } from '../../src/class/agent/resources/router';
import type { AgentTool, AgentToolContext, UnaskedChange } from '../../src/class/agent/tools/tool';
import { AgentKnowledgeRouter } from '../../src/class/agent/web/knowledge_router';
import { addHost } from '../../src/class/hosts/hosts';
import { newId } from '../../src/common/common';
import type { AgentFindings } from '../../src/types/agent_findings';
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

/** Calls a tool as a run does, on the first of its targets. `facts` are what else is known of the call. */
export const callTool = (
  tool: AgentTool,
  args: Record<string, unknown> = {},
  boundTargets: AgentResourceRef[] = [],
  facts: Partial<Pick<AgentToolContext, 'runId' | 'knowledgeRouter' | 'isUnasked'>> = {},
): Promise<AgentToolResult> =>
  withContext({ tool, boundTargets, ...NO_FACTS, ...facts }, (context) =>
    tool.execute({ ...context, asRoot: args.asRoot === true }, args),
  );

/**
 * One knowledge router serves all calls that bring none of their own. `callTool` stands above but
 * reads this only when called, after the module has loaded.
 */
const NO_FACTS = { runId: 'run', knowledgeRouter: new AgentKnowledgeRouter() };

/** Looks for the person who is about to be asked. Gives the arguments that their yes is to. */
export const lookFirst = async (
  tool: AgentTool,
  args: Record<string, unknown>,
  boundTargets: AgentResourceRef[],
  unaskedChanges: UnaskedChange[] = [],
): Promise<Record<string, unknown> & { found: AgentFindings }> => {
  const call = { tool, boundTargets, ...NO_FACTS };
  // A tool needn't have `look`. For one without, the findings are empty: `{ path: 'a' }` becomes
  // `{ path: 'a', found: {} }`.
  const found = await withContext(call, async (context) =>
    tool.look?.({ ...context, unaskedChanges, mayTell: () => true }, args),
  );
  return { ...args, found: found ?? {} };
};

interface ToolCall {
  tool: AgentTool;
  boundTargets: AgentResourceRef[];
  runId: string;
  knowledgeRouter: AgentKnowledgeRouter;
}

async function withContext<T>(
  { tool, boundTargets, ...others }: ToolCall,
  work: (context: AgentToolContext) => Promise<T>,
): Promise<T> {
  const executionRouter = createCurrentAgentExecutionRouter();
  // If the targets can't be bound, this rejects before the `try`, and no call is ended.
  const call = await startAgentCall(boundTargets);
  const [targetRef] = boundTargets;
  // Order matters: `call` brings all capabilities of the agent, and the tool's own list, or an
  // empty one, replaces them further down. With no targets, `targetRef` and `terminalId` are left
  // out altogether.
  const context = {
    ...call,
    ...others,
    toolCallId: 'call',
    ...(targetRef && { targetRef }),
    ...(targetRef?.kind === 'terminal' && { terminalId: targetRef.connectionId }),
    boundTargets,
    requiredCapabilities: tool.requiredCapabilities ?? [],
    platformCapabilities: tool.requiredPlatformCapabilities ?? [],
    executionRouter,
  };
  try {
    // The `await` is needed: without it the call would be ended while the work is still going on.
    return await work(context);
  } finally {
    await executionRouter.endCall(call);
  }
}
