import { messageOf } from '../../../../common/errors';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import { CommandError } from '../../../server/command';
import type { AgentToolCallRow } from '../../records/tool_call_store';
import type { ActiveRun } from '../active_run';
import type { AdmittedCall } from './call_identity';
import { CallLifetime } from './call_lifetime';
import { invokeLocalTool } from './local_invocation';
import { toolContextOf } from './tool_context';

export interface AgentToolExecution {
  row: AgentToolCallRow;
  result: AgentToolResult;
  durationMs: number;
}

/** Carries out one call that was claimed. Whatever goes wrong with the tool is its result. */
export async function invokeTool(run: ActiveRun, admitted: AdmittedCall): Promise<AgentToolExecution> {
  const lifetime = new CallLifetime(run.signal, admitted.prepared.tool.timeoutMs);
  const start = performance.now();
  const invoke = admitted.prepared.localPermission ? invokeLocalTool : invokeRemoteTool;
  try {
    const result = await invoke(run, admitted, lifetime);
    return { row: admitted.row, result, durationMs: Math.round(performance.now() - start) };
  } finally {
    await run.dependencies.executionRouter.endCall(lifetime);
    lifetime.cancel();
  }
}

const ENDED = { timed_out: '工具执行超时', cancelled: '工具执行已取消' };

async function invokeRemoteTool(
  run: ActiveRun,
  { prepared }: AdmittedCall,
  lifetime: CallLifetime,
): Promise<AgentToolResult> {
  const { tool, arguments: args } = prepared;
  const isChange = tool.risk === 'write' || tool.risk === 'destructive';
  try {
    const context = toolContextOf(run, prepared, lifetime.signal);
    if (lifetime.end) return endedResult(lifetime.end);
    const result = await tool.execute(context, args);
    // A change may have been made all the same, and only the tool can say so.
    if (!lifetime.end || (isChange && result.ok)) return result;
    return endedResult(lifetime.end, isChange ? result.data : undefined);
  } catch (error) {
    const data = isChange && mayBeDone(error, lifetime.end) ? { status: 'unknown' } : undefined;
    if (lifetime.end) return endedResult(lifetime.end, data);
    return { ok: false, error: messageOf(error), ...(data && { data }) };
  }
}

/** Of a command it is known whether it was killed; whatever else was under way may have come to its end. */
const mayBeDone = (error: unknown, end: CallLifetime['end']): boolean =>
  error instanceof CommandError ? error.code === 'COMMAND_UNKNOWN' : end !== undefined;

function endedResult(end: keyof typeof ENDED, said?: unknown): AgentToolResult {
  const data = said ?? (end === 'cancelled' ? { status: end } : undefined);
  return { ok: false, error: ENDED[end], ...(data !== undefined && { data }) };
}
