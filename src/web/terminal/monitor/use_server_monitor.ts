import { createSharedComposable, useInterval } from '@vueuse/core';
import { onUnmounted, ref, shallowRef, watch } from 'vue';
import type { MonitorSample } from '../../../types/server_monitor';
import type { ServiceFailure } from '../../../types/service_result';
import {
  SSH_AUTH_FAILED_LEVEL,
  SSH_KEY_LOCKED,
  type SshStatusEvent,
  sshStatus,
} from '../../../types/ssh_event';
import { isAwaited } from '../../focus';
import { currentAccess } from '../../stores/saved/host_access';
import { useTerminalStore } from '../../stores/terminal';
import {
  bringBackOthers,
  leaveReconnectGroup,
  noteLost,
  type ReconnectableConnection,
  reportRefusedLogin,
  waitForReconnect,
} from '../reconnect_groups';

/** A server's figures change more rarely; the chart gets a point each time. */
const POLL_MS = 3000;
/** A first look tells no rates. */
const SECOND_LOOK_MS = 1000;
/** All panels ask at the same moment: messages that travel together cost hardly more than one. */
const usePollBeat = createSharedComposable(() => useInterval(POLL_MS));

const FAILURE_KINDS = {
  [SSH_AUTH_FAILED_LEVEL]: 'auth',
  'client-timeout': 'timeout',
  'client-socket': 'network',
  'client-dns': 'dns',
} as const;

export interface MonitorFailure {
  kind: (typeof FAILURE_KINDS)[keyof typeof FAILURE_KINDS] | 'unknown';
  /** What is known beyond the kind. */
  message: string;
  code?: ServiceFailure['code'];
}

/** Watches an open server over a connection of its own, on screen or not, until its panel goes. */
export function useServerMonitor(serverKey: string) {
  const store = useTerminalStore();
  const state = ref<'connecting' | 'watching' | 'failed'>('connecting');
  const sample = shallowRef<MonitorSample>();
  const failure = shallowRef<MonitorFailure>({ kind: 'unknown', message: '' });
  /** Empty while there is no connection. */
  let id = '';
  let isGone = false;
  let isPolling = false;

  async function connect(): Promise<void> {
    const server = store.findServer(serverKey);
    state.value = 'connecting';
    sample.value = undefined;
    if (!server) return;
    const answer = await window.monitoring.connection(await currentAccess(server));
    if (!answer.ok) {
      const isKeyLocked = answer.code === SSH_KEY_LOCKED;
      fail({ kind: isKeyLocked ? 'auth' : 'unknown', message: answer.error });
      if (isKeyLocked && !isGone) waitForReconnect(member);
      else if (!isGone) noteLost(member);
      return;
    }
    id = answer.data;
    if (isGone) leave();
  }

  function receive({ termId, status, level = '', message }: SshStatusEvent): void {
    if (termId !== id) return;
    if (status === sshStatus.CONNECTED) {
      isPolling = true;
      void poll().then(() => setTimeout(() => isPolling && void poll(), SECOND_LOOK_MS));
    } else if (status === sshStatus.ERROR) {
      fail({ kind: FAILURE_KINDS[level as keyof typeof FAILURE_KINDS] ?? 'unknown', message });
      if (level === SSH_AUTH_FAILED_LEVEL) waitForReconnect(member);
      else noteLost(member);
    }
  }

  async function poll(): Promise<void> {
    const asked = id;
    const answer = await window.monitoring.get(asked);
    if (asked !== id) return;
    if (!answer.ok) return fail({ kind: 'unknown', message: answer.error, code: answer.code });
    sample.value = answer.data;
    state.value = 'watching';
  }

  function fail(reason: MonitorFailure): void {
    leave();
    failure.value = reason;
    state.value = 'failed';
  }

  function leave(): void {
    isPolling = false;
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
  watch(usePollBeat(), () => {
    if (isPolling) void poll();
  });
  const stopListening = window.monitoring_callbacks.on(receive);
  void connect();

  onUnmounted(() => {
    isGone = true;
    stopListening();
    leaveReconnectGroup(member);
    leave();
  });

  return {
    state,
    /** The latest; undefined until the connection has brought one. */
    sample,
    failure,
    retry,
    /** Asks the person for a better login; saved, it brings all connections of the server back. */
    editLogin: () => reportRefusedLogin(member),
  };
}
