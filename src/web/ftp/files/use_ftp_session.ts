/*
 * Connects a tab when it is mounted and mirrors the session's state into the tab's entry in the
 * store. An answer to connect either sets the id or goes to lose, and so does a later message
 * about the current session. An empty id means there is no session; isLost then tells a failed one
 * from one that is still connecting. Unmounting ends the session and leaves the reconnect group.
 */
import { computed, onMounted, onUnmounted, ref } from 'vue';
import { t } from '../../locales';
import {
  bringBackOthers,
  leaveReconnectGroup,
  noteLost,
  type ReconnectableConnection,
} from '../../reconnect_groups';
import { type FtpTab, useFtpStore } from '../../stores/ftp';
import { resourceKeyOf } from '../close_connection';

/** A tab's connection to its server, one session after the other. */
export function useFtpSession(connectionId: string, tabKey: number) {
  const store = useFtpStore();
  const id = ref('');
  const isLost = ref(false);
  const reason = ref('');
  let isGone = false;

  function showStatus(status: FtpTab['status']): void {
    const tab = store.findConnection(connectionId)?.tabList.find(({ key }) => key === tabKey);
    if (tab) Object.assign(tab, { status, taskId: id.value });
  }

  function lose(why: string): void {
    // The id has to be emptied before showStatus, which copies it into the tab's taskId.
    id.value = '';
    reason.value = why.trim();
    isLost.value = true;
    showStatus(2);
    noteLost(member);
  }

  async function connect(): Promise<void> {
    const connection = store.findConnection(connectionId);
    if (!connection) return;
    isLost.value = false;
    showStatus(0);
    const answer = await window.ftpOperator.connect({ ...connection.body }, connectionId);
    if (isGone) {
      // The tab was closed meanwhile, so nobody else could end this session.
      if (answer.ok) void window.ftpOperator.disconnect(answer.data);
    } else if (answer.ok) {
      // Set before showStatus for the same reason: the tab would otherwise get the old taskId.
      id.value = answer.data;
      showStatus(1);
    } else {
      lose(answer.error);
    }
  }

  const member: ReconnectableConnection = {
    serverKey: resourceKeyOf(connectionId),
    tabId: String(tabKey),
    reconnect: connect,
  };

  onMounted(connect);
  const stopListening = window.ftp_callbacks.on(({ ftpId, message }) => {
    // Once lose has emptied the id, another message about the same session no longer matches.
    if (ftpId === id.value) lose(message);
  });
  onUnmounted(() => {
    isGone = true;
    stopListening();
    leaveReconnectGroup(member);
    if (id.value) void window.ftpOperator.disconnect(id.value);
  });

  return {
    /** The session's id; empty while there is none. */
    id,
    loss: computed(() =>
      isLost.value
        ? { reason: reason.value || t('ftp.content.connectErr'), retry: t('word.reconnect') }
        : undefined,
    ),
    isUsable: computed(() => id.value !== ''),
    isConnecting: computed(() => !id.value && !isLost.value),
    async reconnect(): Promise<void> {
      store.activateFtpConnection(connectionId);
      bringBackOthers(member);
      await connect();
    },
  };
}
