/*
 * Turns a task request into a stored run and sets it going. A request without local targets goes
 * straight to launchTask. One with local targets passes through consumeContexts, which calls
 * launchTask with the opened machine or yields the id of a run that exists already. launchTask
 * gathers resources and memories first, then has launchRun store the run and build its opening
 * messages. Both ways end in the same kind of result, made from the stored conversation and run.
 */
import type { AgentStartResult } from '../../../types/agent_contract';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import type { LocalStart } from '../machine/sessions/context_manager';
import { localAgentOwner } from '../machine/sessions/owner';
import { openThisMachine } from '../machine/this_machine';
import { hashAgentArguments } from '../policy/argument_hash';
import { isLocalTarget } from '../policy/local_target';
import { chosenMode } from '../policy/mode_in_force';
import { bindRequestedAgentResources, compatibleTerminalId } from '../policy/resource_refs';
import { agentStore } from '../records/agent_store';
import { untilWritable, withAgentTransaction } from '../records/database';
import type { AgentRunRow } from '../records/event_store';
import { formatAgentMemoryContext } from '../records/memory/context';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import type { FoundAgentMemory } from '../records/memory/view';
import { toAgentConversationDTO, toAgentRunDTO, versioned } from '../records/page_records';
import {
  listAvailableAgentResources,
  resolveBoundAgentResourceSnapshots,
} from '../resources/bound_resources';
import { catalogueOf } from '../resources/local_environments';
import { launchRun } from './launch';
import { storeRun } from './new_run';
import { openingMessages } from './opening';
import { recoverRuns } from './recovery';
import { parseTaskRequest, type TaskRequest } from './task_request';

/**
 * Applies to the search, before memories of the same conversation are dropped: if 8 are found and
 * 3 of them are from it, 5 remain.
 */
const MAX_MEMORIES = 8;

/**
 * Starts a task, and answers once its run is stored, before the model is asked anything. On this machine, the
 * same request with the same fingerprint never gets a second run.
 */
export async function startTask(
  context: LocalIpcContext,
  input: unknown,
  requestFingerprint = hashAgentArguments(input),
): Promise<AgentStartResult> {
  // A malformed request is refused here, before any waiting or recovery.
  const request = parseTaskRequest(input);
  await untilWritable();
  recoverRuns();
  const targets = request.requestedRefs.filter(isLocalTarget);
  // The fingerprint plays no part on this path, so sending such a request twice isn't recognised
  // here.
  if (targets.length === 0) return launchTask(context, request);

  const { contexts } = await openThisMachine();
  const { requestId, localContexts } = request;
  // Stays undefined if consumeContexts returns without calling back, as for a repeated request.
  // The result is then read from the store by the run id.
  let started: AgentStartResult | undefined;
  const runId = await contexts.consumeContexts(
    localAgentOwner(context),
    { requestId, localContexts, targets, requestFingerprint },
    async (machine) => {
      started = await launchTask(context, request, machine);
    },
  );
  return started ?? startResult(agentStore().requireRun(runId));
}

async function launchTask(
  context: LocalIpcContext,
  request: TaskRequest,
  machine?: LocalStart,
): Promise<AgentStartResult> {
  const { task, requestedRefs, modelId, enableReview } = request;
  // The environments were tried just now, so that nobody needs to look at the whole machine once more.
  const readLocal = machine && (async () => catalogueOf(machine.environments));
  // The targets are matched against what is available now, and the snapshots are taken only of
  // those that were bound.
  const available = await listAvailableAgentResources(readLocal);
  const boundTargets = bindRequestedAgentResources(requestedRefs, available);
  const boundResources = await resolveBoundAgentResourceSnapshots(boundTargets, readLocal);
  const found = await findMemories(request, compatibleTerminalId(boundTargets));
  const memories = formatAgentMemoryContext(found);
  const localExecutions = machine?.snapshots;
  // On this machine the mode is the one held in the first snapshot, even if another has been
  // chosen since; otherwise the current choice counts.
  const permissionMode = localExecutions?.[0]?.permissionMode ?? chosenMode();

  const { run } = launchRun(context, modelId, (model) => {
    // A missing machine or label becomes an empty string instead of being dropped, so both lists
    // keep the length and order of boundResources.
    const boundMachines = boundResources.map(({ machine = '' }) => machine);
    const boundNames = boundResources.map(({ label = '' }) => label);
    const facts = {
      ...{ boundTargets, boundMachines, boundNames, permissionMode, localExecutions },
      modelId: model.modelId,
      rememberedRunIds: found.map(({ sourceRunId }) => sourceRunId),
    };
    // The run and its opening on the machine share one transaction, as open needs the new run's id
    // and a failure there shouldn't leave the run stored alone. The history is split off because
    // only the opening messages use it.
    const { history, ...stored } = withAgentTransaction(() => {
      const created = storeRun(request, facts);
      machine?.open(created.run.id);
      return created;
    });
    const additionalPrompt = model.systemPrompt;
    const parts = { additionalPrompt, boundResources, memories, history, task, permissionMode };
    const messages = openingMessages(parts);
    // resumeRun hands launchRun just a run; the opening is what a new run has in addition.
    return { ...stored, opening: { messages, boundResources, enableReview } };
  });
  return startResult(run);
}

function startResult(run: AgentRunRow): AgentStartResult {
  return versioned({
    conversation: toAgentConversationDTO(agentStore().requireConversation(run.conversationId)),
    run: toAgentRunDTO(run),
  });
}

/**
 * Finds memories that may help with a task, which can do without them. Those from its own conversation are
 * left out, as they stand in the history.
 */
async function findMemories(
  { task: query, conversationId }: TaskRequest,
  terminalId: string,
): Promise<FoundAgentMemory[]> {
  // A new conversation has no id yet, so everything found counts. A memory whose run is no longer
  // stored is kept as well.
  const isNew = ({ sourceRunId }: FoundAgentMemory) =>
    !conversationId || agentStore().getRun(sourceRunId)?.conversationId !== conversationId;
  try {
    const found = await new DatabaseAgentMemoryStore().search({ query, terminalId, limit: MAX_MEMORIES });
    return found.filter(isNew);
  } catch (error) {
    // A failed search is logged and counts as no memories, so the task starts anyway.
    console.error('Agent 可选记忆检索未完成。', error);
    return [];
  }
}
