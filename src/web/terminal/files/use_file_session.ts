import { until } from '@vueuse/core';
import { computed, onMounted, onUnmounted, ref } from 'vue';
import {
  SSH_AUTH_FAILED_LEVEL,
  SSH_KEY_LOCKED,
  type SshStatus,
  type SshStatusEvent,
  sshStatus,
} from '../../../types/ssh_event';
import { refreshWorkspaceHistory } from '../../files/transfers/remote_transfers';
import { t } from '../../locales';
import { isServerClosing } from '../../open_parts';
import {
  bringBackOthers,
  leaveReconnectGroup,
  noteLost,
  type ReconnectableConnection,
  reportRefusedLogin,
} from '../../reconnect_groups';
import { currentAccess } from '../../stores/saved/host_access';
import { useTerminalStore } from '../../stores/terminal';
import { closeOnServer } from '../close_guard';
import { holdsTerminals, tabStatus } from '../tab_status';

/** Connects a file pane to its server, and opens a new session when the last one is lost. */
export function useFileSession(serverKey: string, tabId: string) {
  const store = useTerminalStore();
  const id = ref('');
  const isLost = ref(false);
  const isSilent = ref(false);
  /** Why there is no connection; empty when the person has closed it here. */
  const reason = ref('');
  const hasBeenOpen = ref(false);
  /** The id of the session that is open or being opened. */
  let current = '';
  let attempt: Promise<void> | undefined;
  let isGone = false;
  /**
   * The last event of each session that was heard of during an attempt. One of them may belong to the new
   * session, whose id comes only with the answer.
   */
  const early = new Map<string, SshStatusEvent>();

  const findTab = () => store.findServer(serverKey)?.tabList.find((one) => one.id === tabId);

  function showStatus(status: SshStatus): void {
    const tab = findTab();
    if (tab) tab.status = status;
  }

  /** True when a lost terminal in the same tab shows the reason already, so that it isn't repeated here. */
  function isToldByTerminals(): boolean {
    const tab = findTab();
    return tab !== undefined && holdsTerminals(tab) && tabStatus(tab) === 2;
  }

  function lose(status: SshStatus, why = ''): void {
    reason.value = why.trim();
    current = '';
    id.value = '';
    isLost.value = true;
    isSilent.value = false;
    showStatus(status);
  }

  function receive(event: SshStatusEvent): void {
    const { termId, status, level, message } = event;
    if (termId !== current) {
      if (attempt) early.set(termId, event);
    } else if (status === sshStatus.SILENT) {
      isSilent.value = true;
      showStatus(status);
      // The group brings this connection back when the person reconnects the terminal.
      noteLost(member);
    } else if (status === sshStatus.CONNECTED) {
      if (isSilent.value) leaveReconnectGroup(member);
      isSilent.value = false;
      id.value = current;
      hasBeenOpen.value = true;
      showStatus(status);
      // Transfers that need a connection can be resumed from now on, so their list is read again.
      refreshWorkspaceHistory(serverKey);
    } else if (status !== sshStatus.CONNECTING) {
      lose(status, message);
      if (level === SSH_AUTH_FAILED_LEVEL)
        reportRefusedLogin(member, { reason: message, isKeyLocked: false });
      else noteLost(member);
    }
  }

  async function open(): Promise<void> {
    const server = store.findServer(serverKey);
    if (!server || isGone) return;
    isLost.value = false;
    showStatus(sshStatus.CONNECTING);
    const answer = await window.sftp.connection(await currentAccess(server), serverKey);
    if (isGone) {
      if (answer.ok) void window.sftp.disconnect(answer.data);
      return;
    }
    if (!answer.ok) {
      lose(sshStatus.ERROR, answer.error);
      if (answer.code === SSH_KEY_LOCKED)
        reportRefusedLogin(member, { reason: answer.error, isKeyLocked: true });
      else noteLost(member);
      return;
    }
    current = answer.data;
    const event = early.get(current);
    if (event) receive(event);
  }

  /** Opens a session, or joins the attempt that is under way. */
  function connect(): Promise<void> {
    attempt ??= open().finally(() => {
      attempt = undefined;
      early.clear();
    });
    return attempt;
  }

  /** True once the session has ended. The main process sends no event for an end that the page asked for. */
  async function disconnect(): Promise<boolean> {
    await attempt;
    const closing = current;
    if (!closing) return true;
    const { ok } = await window.sftp.disconnect(closing);
    if (ok && !isGone && closing === current) lose(sshStatus.DISCONNECTED);
    return ok;
  }

  /** Opens a new session, after asking about transfers that would end with the old one. */
  async function reconnect(): Promise<void> {
    const scope = { resourceKey: serverKey, tabIds: [tabId] };
    // Only one part of a server closes at a time, and the files of other tabs may be reconnecting, too.
    while (isServerClosing(serverKey)) await until(() => isServerClosing(serverKey)).toBe(false);
    if (isGone || !(await closeOnServer(scope, 'reconnect'))) return;
    bringBackOthers(member);
    await connect();
  }

  const member: ReconnectableConnection = { serverKey, tabId, reconnect };
  const stopListening = window.sftp_callbacks.on(receive);
  onMounted(connect);

  onUnmounted(() => {
    isGone = true;
    stopListening();
    leaveReconnectGroup(member);
    if (current) void window.sftp.disconnect(current);
  });

  return {
    /** The session's id; empty while there is none. */
    id,
    loss: computed(() =>
      isLost.value
        ? {
            reason:
              (!isToldByTerminals() && reason.value) ||
              t(hasBeenOpen.value ? 'terminal.disconnected' : 'terminal.notConnected'),
            retry: t('word.retry'),
          }
        : undefined,
    ),
    isSilent,
    isConnecting: computed(() => !id.value && !isLost.value),
    /** The session is open, and the person can work on files. */
    isUsable: computed(() => id.value !== '' && !isServerClosing(serverKey)),
    disconnect,
    reconnect,
  };
}
