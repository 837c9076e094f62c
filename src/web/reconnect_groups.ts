/**
 * Connections of a server that have to be reconnected. Those whose login was refused are gathered, so that
 * correcting the credentials once reconnects all of them. Those that were lost are gathered so that
 * reconnecting one brings back all others.
 */

export interface ReconnectableConnection {
  serverKey: string;
  /** The id of the tab that the connection is in now; empty if it belongs to none. */
  tabId: string;
  /** Set only for terminals. */
  paneId?: string;
  reconnect(): Promise<void>;
}

interface ReconnectGroup {
  /** The tab whose login was refused first. */
  originTabId: string;
  connections: Set<ReconnectableConnection>;
}

export interface LoginRefusal {
  /** In words for the person; empty if nobody has said why. */
  reason: string;
  /** The private key's passphrase is missing or wrong, so that the login wasn't even tried. */
  isKeyLocked: boolean;
}

type GroupListener = (serverKey: string, refusal: LoginRefusal) => void;

const groups = new Map<string, ReconnectGroup>();
/** Refused connections that don't ask for better credentials themselves, by their server. */
const waiting = new Map<string, Set<ReconnectableConnection>>();
/** Connections that nobody has ended, because the server or the network was gone, by their server. */
const lost = new Map<string, Set<ReconnectableConnection>>();
let listener: GroupListener | undefined;

/**
 * Registers the listener that asks for better credentials when a group begins. Gives the function that
 * removes it.
 */
export function onReconnectGroup(listen: GroupListener): () => void {
  listener = listen;
  return () => {
    if (listener === listen) listener = undefined;
  };
}

export function reportRefusedLogin(connection: ReconnectableConnection, refusal: LoginRefusal): void {
  const { serverKey, tabId } = connection;
  const group = groups.get(serverKey);
  if (group) {
    group.connections.add(connection);
    return;
  }
  const connections = new Set([connection, ...(waiting.get(serverKey) ?? [])]);
  waiting.delete(serverKey);
  groups.set(serverKey, { originTabId: tabId, connections });
  listener?.(serverKey, refusal);
}

/** Adds a connection to its server's group, now or when another connection begins one. */
export function waitForReconnect(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  const connections = groups.get(serverKey)?.connections ?? waiting.get(serverKey);
  if (connections) connections.add(connection);
  else waiting.set(serverKey, new Set([connection]));
}

export function noteLost(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  lost.set(serverKey, new Set([...(lost.get(serverKey) ?? []), connection]));
}

/**
 * Reconnects everything else that was lost on a server, when the person reconnects one of its connections.
 */
export function bringBackOthers(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  const others = lost.get(serverKey) ?? [];
  lost.delete(serverKey);
  for (const other of others) if (other !== connection) void other.reconnect();
}

/**
 * For a person who opens a server once more: brings back everything that was lost there, if something of it is
 * wanted. Gives what is to be shown, in the tab that is in front if possible.
 */
export function reopenLost(
  serverKey: string,
  frontTabId: string,
  isWanted: (connection: ReconnectableConnection) => boolean = () => true,
): ReconnectableConnection | undefined {
  const wanted = [...(lost.get(serverKey) ?? [])].filter(isWanted);
  const found = wanted.find(({ tabId }) => tabId === frontTabId) ?? wanted.at(-1);
  if (!found) return undefined;
  bringBackOthers(found);
  void found.reconnect();
  return found;
}

export function leaveReconnectGroup(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  lost.get(serverKey)?.delete(connection);
  groups.get(serverKey)?.connections.delete(connection);
  waiting.get(serverKey)?.delete(connection);
  if (waiting.get(serverKey)?.size === 0) waiting.delete(serverKey);
}

/** Reconnects all refused connections of a server. Each one shows its own result. */
export async function reconnectAll(serverKey: string): Promise<void> {
  const group = groups.get(serverKey);
  if (!group) return;
  const connections = new Set([...group.connections, ...(waiting.get(serverKey) ?? [])]);
  groups.delete(serverKey);
  waiting.delete(serverKey);
  await Promise.allSettled([...connections].map((connection) => connection.reconnect()));
}

/** Removes a server's group. Gives the tab in which it began, and the terminals there that were refused. */
export function takeReconnectOrigin(serverKey: string): { tabId: string; paneIds: string[] } | undefined {
  const group = groups.get(serverKey);
  groups.delete(serverKey);
  waiting.delete(serverKey);
  if (!group) return undefined;
  const { originTabId: tabId, connections } = group;
  return {
    tabId,
    paneIds: [...connections].flatMap((one) => (one.tabId === tabId && one.paneId) || []),
  };
}
