import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue';
import type { MonitorSample } from '../../../types/server_monitor';
import type { ServiceFailure } from '../../../types/service_result';
import {
  SSH_AUTH_FAILED_LEVEL,
  SSH_KEY_LOCKED,
  type SshStatusEvent,
  sshStatus,
} from '../../../types/ssh_event';
import { isAwaited } from '../../focus/awaited';
import { t } from '../../locales';
import {
  bringBackOthers,
  leaveReconnectGroup,
  noteLost,
  type ReconnectableConnection,
  reportRefusedLogin,
  waitForReconnect,
} from '../../reconnect_groups';
import { currentAccess } from '../../stores/saved/host_access';
import { useTerminalStore } from '../../stores/terminal';

/** The second sample comes soon, since the first one has no rates. */
const SECOND_LOOK_MS = 1000;
/** The time between two samples. A server's figures hardly change sooner. */
const LOOK_MS = 10_000;
/** Figures older than this aren't shown as the current ones. */
const OLD_AFTER_MS = 20_000;

const FAILURE_KINDS = {
  [SSH_AUTH_FAILED_LEVEL]: 'auth',
  'client-timeout': 'timeout',
  'client-socket': 'network',
  'client-dns': 'dns',
} as const;

export interface MonitorFailure {
  kind: (typeof FAILURE_KINDS)[keyof typeof FAILURE_KINDS] | 'unknown';
  /** The error's own text; empty when there is none. */
  message: string;
  code?: ServiceFailure['code'];
}

/**
 * Watches an open server, over a connection of its own, while the person looks at the panel. It connects at
 * the first look, and keeps the connection until the panel closes: a second login may ask for another
 * one-time code.
 */
export function useServerMonitor(serverKey: string, isSeen: Readonly<Ref<boolean>>) {
  const store = useTerminalStore();
  const state = ref<'connecting' | 'watching' | 'failed'>('connecting');
  const sample = shallowRef<MonitorSample>();
  const failure = shallowRef<MonitorFailure>({ kind: 'unknown', message: '' });
  /** The connection's id; empty while there is none. */
  let id = '';
  let isGone = false;
  /** A connection is to be opened as soon as the panel is seen. */
  let isDue = true;
  const isConnected = ref(false);
  /** The server doesn't answer at the moment. Requests fail then, but the connection may recover. */
  let isSilent = false;
  let nextLook: number | undefined;

  async function connect(): Promise<void> {
    const server = store.findServer(serverKey);
    state.value = 'connecting';
    sample.value = undefined;
    isDue = !isSeen.value;
    if (!server || isDue) return;
    const answer = await window.monitoring.connection(await currentAccess(server));
    if (!answer.ok) {
      const { code, error: message } = answer;
      fail({ kind: code === SSH_KEY_LOCKED ? 'auth' : 'unknown', message, code });
      return;
    }
    id = answer.data;
    if (isGone) leave();
  }

  function receive({ termId, status, level = '', message }: SshStatusEvent): void {
    if (termId !== id) return;
    if (status === sshStatus.CONNECTED) {
      if (isSilent) leaveReconnectGroup(member);
      isSilent = false;
      isConnected.value = true;
      // Asks once even when nobody looks any more: the main process closes a connection that is never asked.
      if (!isSeen.value) void poll();
    } else if (status === sshStatus.SILENT) {
      isSilent = true;
      isConnected.value = false;
      lose({ kind: 'unknown', message: t('extra.files.silent') });
    } else if (status === sshStatus.ERROR) {
      fail({ kind: FAILURE_KINDS[level as keyof typeof FAILURE_KINDS] ?? 'unknown', message });
    } else if (status === sshStatus.DISCONNECTED) {
      isSilent = false;
      // This request fails at once and so notes the loss, so that the monitor reconnects together with the
      // server's other connections.
      void poll();
    }
  }

  async function poll(): Promise<void> {
    const asked = id;
    const answer = await window.monitoring.get(asked);
    if (asked !== id || (isSilent && !answer.ok)) return;
    if (!answer.ok) return fail({ kind: 'unknown', message: answer.error, code: answer.code });
    sample.value = answer.data;
    state.value = 'watching';
  }

  async function look(): Promise<void> {
    const asked = id;
    // Figures can be old after the panel was hidden or the laptop slept.
    const isOld = Date.now() - (sample.value?.sampledAt ?? 0) > OLD_AFTER_MS;
    if (isOld) sample.value = undefined;
    await poll();
    clearTimeout(nextLook);
    if (isWatching.value && asked === id)
      nextLook = window.setTimeout(look, isOld ? SECOND_LOOK_MS : LOOK_MS);
  }

  function fail(reason: MonitorFailure): void {
    leave();
    lose(reason);
  }

  function lose(reason: MonitorFailure): void {
    failure.value = reason;
    state.value = 'failed';
    if (isGone) return;
    if (reason.kind === 'auth') waitForReconnect(member);
    else noteLost(member);
  }

  function leave(): void {
    isConnected.value = false;
    isSilent = false;
    if (id) void window.monitoring.disconnect(id);
    id = '';
  }

  async function retry(): Promise<void> {
    if (state.value === 'connecting') return;
    if (isAwaited()) store.activateServerConnection(store.findServer(serverKey)?.id ?? '');
    leave();
    bringBackOthers(member);
    await connect();
  }

  const member: ReconnectableConnection = { serverKey, tabId: '', reconnect: retry };
  const isWatching = computed(() => isConnected.value && isSeen.value);
  watch(isWatching, (isOn) => {
    clearTimeout(nextLook);
    if (isOn) void look();
  });
  const stopListening = window.monitoring_callbacks.on(receive);
  watch(isSeen, () => isDue && void connect(), { immediate: true });

  onScopeDispose(() => {
    isGone = true;
    clearTimeout(nextLook);
    stopListening();
    leaveReconnectGroup(member);
    leave();
  });

  return {
    state,
    /** The latest figures; undefined until the connection has brought some. */
    sample,
    failure,
    retry,
    /** Asks the person to correct the login. Once it is saved, all connections to the server come back. */
    editLogin(): void {
      const { message, code } = failure.value;
      reportRefusedLogin(member, { reason: message, isKeyLocked: code === SSH_KEY_LOCKED });
    },
  };
}
