/** Runs of the agent with a scripted model, real records and the tools that a test gives it. */
import { AgentRuntime } from '../../src/class/agent/loop/agent_runtime';
import { DatabaseAgentPolicyEngine } from '../../src/class/agent/loop/calls/policy_engine';
import { ExactCheckpoints } from '../../src/class/agent/loop/exact_checkpoints';
import { AdapterLLMClient } from '../../src/class/agent/loop/model_client';
import type { AgentRunRequest } from '../../src/class/agent/loop/run_request';
import type { AgentRuntimeDependencies } from '../../src/class/agent/loop/runtime_dependencies';
import { DatabaseAgentArtifactStore } from '../../src/class/agent/records/artifacts';
import { AgentEventStore, type NewAgentRun } from '../../src/class/agent/records/event_store';
import type { AgentResourceRouter } from '../../src/class/agent/resources/operations';
import { AgentToolRegistry } from '../../src/class/agent/tools/registry';
import type { AgentTool } from '../../src/class/agent/tools/tool';
import type { AgentProviderConfig } from '../../src/class/ai/protocols/adapter';
import { createAgentProtocolAdapter } from '../../src/class/ai/protocols/agent_adapters';
import { requireHandle } from '../../src/common/common';
import type { AgentResourceRef, BoundAgentResourceSnapshot } from '../../src/types/agent_resource';
import { openScriptedProvider } from './scripted_provider';

/** Two saved hosts. */
export const WEB: AgentResourceRef = { kind: 'terminal', connectionId: 'web' };
export const MAIL: AgentResourceRef = { kind: 'terminal', connectionId: 'mail' };

/**
 * Whatever isn't `local` is described as a remote Linux terminal. Both kinds get the same two
 * capabilities, so a tool that needs another one finds it missing here.
 */
export const snapshotOf = (ref: AgentResourceRef): BoundAgentResourceSnapshot => ({
  ref,
  capabilities: ['command.exec', 'file.read'],
  ...(ref.kind === 'local'
    ? {
        ...{ providerId: 'local-environment', executorIds: ['local-native'] },
        ...{ availability: 'ready', unavailableCode: null },
      }
    : { providerId: 'remote-linux-terminal', executorIds: ['remote-linux-ssh'] }),
});

/** One that only reads, unless the test says otherwise. */
export function tool(
  name: string,
  execute: AgentTool['execute'],
  fields: Partial<AgentTool> = {},
): AgentTool {
  // Declares no properties, which in JSON Schema doesn't forbid them: a scripted call may still
  // bring arguments such as `command`.
  const definition = { name, description: name, parameters: { type: 'object', properties: {} } };
  // `fields` comes last and wins, so `{ risk: 'write' }` turns the reading tool into a writing
  // one. A `definition` given there replaces the whole of it, name included.
  return { definition, paths: {}, version: '1.0.0', risk: 'read', timeoutMs: 10_000, execute, ...fields };
}

export type AgentRuns = Awaited<ReturnType<typeof openAgentRuns>>;

export async function openAgentRuns(vendor = 'openai') {
  const { config, service, close } = await openScriptedProvider();
  const { script, questions } = service;
  // The vendor given by the test replaces the one in the provider's config before the protocol
  // adapter is made from it.
  return { ...agentRuns({ ...config, vendor }), script, questions, close };
}

/** For a program that has opened the handles itself. */
export function agentRuns(provider: AgentProviderConfig, onEvent?: () => void) {
  const store = new AgentEventStore(onEvent);
  const tools = new AgentToolRegistry();
  /** Ends the work on this machine. */
  const session = new AbortController();
  // Made once and shared by all launches, so a later launch of a run has the same checkpoints as
  // the one before. They follow the signal of `session`, not that of a single launch.
  const checkpoints = new ExactCheckpoints(() => session.signal);
  // Accepts all resources as current and has nothing to end. The cast hides that other methods are
  // absent: a tool that calls one gets a TypeError.
  const executionRouter = {
    assertCurrentResources: () => {},
    endCall: async () => {},
  } as Partial<AgentResourceRouter> as AgentResourceRouter;
  // The policy and the runtime work on the same store that is returned to the test, so approvals
  // decided there concern the same records.
  const dependencies: AgentRuntimeDependencies = {
    llm: new AdapterLLMClient(createAgentProtocolAdapter(provider)),
    tools,
    policy: new DatabaseAgentPolicyEngine(store),
    store,
    executionRouter,
    artifactWriter: new DatabaseAgentArtifactStore(),
  };

  return {
    ...{ store, tools, checkpoints, dependencies, session },
    /** As if the person had chosen the mode for it. */
    start(run: Partial<NewAgentRun> = {}): string {
      // The setting is shared by the whole program, so starting a second run in another mode
      // changes it for the first as well. Without a mode it goes back to `confirm`.
      requireHandle('store').set('app.agent.permissionMode', run.permissionMode ?? 'confirm');
      return store.createRun({ conversationId: 'talk', task: 'look', boundTargets: [WEB], ...run }).id;
    },
    /** As the service does at a start, and also after a decision or a crash. */
    launch(
      runId: string,
      changes: Partial<AgentRunRequest> = {},
      others: Partial<AgentRuntimeDependencies> = {},
    ) {
      // Read anew at each launch, because its state decides what the runtime is given.
      const run = store.requireRun(runId);
      const targets: AgentResourceRef[] = JSON.parse(run.boundTargets);
      // Only the first launch brings the task and the resources. After `start()` that is one
      // message with `look` and the snapshot of WEB. Once the run has left `created`, the messages
      // are empty and `boundResources` is absent, so the runtime has to go on from what was kept.
      const isNew = run.state === 'created';
      // `others` replaces dependencies for this launch alone. `changes` is spread last below and
      // can override any part of the request, the signal included.
      return new AgentRuntime({ ...dependencies, ...others }).run({
        run,
        messages: isNew ? [{ role: 'user', content: `用户任务：${run.task}` }] : [],
        ...(isNew && { boundResources: targets.map(snapshotOf) }),
        ...{ model: 'scripted-model', temperature: 0.7, topP: 1, reasoningEffort: 'medium' },
        ...{ maxOutputTokens: 0, contextWindow: 0 },
        signal: new AbortController().signal,
        transientCheckpoints: checkpoints,
        ...changes,
      });
    },
    // Payloads are stored as JSON text. They are parsed, and fields other than these three
    // dropped, so that a test can compare whole events.
    events: (runId: string) =>
      store
        .listEvents(runId)
        .map(({ type, state, payload }) => ({ type, state, payload: JSON.parse(payload) })),
  };
}
