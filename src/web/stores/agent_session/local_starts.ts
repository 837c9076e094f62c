import type { Ref } from 'vue';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import type { AgentStartResult, AgentTask } from '../../../types/agent_contract';
import type { AgentLocalResourceRef, AgentResourceRef } from '../../../types/agent_resource';
import type { LocalContextChoice, LocalDirectoryIntent } from '../../../types/local_agent_session';
import { t } from '../../locales';
import { type AgentCalls, dataOf, isLost, refuse } from './calls';
import type { AgentState } from './state';

/**
 * Starts tasks on this machine. Each of their environments is made ready first, and no task is ever started
 * twice: a request without an answer is kept, and the same input sends exactly that request again. Until
 * then, nothing else may start here.
 */
export function useLocalStarts(
  state: AgentState,
  { attempt }: AgentCalls,
  permissionMode: Ref<AgentPermissionMode | undefined>,
) {
  const { agent, localAgent } = window;
  let unanswered: { fingerprint: string; task: AgentTask } | undefined;

  function showUnconfirmed(): void {
    const message = t('aiAgentPanel.localContext.requestUnconfirmed');
    state.error = { code: 'LOCAL_AGENT_RESULT_UNKNOWN', message };
  }

  const directoryOf = (target: AgentResourceRef): LocalDirectoryIntent =>
    state.localDirectories.get(agentResourceRefKey(target)) ?? { source: 'default' };
  const fingerprintOf = (task: AgentTask) =>
    JSON.stringify([task, permissionMode.value, task.requestedRefs?.map(directoryOf)]);

  /**
   * Whether a different request is still without an answer, which is then shown. The same request may be sent
   * again.
   */
  function isHeldUp(task: AgentTask): boolean {
    const isOther = unanswered !== undefined && unanswered.fingerprint !== fingerprintOf(task);
    if (isOther) showUnconfirmed();
    return isOther;
  }

  /** Starts a task. Gives undefined, and shows a message, when nobody knows whether it has started. */
  async function startLocally(
    task: AgentTask,
    targets: readonly AgentLocalResourceRef[],
    signal: AbortSignal,
  ): Promise<AgentStartResult | undefined> {
    const fingerprint = fingerprintOf(task);
    const preparations: string[] = [];
    const giveBack = () => {
      for (const requestId of preparations.splice(0))
        void attempt(async () => dataOf(await localAgent.cancelPreparation(requestId)));
    };
    signal.addEventListener('abort', giveBack);
    try {
      unanswered ??= {
        fingerprint,
        task: {
          ...task,
          requestId: crypto.randomUUID(),
          localContexts: await prepare(targets, preparations, signal),
        },
      };
      signal.removeEventListener('abort', giveBack);
      const answer = await agent.start(unanswered.task);
      if (isLost(answer)) {
        if (!signal.aborted) showUnconfirmed();
        return undefined;
      }
      unanswered = undefined;
      return dataOf(answer);
    } catch (failure) {
      giveBack();
      throw failure;
    }
  }

  async function prepare(
    targets: readonly AgentLocalResourceRef[],
    preparations: string[],
    signal: AbortSignal,
  ): Promise<LocalContextChoice[]> {
    const contexts: LocalContextChoice[] = [];
    state.preparingLocalContext = true;
    try {
      for (const target of targets) {
        const requestId = crypto.randomUUID();
        preparations.push(requestId);
        const directory = directoryOf(target);
        const context = dataOf(await localAgent.prepareContext({ requestId, target, directory }));
        signal.throwIfAborted();
        const isMeant = agentResourceRefKey(context.target) === agentResourceRefKey(target);
        if (context.schemaVersion !== 1 || !isMeant) refuse('LOCAL_AGENT_CONTEXT_MISMATCH');
        contexts.push({ target, contextId: context.contextId });
      }
      return contexts;
    } finally {
      state.preparingLocalContext = false;
    }
  }

  return { isHeldUp, startLocally };
}
