import { isPlainRecord } from '../../../../rules/records';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { parseJson } from '../../../parse_json';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import type { ActiveRun } from '../active_run';
import type { AdmittedCall } from './admitted_call';
import { toolResultStatus } from './call_end';

/**
 * A command can outlast the call that has begun it, and a later call then waits for its end. That end is also
 * stored with the calls before it, where the person and the next task look for it.
 */
export function noteCommandEnd(
  { id: runId, dependencies: { store } }: ActiveRun,
  { prepared, row: { targetRef } }: AdmittedCall,
  result: AgentToolResult,
): void {
  const number = prepared.arguments.waitFor ?? prepared.arguments.running;
  const data = recordOf(result.data);
  const { exitCode, durationMs } = { ...data, ...recordOf(data.execution) };
  if (number === undefined || !Number.isInteger(exitCode)) return;
  for (const call of store.listToolCalls(runId)) {
    const { status, running, next: _next, execution, ...facts } = dataOf(call);
    if (call.targetRef !== targetRef || status !== 'running' || running !== number) continue;
    const end = execution ? { execution: { ...recordOf(execution), exitCode } } : { exitCode };
    store.updateToolCall(call.id, {
      status: toolResultStatus(result),
      output: { ...recordOf(parseJson(call.output)), ok: result.ok, data: { ...facts, ...end } },
      error: result.error,
      durationMs: Number(durationMs),
    });
  }
}

const recordOf = (value: unknown): Record<string, unknown> => (isPlainRecord(value) ? value : {});
const dataOf = ({ output }: AgentToolCallRow) => recordOf(recordOf(parseJson(output)).data);
