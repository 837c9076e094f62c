import type { AgentResourceRouter } from '../../src/class/agent/resources/operations';
import type { AgentTool, AgentToolContext, AgentToolResult } from '../../src/class/agent/tools/tool';
import { AgentKnowledgeRouter } from '../../src/class/agent/web/knowledge_router';
import type { ServerLogin } from '../../src/class/ssh/server_login';

const targetRef = { kind: 'terminal', connectionId: 'server' } as const;

/** What a tool gets in a run that is bound to the server of this login, or to none. */
export function toolContext(login?: ServerLogin, runId = 'run'): AgentToolContext {
  const router: Partial<AgentResourceRouter> = {
    command: async ({ signal }, _ref, _capability, { command, ...limits }) => {
      if (!login) throw new Error('No server');
      return login.run(command, { signal, ...limits });
    },
  };
  return {
    runId,
    toolCallId: 'call',
    ...(login && { targetRef }),
    boundTargets: login ? [targetRef] : [],
    boundResources: [],
    requiredCapabilities: [],
    platformCapabilities: [],
    executionRouter: router as AgentResourceRouter,
    knowledgeRouter: new AgentKnowledgeRouter(),
    signal: new AbortController().signal,
  };
}

export function callOnServer(
  tool: AgentTool,
  login: ServerLogin,
  args: Record<string, unknown> = {},
): Promise<AgentToolResult> {
  const { requiredCapabilities = [] } = tool;
  return tool.execute({ ...toolContext(login), requiredCapabilities }, args);
}
