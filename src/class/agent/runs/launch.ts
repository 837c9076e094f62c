import { tellFailure } from '../../../common/tell_failure';
import type { AgentMessage } from '../../../types/agent_message';
import type { BoundAgentResourceSnapshot } from '../../../types/agent_resource';
import type { LocalIpcContext } from '../../../types/local_ipc_context';
import { assertLocalIpcContext } from '../../page_document/caller';
import { AgentRuntime } from '../loop/agent_runtime';
import { DatabaseAgentPolicyEngine } from '../loop/calls/policy_engine';
import { AgentLLMClientFactory, type AgentModelSelection } from '../loop/model_choice';
import { LLMAgentPlanner } from '../loop/planner';
import { LLMAgentReviewer } from '../loop/reviewer';
import { parseStoredAgentResourceRefs } from '../policy/resource_refs';
import { agentStore } from '../records/agent_store';
import { DatabaseAgentArtifactStore } from '../records/artifacts';
import type { AgentRunRow } from '../records/event_store';
import { DatabaseAgentMemoryStore } from '../records/memory/store';
import { createCurrentAgentExecutionRouter } from '../resources/router';
import { createBuiltinAgentTools } from '../tools/catalogue';
import { localExecutionPort } from './local_port';
import { agentRuns } from './runs';

/** What only the first launch of a run brings along. */
interface RunOpening {
  messages: AgentMessage[];
  boundResources: BoundAgentResourceSnapshot[];
  enableReview: boolean;
}

/**
 * Has a run carried out in the background for the document. `prepare` brings the run to where it can go on.
 * It never waits for anything, so that what it has checked still holds when the run begins.
 */
export function launchRun<T extends { run: AgentRunRow; opening?: RunOpening }>(
  context: LocalIpcContext,
  modelId: string,
  prepare: (model: AgentModelSelection) => T,
  goesOn = false,
): T {
  assertLocalIpcContext(context);
  const model = new AgentLLMClientFactory().create(modelId, goesOn);
  try {
    const prepared = prepare(model);
    const { run, opening } = prepared;
    agentRuns().launch(run.id, context, (signal) => carryOut(context, run.id, model, opening, signal));
    return prepared;
  } catch (error) {
    void model.close();
    throw error;
  }
}

async function carryOut(
  context: LocalIpcContext,
  runId: string,
  model: AgentModelSelection,
  opening: RunOpening | undefined,
  signal: AbortSignal,
): Promise<void> {
  const store = agentStore();
  const { client, close, modelId, systemPrompt, ...settings } = model;
  try {
    if (opening) store.publishCreated(runId);
    const run = store.requireRun(runId);
    const isOtherModel = run.modelId !== modelId;
    if (isOtherModel) store.changeModel(runId, modelId);
    client.hasAnswered = run.iterations > 0;
    client.onWaiting = (waiting) => store.note(runId, 'model_waiting', waiting ?? {});
    const runtime = new AgentRuntime({
      llm: client,
      tools: createBuiltinAgentTools(),
      policy: new DatabaseAgentPolicyEngine(),
      store,
      executionRouter: createCurrentAgentExecutionRouter(),
      limits: { maxIterations: run.maxIterations },
      artifactWriter: new DatabaseAgentArtifactStore(),
      planner: new LLMAgentPlanner(client),
      reviewer: new LLMAgentReviewer(client),
    });
    const transientCheckpoints = agentRuns().checkpoints;
    const localExecution = run.localExecutions ? localExecutionPort(context, runId) : undefined;
    const request = {
      ...{ run, messages: [], ...settings, ...opening, signal, transientCheckpoints, isOtherModel },
      ...(localExecution && { localExecution }),
    };
    const outcome = await runtime.run(request);
    if (outcome.status === 'completed' && outcome.content) await rememberRun(run, outcome.content);
  } finally {
    // Nothing waits for this: the person may answer the run's question at once, and the run must be free by
    // then.
    void model.close();
  }
}

/** Remembers what a run did on a single host, which may help a later task there. */
async function rememberRun(run: AgentRunRow, answer: string): Promise<void> {
  const [target, ...others] = parseStoredAgentResourceRefs(run.boundTargets, run.terminalId);
  if (target?.kind !== 'terminal' || others.length > 0) return;
  const store = agentStore();
  try {
    const episode = { ...run, terminalId: target.connectionId };
    const memory = await new DatabaseAgentMemoryStore().recordEpisode(episode, answer);
    if (!memory) return;
    const { id: memoryId, kind, scope } = memory;
    store.append(run.id, 'memory_recorded', 'completed', { memoryId, kind, scope });
  } catch (error) {
    store.append(run.id, 'memory_recording_failed', 'completed', { error: tellFailure(error) });
  }
}
