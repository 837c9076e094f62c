import { watch } from 'vue';
import { useAgentSession } from '../stores/agent_session/agent_session';
import { useFtpStore } from '../stores/ftp';
import { useTerminalStore } from '../stores/terminal';
import { useActiveConnection } from './use_active_connection';

/**
 * Until the person chooses for themselves, the next task acts on the connection on screen. Who has chosen nothing
 * at all is left alone as long as they stay on that connection and don't open it anew.
 */
export function useConnectionFollowing() {
  const session = useAgentSession();
  const { state } = session;
  const terminal = useTerminalStore();
  const ftp = useFtpStore();
  const { activeConnection, isLocalWorkspace } = useActiveConnection();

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
    if (state.resourceSelectionSource === 'cleared') state.resourceSelectionSource = 'auto';
  }

  watch(
    [() => state.resourceSelectionSource, () => session.isActive, isLocalWorkspace, activeConnection],
    ([source, isActive]) => {
      if (source !== 'auto' || isActive) return;
      if (isLocalWorkspace.value || activeConnection.value) selectConnected();
    },
    { immediate: true },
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
