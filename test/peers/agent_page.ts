/**
 * The page's side of the agent without a window: its session talks to the real services in this process, whose model
 * a test scripts. Every call and event can be held back, lost or repeated on its way.
 */
import { createPinia, disposePinia, setActivePinia } from 'pinia';
import { vi } from 'vitest';
import { EVENT_BRIDGES } from '../../src/bridge/events';
import { agentStore } from '../../src/class/agent/records/agent_store';
import { toAgentConversationDTO, toAgentRunDTO } from '../../src/class/agent/records/page_records';
import { storeRun } from '../../src/class/agent/runs/new_run';
import { agentRuns } from '../../src/class/agent/runs/runs';
import { parseTaskRequest } from '../../src/class/agent/runs/task_request';
import { addHost, deleteHost } from '../../src/class/hosts/hosts';
import { common } from '../../src/common/common';
import { ClosingTalk } from '../../src/core/closing_talk';
import type { AgentTerminalStatus } from '../../src/rules/agent_run_states';
import { Agent } from '../../src/services/agent';
import { AiProvider } from '../../src/services/ai';
import { Settings } from '../../src/services/settings';
import type { AgentEventDTO, AgentStartResult } from '../../src/types/agent_contract';
import type { ServiceResult } from '../../src/types/service_result';
import { useAgentSession } from '../../src/web/stores/agent_session/agent_session';
import { useSettingsStore } from '../../src/web/stores/settings';
import { openHandles } from './handles';
import { ModelService } from './model_service';
import { PageDocument } from './page_document';

export type Answer = ServiceResult<unknown>;
/**
 * Stands in the way of one operation. It may call `carryOut` late, twice or not at all, and what
 * it returns is what the page gets. The `never[]` lets a test declare parameters of whatever types
 * the operation has.
 */
type Detour = (carryOut: () => Promise<Answer>, ...args: never[]) => Answer | Promise<Answer>;

/** The address of its model stands in a provider that is in use. */
export async function openAgentPage() {
  const handles = openHandles();
  const document = new PageDocument(handles.userData);
  const model = new ModelService();
  const listeners = new Map<string, ((payload: unknown) => void)[]>();
  /** By "agent.start" and the like. */
  const detours = new Map<string, Detour>();
  // Noted when the page asks, before any detour, so calls that are held back or lost are listed
  // too. The owner that `agent` operations get in addition isn't among the arguments.
  const calls: [operation: string, ...args: unknown[]][] = [];
  const wire = {
    calls,
    detours,
    /** What the page hears when there is an event. */
    deliver: (event: AgentEventDTO): AgentEventDTO[] => [event],
    // Each listener gets a copy of its own, as nothing is shared between a page and another
    // process. This goes past `deliver`, so a test can use it to send an event that it has held
    // back.
    tell(channel: string, payload: unknown): void {
      for (const listener of listeners.get(channel) ?? []) listener(structuredClone(payload));
    },
  };
  const [window] = document.shell.windows;
  if (!window) throw new Error('The page has no window.');
  // Takes the place of the window's own sending. Only the `agent` channel passes through
  // `deliver`, which is looked up for each event and can therefore be replaced midway: `[]` loses
  // the event, `[event, event]` repeats it.
  window.contents.send = (channel, payload) => {
    const heard = channel === 'agent' ? wire.deliver(payload as AgentEventDTO) : [payload];
    for (const one of heard) wire.tell(channel, one);
  };

  // Whatever property is read becomes a function, even one that `operations` lacks. Calling such a
  // one rejects unless a detour answers, which goes for all of `localAgent`.
  const service = (name: string, operations: object = {}, context: unknown[] = []) =>
    new Proxy(operations, {
      get:
        (_, operation) =>
        async (...given: unknown[]) => {
          const call = `${name}.${String(operation)}`;
          const args = structuredClone(given);
          calls.push([call, ...args]);
          const carryOut = async (): Promise<Answer> =>
            structuredClone(
              await Reflect.get(operations, operation).apply(operations, [...context, ...args]),
            );
          // An answer of undefined or null counts as none, and the operation is carried out. A
          // detour that has called `carryOut` must therefore return its answer, or the operation
          // happens twice.
          return (await detours.get(call)?.(carryOut, ...(args as never[]))) ?? carryOut();
        },
    });
  // Adding and removing both put a new array in the map, so a listener that leaves while `tell` is
  // going through the old one makes it skip nobody.
  const bridge = (channel: string) => ({
    on: (listener: (payload: unknown) => void) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return () =>
        listeners.set(
          channel,
          (listeners.get(channel) ?? []).filter((one) => one !== listener),
        );
    },
  });
  const storage = new Map<string, string>();
  // Has to come before the stub of `window`, which picks up this global. The map outlives `open`,
  // so a reloaded page finds what it stored earlier.
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  });
  vi.stubGlobal(
    'window',
    Object.assign(new EventTarget(), {
      localStorage,
      agent: service('agent', Agent, [document.owner]),
      aiProvider: service('aiProvider', AiProvider),
      settings: service('settings', Settings),
      localAgent: service('localAgent'),
      ...Object.fromEntries(Object.entries(EVENT_BRIDGES).map(([name, channel]) => [name, bridge(channel)])),
    }),
  );

  common.windowControl = new ClosingTalk(document.shell);
  // Isn't made active. It gives the first `open`, or a `close` without one, something to dispose
  // of.
  let stores = createPinia();
  // The model has to listen before the provider is saved, since its port is part of the address.
  const provider = await AiProvider.add({
    ...{ name: 'Scripted', vendor: 'anthropic', source: 'relay', relayTemplateId: 'manual-relay' },
    ...{ apiKey: 'key', enabled: 1, baseUrl: `http://127.0.0.1:${await model.listen()}` },
  });
  if (!provider.ok) throw new Error(provider.error);
  await AiProvider.modelSelect(provider.data.id, [{ model: 'claude-opus-4-5' }]);

  return {
    wire,
    model,
    store: agentStore(),
    /** As an earlier start of the program has left it. */
    storeRun(task: string, conversationId = '', end?: AgentTerminalStatus): AgentStartResult {
      // Writes the records directly, past the wire, so nothing is added to `calls`. Without `end`
      // the run is left unfinished.
      const request = parseTaskRequest({ message: task, conversationId });
      const facts = { boundTargets: [], permissionMode: 'confirm' as const, modelId: '' };
      const { run, conversation } = storeRun(request, facts);
      if (end) agentStore().finish(run.id, end, `${task}: done`);
      return {
        contractVersion: 2,
        run: toAgentRunDTO(run),
        conversation: toAgentConversationDTO(conversation),
      };
    },
    hosts: { add: addHost, delete: deleteHost },
    /** As after a reload of the page. */
    async open() {
      // Listeners of the page before would otherwise go on hearing events beside the new ones.
      // Detours, noted calls and stored records stay.
      listeners.clear();
      disposePinia(stores);
      stores = createPinia();
      // The stores used below belong to whichever Pinia is active, so this must come before them.
      setActivePinia(stores);
      await useSettingsStore().reload();
      const session = useAgentSession();
      await session.bootstrap();
      return session;
    },
    async close() {
      disposePinia(stores);
      const runs = agentRuns();
      for (const id of runs.live) runs.stop(id, 'The test is over.');
      // Runs that were told to stop may still be at work. They are waited for while the document,
      // the model and the handles are open, and those close afterwards.
      await runs.settled(runs.live);
      common.windowControl = null;
      document.close();
      model.close();
      handles.close();
      vi.unstubAllGlobals();
    },
  };
}
export type AgentPage = Awaited<ReturnType<typeof openAgentPage>>;
