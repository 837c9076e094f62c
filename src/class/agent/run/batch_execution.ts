/** Carries out calls that were admitted, each at most once, and tells the model and the records what came of them. */
import { Refusal } from '../../../common/errors';
import { localAgentModelObservation, summarizeLocalAgentResult } from '../policy/local_audit';
import { safeAgentJson } from '../policy/redaction';
import type { StoredToolResult } from '../records/tool_observation';
import type { ActiveRun } from './active_run';
import { type AdmittedCall, assertCallIdentity } from './call_identity';
import { BoundedTaskScheduler } from './task_scheduler';
import { type AgentToolExecution, invokeTool } from './tool_invocation';
import { isLocalResult, toolResultStatus } from './tool_results';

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
  for (const [at, { row }] of batch.entries()) {
    const execution = executions[at] as AgentToolExecution;
    const { observation, artifact } = await keepResult(run, row, execution);
    const { durationMs } = execution;
    completed.push({
      ...calls[at],
      result: observation,
      ...(artifact && { artifact }),
      durationMs,
      parallel,
    });
  }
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
  for (const admitted of batch) {
    assertCallIdentity(admitted);
    if (!(await run.dependencies.store.claimToolCall(admitted.row)))
      throw new Refusal('工具调用已执行、已拒绝或结果未知，禁止重复执行');
  }
}

async function keepResult(
  run: ActiveRun,
  { id, callId }: AdmittedCall['row'],
  { result, durationMs }: AgentToolExecution,
): Promise<StoredToolResult> {
  const { artifactWriter, store, limits } = run.dependencies;
  const { maxToolOutputChars } = limits;
  const kept = summarizeLocalAgentResult(result);
  const stored = await artifactWriter.storeToolResult(run.id, callId, kept, maxToolOutputChars);
  const { observation } = stored;
  store.updateToolCall(id, {
    status: toolResultStatus(result),
    output: observation,
    error: result.error,
    durationMs,
  });
  run.answer(
    callId,
    isLocalResult(result)
      ? localAgentModelObservation(result, maxToolOutputChars)
      : safeAgentJson(observation, maxToolOutputChars),
  );
  return stored;
}
