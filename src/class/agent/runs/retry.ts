/*
 * Repeats the task of a stored run as a new run that points back to it. The request is rebuilt
 * from the stored row and goes to startTask, which parses it like one from a page. If the old run
 * has local executions, its end must be known first, and a new context is prepared for each
 * execution. Those contexts are handed to startTask, and the preparations are cancelled
 * afterwards, whether it succeeds or throws.
 */
import { randomUUID } from 'node:crypto';
import { hasExactKeys } from '../../../rules/records';
import type { AgentStartResult } from '../../../types/agent_contract';
import type { LocalContextChoice } from '../../../types/local_agent_session';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { localAgentOwner } from '../machine/sessions/owner';
import { openThisMachine } from '../machine/this_machine';
import { hashAgentArguments } from '../policy/argument_hash';
import { LocalAgentContextError } from '../policy/local_errors';
import { storedLocalExecutions, storedLocalSessionStates } from '../policy/local_sessions';
import { parseStoredAgentPlatformCapabilities } from '../policy/platform_capabilities';
import { parseStoredAgentResourceRefs } from '../policy/resource_refs';
import { agentStore } from '../records/agent_store';
import type { AgentRunRow } from '../records/event_store';
import type { AgentToolCallRow } from '../records/tool_call_store';
import { assertRepeatable } from './new_run';
import { startTask } from './start';

/**
 * Starts the same task once more, in a new run. On this machine, the same request never gets a second one.
 */
export async function retryRun(
  context: LocalIpcContext,
  runId: string,
  options?: unknown,
): Promise<AgentStartResult> {
  const run = agentStore().requireRun(runId);
  assertRepeatable(run);
  const { task, conversationId, profileId, modelId } = run;
  const request = {
    message: task,
    conversationId,
    retryOfRunId: run.id,
    requestedRefs: parseStoredAgentResourceRefs(run.requestedRefs, run.terminalId),
    platformCapabilities: parseStoredAgentPlatformCapabilities(run.platformCapabilities),
    profileId,
    modelId,
  };
  return run.localExecutions
    ? retryOnThisMachine(context, run, request, options)
    : startTask(context, request);
}

/** Starts the task where it worked before, in new sessions. */
async function retryOnThisMachine(
  context: LocalIpcContext,
  run: AgentRunRow,
  request: object,
  options: unknown,
): Promise<AgentStartResult> {
  // Options of another shape aren't refused here; the undefined id goes on into the fingerprint
  // and the request.
  const requestId = hasExactKeys(options, ['requestId']) ? options.requestId : undefined;
  // Comes before anything is prepared, so a refused retry has nothing to let go of.
  assertAllIsKnown(run);
  const owner = localAgentOwner(context);
  const { contexts } = await openThisMachine();
  const preparations: string[] = [];
  try {
    const localContexts: LocalContextChoice[] = [];
    for (const { target, initialCwd } of storedLocalExecutions(run)) {
      const preparation = { requestId: randomUUID(), target };
      // Noted before the await, so that a preparation that fails halfway is cancelled too.
      preparations.push(preparation.requestId);
      const directory = { source: 'explicit', path: initialCwd };
      const { contextId } = await contexts.prepareContext(owner, { ...preparation, directory });
      localContexts.push({ target, contextId });
    }
    // The default fingerprint would take in the context ids prepared above, so sending one retry
    // twice would look like two requests. The old run's id and the request id stay the same.
    const fingerprint = hashAgentArguments([run.id, requestId]);
    // The await matters: without it, finally would cancel the preparations while startTask still
    // needs them.
    return await startTask(context, { ...request, requestId, localContexts }, fingerprint);
  } finally {
    // Lets go of the preparations that no run has begun with.
    for (const preparation of preparations) contexts.cancelPreparation(owner, preparation);
  }
}

/** Throws if something of the run may still be at work, or nobody knows whether it was done. */
function assertAllIsKnown(run: AgentRunRow): void {
  const states = storedLocalSessionStates(run);
  const isUnknown = ({ status }: AgentToolCallRow) => status === 'unknown' || status === 'running';
  if (
    states.some(({ outcome }) => outcome === 'unknown') ||
    agentStore().listToolCalls(run.id).some(isUnknown)
  )
    throw new LocalAgentContextError('LOCAL_AGENT_RESULT_UNKNOWN');
  // An execution whose session has no stored state fails as well, since its id is missing from
  // this list.
  const closed = states.filter(({ state }) => state === 'closed').map(({ sessionId }) => sessionId);
  if (!storedLocalExecutions(run).every(({ sessionId }) => closed.includes(sessionId)))
    throw new LocalAgentContextError('LOCAL_AGENT_RESUME_UNAVAILABLE');
}
