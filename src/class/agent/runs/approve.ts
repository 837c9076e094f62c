/** The person's yes or no to a call that waits for it. */
import { Refusal } from '../../../common/errors';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import { isPlainRecord } from '../../../rules/records';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { NoUsableModel } from '../loop/model_choice';
import { allowedAgentGrantScopes, assertAgentGrantScope } from '../policy/tool_permissions';
import { agentStore } from '../records/agent_store';
import { withAgentTransaction } from '../records/database';
import type { AgentRunRow } from '../records/event_store';
import { createBuiltinAgentTools } from '../tools/catalogue';
import { launchRun } from './launch';
import { prepareApprovedCall } from './local_approval';
import { agentRuns } from './runs';
import { assertRunUsable } from './targets';
import { assertSameMachines, exactArguments, readWaitingCall } from './waiting_call';

/** Records the decision and has the run go on, or does neither. */
export async function decideCall(
  context: LocalIpcContext,
  runId: unknown,
  callId: unknown,
  approved: unknown,
  options?: unknown,
): Promise<void> {
  if (typeof runId !== 'string' || typeof callId !== 'string' || typeof approved !== 'boolean')
    throw new Refusal('Agent 审批参数不合法');
  const { scope = 'once', expiresInMinutes } = isPlainRecord(options) ? options : {};
  const decision = { approved, scope: scope as AgentGrantScope, expiresInMinutes: Number(expiresInMinutes) };
  await agentRuns().decideAlone(runId, async () => {
    const waiting = requireWaiting(runId);
    if (approved) assertRunUsable(context, waiting);
    const local = approved ? await prepareApprovedCall(context, runId, callId) : undefined;
    const asked = approved && !local ? await readWaitingCall(runId) : undefined;
    const decide = () => {
      // It may have been stopped meanwhile.
      const run = requireWaiting(runId);
      if (approved && !local) assertApprovable(runId, callId, asked, scope);
      agentStore().decideToolCall(runId, callId, { ...decision, local });
      return { run };
    };
    try {
      launchRun(context, waiting.modelId, decide);
    } catch (error) {
      if (approved || !(error instanceof NoUsableModel)) throw error;
      // A no needs no model. The run ends with it, and can be started once more when there is one.
      withAgentTransaction(() => {
        decide();
        agentRuns().fail(runId, error.message);
      });
    }
  });
}

function requireWaiting(runId: string): AgentRunRow {
  const run = agentStore().requireRun(runId);
  if (run.status !== 'waiting_approval') throw new Refusal('Agent 当前没有等待审批的操作');
  if (agentRuns().isLive(runId)) throw new Refusal('Agent 运行仍在处理中');
  return run;
}

/** Fails unless exactly what the person was asked about can still be carried out. */
function assertApprovable(
  runId: string,
  callId: string,
  asked: Awaited<ReturnType<typeof readWaitingCall>>,
  scope: unknown,
): void {
  const row = agentStore().getToolCall(runId, callId);
  if (!row) throw new Refusal('Agent 工具调用不存在');
  const { toolName, toolVersion } = row;
  const tool = createBuiltinAgentTools().get(toolName);
  if (tool?.version !== toolVersion) throw new Refusal('工具或版本已变化，请重新发起审批');

  const args = asked?.call.id === callId && exactArguments(row, asked.call);
  if (!args) throw new Refusal('此调用含有未保存的敏感内容，程序重启后不可批准，只能拒绝');
  assertSameMachines(args, asked.boundResources);
  assertAgentGrantScope(tool.risk, scope, toolName, args);
  const allowed = allowedAgentGrantScopes(toolName, args, tool.approvalScopes);
  if (allowed && !allowed.some((one) => one === scope)) throw new Refusal('授权范围错误');
}
