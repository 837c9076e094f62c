import { computed, watch } from 'vue';
import { useAgentSession } from '../stores/agent_session/agent_session';
import { useFtpStore } from '../stores/ftp';
import { useTerminalStore } from '../stores/terminal';
import { useActiveConnection } from './use_active_connection';

/**
 * Until the person chooses for themselves, the first task of a conversation acts on the connection on screen. Who has
 * chosen nothing at all is left alone as long as they stay on that connection and don't open it anew. What follows in
 * the conversation is about the machines that it began with, whatever is looked at meanwhile.
 */
export function useConnectionFollowing() {
  const session = useAgentSession();
  const { state } = session;
  const terminal = useTerminalStore();
  const ftp = useFtpStore();
  const { activeConnection, isLocalWorkspace } = useActiveConnection();
  /** A task on its way has its machines already. */
  const isNew = computed(() => !state.activeConversationId && !state.submitting);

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
    if (isNew.value && state.resourceSelectionSource === 'cleared') state.resourceSelectionSource = 'auto';
  }

  watch(
    [() => state.resourceSelectionSource, isNew, isLocalWorkspace, activeConnection],
    ([source]) => {
      if (source !== 'auto' || !isNew.value) return;
      if (isLocalWorkspace.value || activeConnection.value) selectConnected();
    },
    { immediate: true },
  );

  // The one before may have been deleted or put away.
  watch(
    () => state.activeConversationId,
    (id) => {
      if (!id) beginAnew();
    },
  );

  function selectConnected(): void {
    const { resource } = activeConnection.value ?? {};
    if (isLocalWorkspace.value)
      session.selectResources(state.requestedRefs.filter(({ kind }) => kind === 'local'));
    else session.selectResources(resource ? [resource] : []);
  }

  /** A new conversation acts on no machine that was chosen for an earlier one. */
  function beginAnew(): void {
    state.resourceSelectionSource = 'auto';
    selectConnected();
  }

  return { beginAnew };
}
