/** Carries out calls that were admitted, each at most once, and tells the model and the records what came of them. */
import { Refusal } from '../../../../common/errors';
import {
  isLocalResult,
  localAgentModelObservation,
  summarizeLocalAgentResult,
} from '../../policy/local_audit';
import { safeAgentJson } from '../../policy/redaction';
import type { ActiveRun } from '../active_run';
import { BoundedTaskScheduler } from '../task_scheduler';
import { type AdmittedCall, assertCallIdentity } from './call_identity';
import { type AgentToolExecution, invokeTool } from './tool_invocation';
import { toolResultStatus } from './tool_results';

/** Everything that is written down stands in the order of the calls, whichever ended first. */
export async function executeBatch(
  run: ActiveRun,
  batch: readonly AdmittedCall[],
  parallel: boolean,
): Promise<void> {
  await claimBatch(run, batch);
  const calls = batch.map(({ row: { callId, toolName } }) => ({ callId, toolName }));
  run.transition('tool_running', { parallel, calls });
  for (const call of calls) run.append('tool_call_started', { ...call, parallel });

  const scheduler = new BoundedTaskScheduler(parallel ? run.dependencies.limits.maxParallelTools : 1);
  // Without the run's signal: after a stop each of them still gets its end.
  const executions = await scheduler.run(batch, (admitted) => invokeTool(run, admitted));

  const completed: Record<string, unknown>[] = [];
  for (const execution of executions) completed.push({ ...(await keepResult(run, execution)), parallel });
  delete run.checkpoint.inFlightToolCall;
  delete run.checkpoint.inFlightToolCalls;
  await run.saveCheckpoint();
  run.transition('observing', { parallel, count: batch.length });
  for (const payload of completed) run.append('tool_call_completed', payload);
}

/** Written down before anything begins: after a crash nobody could say how far these calls have come. */
async function claimBatch(run: ActiveRun, batch: readonly AdmittedCall[]): Promise<void> {
  run.throwIfStopped();
  batch.forEach(assertCallIdentity);
  const calls = batch.map(({ prepared }) => prepared.call);
  if (calls.length === 1) run.checkpoint.inFlightToolCall = calls[0];
  run.checkpoint.inFlightToolCalls = calls;
  await run.saveCheckpoint();
  const claims = batch.map((admitted) => {
    assertCallIdentity(admitted);
    return run.dependencies.store.claimToolCall(admitted.row);
  });
  if ((await Promise.all(claims)).includes(false))
    throw new Refusal('工具调用已执行、已拒绝或结果未知，禁止重复执行');
}

/** Gives what is told of it. */
async function keepResult(
  run: ActiveRun,
  { row: { id, callId, toolName }, result, durationMs }: AgentToolExecution,
): Promise<Record<string, unknown>> {
  const { artifactWriter, store, limits } = run.dependencies;
  const { maxToolOutputChars } = limits;
  const kept = summarizeLocalAgentResult(result);
  const stored = await artifactWriter.storeToolResult(run.id, callId, kept, maxToolOutputChars);
  const { observation, artifact } = stored;
  const status = toolResultStatus(result);
  store.updateToolCall(id, { status, output: observation, error: result.error, durationMs });
  run.answer(
    callId,
    isLocalResult(result)
      ? localAgentModelObservation(result, maxToolOutputChars)
      : safeAgentJson(observation, maxToolOutputChars),
  );
  return { callId, toolName, result: observation, ...(artifact && { artifact }), durationMs };
}
