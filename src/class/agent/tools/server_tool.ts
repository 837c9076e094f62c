/** What tools have in common that work on a Linux server by commands. */
import { Refusal } from '../../../common/errors';
import type { AgentCapability } from '../../../rules/agent_capabilities';
import type { AgentResourceRef } from '../../../types/agent_resource';
import type { AgentCommand, AgentCommandResult } from '../resources/operations';
import type { AgentTool, AgentToolContext } from './tool';

type Reach = 'targetKinds' | 'requiredCapabilities' | 'executionAdapterIds';

interface ServerTool extends Omit<AgentTool, Reach> {
  capability: AgentCapability;
}

export function serverTool({ capability, ...tool }: ServerTool): AgentTool {
  return {
    ...tool,
    targetKinds: ['terminal'],
    requiredCapabilities: [capability],
    executionAdapterIds: ['remote-linux-ssh', 'remote-linux-sftp'],
  };
}

export function requireTarget({ targetRef }: AgentToolContext): AgentResourceRef {
  if (!targetRef) throw new Refusal('当前 Agent 运行未选择目标资源');
  return targetRef;
}

/**
 * Runs a script on the server of the call. `sh` reads it; what comes from the model becomes a part of it by
 * `shellWord`, or as a number or word that was checked. Fixed scripts begin with `export LC_ALL=C`.
 */
export async function executeAgentCommand(
  context: AgentToolContext,
  command: string,
  limits: Omit<AgentCommand, 'command'> = {},
): Promise<AgentCommandResult> {
  const [capability] = context.requiredCapabilities;
  if (!capability) throw new Error('A tool without a capability runs no commands');
  return context.executionRouter.command(context, requireTarget(context), capability, { command, ...limits });
}

/** Why a command has failed; undefined when it hasn't. */
export function failureOf({ exitCode, signal, stderr }: AgentCommandResult): string | undefined {
  return exitCode === 0 ? undefined : stderr || `命令退出码：${exitCode ?? signal}`;
}
