/** Turns what the model asks for into exactly what would be carried out, or says why that can't be. */
import { Refusal } from '../../../../common/errors';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { LocalAgentPermissionError } from '../../policy/local_errors';
import { hashAgentPermissionArguments } from '../../policy/tool_permissions';
import type { LocalAgentPreparedCall } from '../../tools/local_execution';
import type { AgentTool } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import { parseCallArguments, requireArguments } from './call_arguments';
import { chooseTarget } from './call_target';
import { prepareLocalCall } from './local_preparation';
import type { AgentPolicyContext } from './policy_context';

/** A call as it would be carried out, and as the policy decides on it. */
export interface PreparedCall extends AgentPolicyContext {
  /** On this machine with the arguments as they were resolved there. */
  call: AgentModelToolCall;
  tool: AgentTool;
  localPermission?: LocalAgentPreparedCall;
  /**
   * Of all that an approval covers. For a call on this machine the facts are read anew each time, and it throws when
   * they no longer hold.
   */
  hash(): string;
}

/** There is no such tool: the model has made it up. */
export class UnknownTool extends Refusal {}

/** Changes nothing anywhere, so that it can be done as often as there is a doubt. */
export async function prepareCall(
  run: ActiveRun,
  call: AgentModelToolCall,
  signal = run.signal,
): Promise<PreparedCall> {
  const args = parseCallArguments(call);
  const tool = run.dependencies.tools.get(call.name);
  if (!tool) throw new UnknownTool(`工具不存在：${call.name}`);
  run.assertLocalRun();
  const { platformCapabilities, boundTargets } = run.checkpoint;
  const missing = tool.requiredPlatformCapabilities?.find((one) => !platformCapabilities.includes(one));
  if (missing) throw new Refusal(`Agent Run 未启用平台能力：${missing}`);
  if (!tool.localExecutionClass) requireArguments(tool.definition, args);

  const shared = { runId: run.id, permissionMode: run.permissionMode, call, tool };
  const hasTarget = tool.targetKinds !== undefined && tool.targetKinds.length > 0;
  const targetRef = hasTarget
    ? chooseTarget(tool, args.targetRef, boundTargets, run.boundResources())
    : undefined;
  if (targetRef?.kind === 'local') {
    const local = await prepareLocalCall(run, { call, tool, args, targetRef, signal });
    return { ...shared, targetRef, ...local };
  }
  if (tool.localExecutionClass) throw new LocalAgentPermissionError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
  const targeted = targetRef ? { ...args, targetRef } : args;
  // It never changes any more, and can be long.
  const digest = hashAgentPermissionArguments(call.name, targeted);
  const terminalId = targetRef?.kind === 'terminal' ? targetRef.connectionId : undefined;
  return { ...shared, arguments: targeted, targetRef, terminalId, hash: () => digest };
}
