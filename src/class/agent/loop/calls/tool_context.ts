/*
 * Gathers what a tool's `execute` receives from the run's checkpoint, its routers and one prepared
 * call. `invokeRemoteTool` calls it inside its `try`, so a throw here becomes the call's failed
 * result.
 */
import type { AgentToolContext } from '../../tools/tool';
import type { ActiveRun } from '../active_run';
import type { PreparedCall } from './call_preparation';

/** All that a tool gets. Throws when what the run may act on has changed. */
export function toolContextOf(
  run: ActiveRun,
  { call, tool, targetRef, terminalId, localPermission }: PreparedCall,
  signal: AbortSignal,
): AgentToolContext {
  const { boundTargets, platformCapabilities } = run.checkpoint;
  const { executionRouter, knowledgeRouter } = run.dependencies;
  // An optional value that is absent leaves no key at all.
  return {
    runId: run.id,
    toolCallId: call.id,
    ...(terminalId && { terminalId }),
    ...(targetRef && { targetRef }),
    boundTargets,
    boundResources: run.boundResources(),
    requiredCapabilities: tool.requiredCapabilities ?? [],
    platformCapabilities,
    executionRouter,
    knowledgeRouter,
    signal,
    ...(localPermission && { localPermission }),
  };
}
