import { promiseTimeout, until } from '@vueuse/core';
import dayjs from 'dayjs';
import { computed, type Ref } from 'vue';
import type { AgentGrantScope } from '../../../rules/agent_permissions';
import { agentResourceRefKey } from '../../../rules/agent_resources';
import type { AgentPermissionMode } from '../../../rules/permission_modes';
import type {
  AgentApprovalDTO,
  AgentRunDTO,
  AgentStartResult,
  AgentTask,
} from '../../../types/agent_contract';
import type { AgentLocalResourceRef, AgentResourceRef } from '../../../types/agent_resource';
import type { ServiceResult } from '../../../types/service_result';
import { t } from '../../locales';
import type { ActiveConversation } from './active_conversation';
import { type AgentCalls, dataOf, isLost, read } from './calls';
import { useLocalStarts } from './local_starts';
import { isBlocking } from './run_phase';
import type { AgentRuns } from './runs';
import type { AgentState } from './state';

/** How long a start may take to be stored after a broken connection is open again. */
const STORED_WITHIN_MS = 2000;
/** What runs for a task may need this long to clean up after itself. */
const STOPPED_WITHIN_MS = 20_000;

interface Parts {
  calls: AgentCalls;
  runs: AgentRuns;
  active: ActiveConversation;
  /** The permission mode of new tasks. */
  permissionMode: Ref<AgentPermissionMode | undefined>;
  /**
   * The settings for the next task; undefined while there is no model for it, or a setting is being changed.
   */
  choices: () => Pick<AgentTask, 'modelId' | 'platformCapabilities'> | undefined;
  /** Adds a conversation to the list, and shows it if `isShown`. */
  showStarted: (started: AgentStartResult, isShown: boolean) => void;
}

