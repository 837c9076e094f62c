import { computed, watch } from 'vue';
import { useAgentSession } from '../stores/agent_session/agent_session';
import { useFtpStore } from '../stores/ftp';
import { useTerminalStore } from '../stores/terminal';
import { useActiveConnection } from './use_active_connection';

/**
 * Chooses the machine for the first task of a conversation: the connection on screen, until the person
 * chooses for themselves or writes the task. A written task keeps its machine, whatever they look at before they
 * send it. If they have chosen none at all, that holds until they open or look at another connection. Later
 * tasks of the conversation keep its machines, too.
 */
export function useConnectionFollowing() {
  const session = useAgentSession();
  const { state } = session;
  const terminal = useTerminalStore();
  const ftp = useFtpStore();
  const { activeConnection, isLocalWorkspace } = useActiveConnection();
  /** The conversation has no task yet. A task that is being sent has its machines already. */
  const isNew = computed(() => !state.activeConversationId && !state.submitting);
  const isWritten = computed(() => isNew.value && session.draft.trim() !== '');

  watch(
    () => activeConnection.value?.key,
    (key) => {
      if (!key || key === state.workedOnKey) return;
      state.workedOnKey = key;
      followAgain();
    },
    { immediate: true },
  );
  watch(
    () => [terminal.serverConnectionActivation, ftp.ftpConnectionActivation],
    (activations, before) => {
      if (activations.some(({ id }, at) => id && activations[at] !== before[at])) followAgain();
    },
  );

  function followAgain(): void {
    if (!isNew.value || isWritten.value) return;
    if (state.resourceSelectionSource === 'cleared') state.resourceSelectionSource = 'auto';
  }

  watch(
    [() => state.resourceSelectionSource, isNew, isWritten, isLocalWorkspace, activeConnection],
    ([source]) => {
      if (source !== 'auto' || !isNew.value) return;
      if (isWritten.value && state.requestedRefs.length > 0) return;
      if (isLocalWorkspace.value || activeConnection.value) selectConnected();
    },
    { immediate: true },
  );

  // The conversation that was open before may have been deleted or archived.
  watch(
    () => state.activeConversationId,
    (id) => {
      if (!id) beginAnew();
    },
  );

  // The person may look at another conversation before they send the task.
  watch(
    [isWritten, () => state.requestedRefs, () => state.resourceSelectionSource],
    ([written, refs, source]) => {
      if (written) state.writtenFor = { refs, source };
    },
  );

  function selectConnected(): void {
    const { resource } = activeConnection.value ?? {};
    if (isLocalWorkspace.value)
      session.selectResources(state.requestedRefs.filter(({ kind }) => kind === 'local'));
    else session.selectResources(resource ? [resource] : []);
  }

  /**
   * Chooses machines anew for a new conversation, instead of keeping those of an earlier one. A task that is written
   * there already has its own.
   */
  function beginAnew(): void {
    const { refs, source } = (isWritten.value && state.writtenFor) || { source: 'auto' as const };
    state.resourceSelectionSource = source;
    if (refs) session.selectResources(refs);
    else selectConnected();
  }

  return { beginAnew };
}
