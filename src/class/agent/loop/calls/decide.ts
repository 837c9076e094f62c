/**
 * Decides for each call that a model asks for what becomes of it: refused, put before the person, or carried out.
 */

import { Refusal } from '../../../../common/errors';
import { say } from '../../../../common/say';
import { tellFailure } from '../../../../common/tell_failure';
import { isChanging } from '../../../../rules/agent_permissions';
import { isPlainRecord } from '../../../../rules/records';
import type { AgentModelToolCall } from '../../../../types/agent_message';
import { parseJson } from '../../../parse_json';
import { closedPathOf } from '../../policy/guard';
import { localAgentArgumentSummary } from '../../policy/local_audit';
import type { NewAgentToolCall } from '../../records/tool_call_store';
import { AgentRefusal } from '../../refusal';
import type { ActiveRun } from '../active_run';
import { type AdmittedCall, assertSameCall } from './admitted_call';
import { executeBatch } from './carry_out';
import { lookFirst } from './look_first';
import { prepareCall, refuseRedactedCommand, UnknownTool } from './prepare';
import type { PreparedCall } from './prepared_call';
import { refuseRoot } from './root_refused';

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

/** The calls at the beginning that only read and may run side by side. */
function parallelGroup(run: ActiveRun, calls: readonly AgentModelToolCall[]): readonly AgentModelToolCall[] {
  const end = calls.findIndex(({ name }) => {
    const tool = run.dependencies.tools.get(name);
    return tool?.risk !== 'read' || tool.parallelSafe !== true;
  });
  return end < 0 ? calls : calls.slice(0, end);
}

/**
 * Admits all of these calls or none. If one is doubtful, nothing has been written down yet, and each is dealt
 * with by itself.
 */
async function admitTogether(
  run: ActiveRun,
  calls: readonly AgentModelToolCall[],
): Promise<AdmittedCall[] | undefined> {
  if (calls.length < 2) return undefined;
  const group: PreparedCall[] = [];
  for (const call of calls) {
    const prepared = await prepareCall(run, call).catch(() => undefined);
    if (!prepared || prepared.localCall) return undefined;
    if (run.dependencies.policy.evaluate(prepared) !== 'allow') return undefined;
    group.push(prepared);
  }
  return group.map((prepared) => record(run, prepared, 'not_required'));
}

/** Deals with one call. Gives it if it waits for the person. */
async function processCall(run: ActiveRun, call: AgentModelToolCall): Promise<AdmittedCall | undefined> {
  let prepared = await preparedOrRefused(run, call, async () => {
    refuseRedactedCommand(call);
    refuseAfterFailure(run, call);
    const asked = await prepareCall(run, call);
    refuseRoot(run, asked);
    return asked;
  });
  if (!prepared) return undefined;
  let decision = run.dependencies.policy.evaluate(prepared);
  if (decision === 'ask') {
    const asked = prepared;
    prepared = await preparedOrRefused(run, call, () => lookFirst(run, asked));
    if (!prepared) return undefined;
    // An earlier yes holds as long as the tool finds the same, so the policy is asked again.
    decision = run.dependencies.policy.evaluate(prepared);
  }
  if (decision === 'deny') {
    record(run, prepared, 'denied');
    const own = closedPathOf(prepared);
    run.refuse(call, own ? say('AGENT_OWN_PATH', { path: own }) : say('AGENT_POLICY_FORBIDS'));
    run.transition('observing');
    return undefined;
  }
  const admitted = record(run, prepared, decision === 'ask' ? 'pending' : 'not_required');
  assertSameCall(admitted);
  if (!['pending', 'waiting_approval'].includes(admitted.row.status))
    throw new AgentRefusal('AGENT_INVALID_STATE', say('AGENT_CALL_DONE'));
  if (decision === 'ask') return admitted;
  await executeBatch(run, [admitted], false);
  return undefined;
}

/**
 * Refuses a change if an earlier one from the same answer has failed. If a model asks for a backup and for
 * the deletion of the files in one answer, it has decided on the deletion without knowing of the failure, and
 * the person who is asked doesn't know of it either. A call that the person has refused is no failure.
 */
function refuseAfterFailure({ id, checkpoint, dependencies }: ActiveRun, call: AgentModelToolCall): void {
  const { tools, store } = dependencies;
  const isChange = (one: AgentModelToolCall) => {
    const tool = tools.get(one.name);
    const args = parseJson(one.arguments);
    return isChanging((isPlainRecord(args) && tool?.riskOf?.(args)) || tool?.risk);
  };
  if (!isChange(call)) return;
  const asked = checkpoint.messages.flatMap(({ toolCalls = [] }) =>
    toolCalls.some((one) => one.id === call.id) ? toolCalls : [],
  );
  const before = asked.slice(
    0,
    asked.findIndex((one) => one.id === call.id),
  );
  const failed = before.find((one) => {
    const answer = checkpoint.messages.find(({ toolCallId }) => toolCallId === one.id);
    const result = answer && parseJson(answer.content);
    const hasFailed = isPlainRecord(result) && result.ok === false;
    return isChange(one) && hasFailed && store.getToolCall(id, one.id)?.approval !== 'denied';
  });
  if (failed) throw new Refusal(say('AGENT_AFTER_FAILURE', { name: failed.name }));
}

/** Prepares a call. If it is refused, the model is told why, so that it can do better. */
async function preparedOrRefused(
  run: ActiveRun,
  call: AgentModelToolCall,
  prepare: () => Promise<PreparedCall>,
): Promise<PreparedCall | undefined> {
  try {
    return await run.after(prepare());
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
    argumentHash: prepared.digest(),
  });
  return { prepared, row };
}

/**
 * Has the person decide on a call. The checkpoint keeps the calls exactly: what the person approves is what
 * will be carried out.
 */
async function waitForPerson(
  run: ActiveRun,
  { prepared }: AdmittedCall,
  remaining: readonly AgentModelToolCall[],
): Promise<AgentModelToolCall> {
  const { call, tool } = prepared;
  const areas = run.dependencies.policy.areasToOpen(prepared);
  const asked = areas.length > 0 ? { ...call, areas } : call;
  run.checkpoint.pendingToolCall = asked;
  run.checkpoint.remainingToolCalls = [...remaining];
  await run.saveCheckpoint();
  run.transition('waiting_approval', {
    callId: call.id,
    toolName: call.name,
    toolVersion: tool.version,
    arguments: summaryOf(prepared),
    risk: tool.risk,
  });
  return asked;
}

function summaryOf({ call, arguments: args, localCall }: PreparedCall): Record<string, unknown> {
  return localAgentArgumentSummary(call.name, args, localCall !== undefined);
}