/** Starts, stops and continues tasks of the active conversation, and decides on what they ask for. */
export function useAgentTasks(
  state: AgentState,
  { calls, runs, active, permissionMode, choices, showStarted }: Parts,
) {
  const { agent } = window;
  const { isHeldUp, startLocally } = useLocalStarts(state, calls, permissionMode);
  /**
   * Belongs to the task that is being started. Once aborted, that start changes nothing on screen any more.
   */
  let start = new AbortController();

  /** Whether a task could start now, whatever its text. */
  const canStart = computed(
    () =>
      !state.submitting &&
      !state.loadingConversationId &&
      !state.revokingLocalExecutions &&
      !active.isActive.value &&
      !active.viewingArchived.value &&
      choices() !== undefined,
  );

  /**
   * Starts a task. True if its conversation is still on screen then. The draft that it was sent from is
   * emptied.
   */
  async function startTask(text: string): Promise<boolean> {
    const message = text.trim();
    if (!message || !canStart.value) return false;
    const { activeConversationId: conversationId, requestedRefs } = state;
    const task: AgentTask = {
      message,
      ...(conversationId && { conversationId }),
      requestedRefs,
      enableReview: true,
      ...choices(),
    };
    if (isHeldUp(task)) return false;
    const targets = requestedRefs.filter(isLocal);
    const draft = state.drafts.get(conversationId);
    const sent = draft?.trim() === message ? draft : undefined;
    start = new AbortController();
    const { signal } = start;
    state.submitting = true;
    state.error = undefined;
    const work = () => (targets.length > 0 ? startLocally(task, targets, signal) : startRemotely(task));
    const started = await calls.attempt(work, { isLocal: targets.length > 0, signal });
    state.submitting = false;
    if (!started) return false;
    takeDraft(sent, conversationId, signal.aborted ? conversationId : started.conversation.id);
    showStarted(started, !signal.aborted);
    void runs.loadRun(started.run.id);
    return !signal.aborted;
  }

  /** Moves what was typed since into the new conversation, unless the person has turned away from it. */
  function takeDraft(sent: string | undefined, from: string, to: string): void {
    const draft = state.drafts.get(from);
    state.drafts.delete(from);
    // An impatient person may have added blanks only, which would send the same task again.
    if (draft && draft.trim() !== sent?.trim()) state.drafts.set(to, draft);
  }

  async function startRemotely(task: AgentTask): Promise<AgentStartResult | undefined> {
    const sentAt = dayjs().format('YYYY-MM-DD HH:mm:ss');
    const known = new Set(state.runsById.keys());
    const answer = await agent.start(task);
    if (!isLost(answer)) return dataOf(answer);
    const started = await findStarted(({ id, createdAt }) => !known.has(id) && createdAt >= sentAt);
    if (!started) state.error = { message: t('errors.LOCAL_INTERNAL_ERROR') };
    return started;
  }

  /** Looks for a task whose start got no answer. It may run all the same, and must not be sent twice. */
  async function findStarted(isSent: (run: AgentRunDTO) => boolean): Promise<AgentStartResult | undefined> {
    const look = async () => dataOf(await read(() => agent.list(10))).items.find(isSent);
    let run = await look();
    if (!run) {
      await promiseTimeout(STORED_WITHIN_MS);
      run = await look();
    }
    if (!run) return undefined;
    const { contractVersion, conversationId: id } = run;
    return { contractVersion, run, conversation: dataOf(await read(() => agent.conversation(id))) };
  }

  /** Lets a task that was sent go on, without showing itself when it has started. */
  function detachStart(): void {
    start.abort();
  }

  /** Gives up a task that is still being prepared, so that it never starts. */
  function cancelPendingPreparation(): void {
    if (state.preparingLocalContext) detachStart();
  }

  async function stopActiveRun(): Promise<void> {
    const run = active.activeBlockingRun.value ?? active.activeRun.value;
    if (!run || !active.isActive.value) return;
    const stop = async () => {
      await settle(run.id, agent.stop(run.id));
      const isOver = (one?: AgentRunDTO) => !one || !isBlocking(one);
      await until(() => state.runsById.get(run.id)).toMatch(isOver, { timeout: STOPPED_WITHIN_MS });
    };
    await calls.attemptOnce('stoppingRunId', run.id, stop, { isLocal: run.boundTargets.some(isLocal) });
  }

  /** Continues a conversation after a run that didn't finish, with the model that is chosen now. */
  async function goOn({ localExecutions }: AgentRunDTO): Promise<void> {
    for (const { target, initialCwd: path } of localExecutions ?? []) {
      const key = agentResourceRefKey(target);
      if (!state.localDirectories.has(key)) state.localDirectories.set(key, { source: 'explicit', path });
    }
    await startTask(t('aiAgentPanel.goOnTask'));
  }

  /** Waits for a call and then shows its run as it is now, even if the call failed. */
  async function settle(runId: string, call: Promise<ServiceResult>): Promise<void> {
    const answer = await call;
    const reloading = runs.reloadRun(runId);
    dataOf(answer);
    await reloading;
  }

  /**
   * Takes back all permissions to work on this machine, which ends what the agent does there. True when that
   * worked.
   */
  async function revokeLocalExecutions(): Promise<boolean> {
    if (state.revokingLocalExecutions) return false;
    state.revokingLocalExecutions = true;
    state.error = undefined;
    detachStart();
    const revoke = async () => {
      const { affectedRunIds } = dataOf(await window.localAgent.revokeExecutions());
      await Promise.all(affectedRunIds.map((runId) => runs.reloadRun(runId)));
      return true;
    };
    const isRevoked = await calls.attempt(revoke, { isLocal: true });
    state.revokingLocalExecutions = false;
    return isRevoked === true;
  }

  async function decideApproval(
    { id, runId, toolCallId }: AgentApprovalDTO,
    approved: boolean,
    scope: AgentGrantScope = 'once',
  ): Promise<void> {
    const options = approved ? [{ scope }] : [];
    await calls.attemptOnce('decidingApprovalId', id, () =>
      settle(runId, agent.approve(runId, toolCallId, approved, ...options)),
    );
  }

  return {
    canStart,
    startTask,
    detachStart,
    cancelPendingPreparation,
    stopActiveRun,
    goOn,
    revokeLocalExecutions,
    decideApproval,
  };
}

const isLocal = (ref: AgentResourceRef): ref is AgentLocalResourceRef => ref.kind === 'local';
