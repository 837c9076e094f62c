/** Decides for each call that a model asks for what becomes of it: refused, put before the person, or carried out. */
import { Refusal } from '../../../../common/errors';
import { tellFailure } from '../../../../common/tell_failure';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { localAgentArgumentSummary } from '../../policy/local_audit';
import type { NewAgentToolCall } from '../../records/tool_call_store';
import type { ActiveRun } from '../active_run';
import { executeBatch } from './batch_execution';
import { type AdmittedCall, assertCallIdentity } from './call_identity';
import { type PreparedCall, prepareCall, UnknownTool } from './call_preparation';

/**
 * Deals with the calls of one answer in their order. Gives the one that waits for the person, if one does; those after
 * it wait, too.
 */
export async function processToolCalls(
  run: ActiveRun,
  calls: readonly AgentModelToolCall[],
): Promise<AgentModelToolCall | undefined> {
  let done = 0;
  for (let call = calls[0]; call; call = calls[done]) {
    run.throwIfStopped();
    if (done > 0) run.transition('tool_validating');
    const group = await admitTogether(run, parallelGroup(run, calls.slice(done)));
    if (group) {
      await executeBatch(run, group, true);
      done += group.length;
      continue;
    }
    const waiting = await processCall(run, call);
    done += 1;
    if (waiting) return waitForPerson(run, waiting, calls.slice(done));
  }
  return undefined;
}

/** The calls that come first and only read. */
function parallelGroup(run: ActiveRun, calls: readonly AgentModelToolCall[]): readonly AgentModelToolCall[] {
  const end = calls.findIndex(({ name }) => {
    const tool = run.dependencies.tools.get(name);
    return tool?.risk !== 'read' || tool.parallelSafe !== true;
  });
  return end < 0 ? calls : calls.slice(0, end);
}

/** All of them or none: when one is doubtful, each is dealt with by itself, and nothing has been written down yet. */
async function admitTogether(
  run: ActiveRun,
  calls: readonly AgentModelToolCall[],
): Promise<AdmittedCall[] | undefined> {
  if (calls.length < 2) return undefined;
  const group: PreparedCall[] = [];
  for (const call of calls) {
    const prepared = await prepareCall(run, call).catch(() => undefined);
    if (!prepared || prepared.localPermission) return undefined;
    const decision = await run.dependencies.policy.evaluate(prepared.tool, prepared);
    if (decision !== 'allow') return undefined;
    group.push(prepared);
  }
  return group.map((prepared) => record(run, prepared, 'not_required'));
}

/** Gives the call when it waits for the person. */
async function processCall(run: ActiveRun, call: AgentModelToolCall): Promise<AdmittedCall | undefined> {
  const prepared = await prepareOrRefuse(run, call);
  if (!prepared) return undefined;
  const decision = await run.dependencies.policy.evaluate(prepared.tool, prepared);
  // While the policy was asked, the person may have taken back what the run may do here.
  run.assertLocalRun();
  if (decision === 'deny') {
    record(run, prepared, 'denied');
    run.refuse(call, '安全策略禁止此工具');
    run.transition('observing');
    return undefined;
  }
  const admitted = record(run, prepared, decision === 'ask' ? 'pending' : 'not_required');
  assertCallIdentity(admitted);
  if (!['pending', 'waiting_approval'].includes(admitted.row.status))
    throw new Refusal('工具调用已执行或结果未知，禁止重复执行');
  if (decision === 'ask') return admitted;
  await executeBatch(run, [admitted], false);
  return undefined;
}

/** What the model got wrong it is told, so that it can do better. */
async function prepareOrRefuse(run: ActiveRun, call: AgentModelToolCall): Promise<PreparedCall | undefined> {
  try {
    return await prepareCall(run, call);
  } catch (error) {
    run.throwIfStopped();
    const reason = tellFailure(error);
    run.refuse(call, reason);
    if (!(error instanceof UnknownTool))
      run.append('tool_call_rejected', { callId: call.id, toolName: call.name, reason });
    run.transition('observing');
    return undefined;
  }
}

function record(
  run: ActiveRun,
  prepared: PreparedCall,
  approval: NewAgentToolCall['approval'],
): AdmittedCall {
  const { call, tool, targetRef } = prepared;
  const row = run.dependencies.store.createToolCall({
    runId: run.id,
    callId: call.id,
    toolName: call.name,
    toolVersion: tool.version,
    arguments: summaryOf(prepared),
    risk: tool.risk,
    approval,
    targetRef,
    argumentHash: prepared.hash(),
  });
  return { prepared, row };
}

/** The checkpoint keeps the calls exactly: what the person approves is what will be carried out. */
async function waitForPerson(
  run: ActiveRun,
  { prepared }: AdmittedCall,
  remaining: readonly AgentModelToolCall[],
): Promise<AgentModelToolCall> {
  const { call, tool } = prepared;
  run.checkpoint.pendingToolCall = call;
  run.checkpoint.remainingToolCalls = [...remaining];
  await run.saveCheckpoint();
  run.transition('waiting_approval', {
    callId: call.id,
    toolName: call.name,
    toolVersion: tool.version,
    arguments: summaryOf(prepared),
    risk: tool.risk,
  });
  return call;
}

function summaryOf({ call, arguments: args, localPermission }: PreparedCall): Record<string, unknown> {
  return localAgentArgumentSummary(call.name, args, localPermission !== undefined);
}
