/**
 * Gathers the connections of a server that refused their login, so that one correction of its credentials
 * brings all of them back, and those that were lost, so that one key does.
 */

export interface ReconnectableConnection {
  serverKey: string;
  /** The tab that it stands in now; empty for what belongs to none. */
  tabId: string;
  /** Only terminals have one. */
  paneId?: string;
  reconnect(): Promise<void>;
}

interface ReconnectGroup {
  /** The tab whose connection was refused first. */
  originTabId: string;
  connections: Set<ReconnectableConnection>;
}

type GroupListener = (serverKey: string) => void;

const groups = new Map<string, ReconnectGroup>();
/** Refused too, but not worth asking the person about. */
const waiting = new Map<string, Set<ReconnectableConnection>>();
/** Ended by nobody: the server or the line was away. */
const lost = new Map<string, Set<ReconnectableConnection>>();
let listener: GroupListener | undefined;

/** The one who asks for better credentials when a group begins. Returns the way to take that back. */
export function onReconnectGroup(listen: GroupListener): () => void {
  listener = listen;
  return () => {
    if (listener === listen) listener = undefined;
  };
}

export function reportRefusedLogin(connection: ReconnectableConnection): void {
  const { serverKey, tabId } = connection;
  const group = groups.get(serverKey);
  if (group) {
    group.connections.add(connection);
    return;
  }
  const connections = new Set([connection, ...(waiting.get(serverKey) ?? [])]);
  waiting.delete(serverKey);
  groups.set(serverKey, { originTabId: tabId, connections });
  listener?.(serverKey);
}

/** Joins the server's group, now or when another connection begins one. */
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

/** The person brings this one back: whatever else was lost on its server follows. */
export function bringBackOthers(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  const others = lost.get(serverKey) ?? [];
  lost.delete(serverKey);
  for (const other of others) if (other !== connection) void other.reconnect();
}

export function leaveReconnectGroup(connection: ReconnectableConnection): void {
  const { serverKey } = connection;
  lost.get(serverKey)?.delete(connection);
  groups.get(serverKey)?.connections.delete(connection);
  waiting.get(serverKey)?.delete(connection);
  if (waiting.get(serverKey)?.size === 0) waiting.delete(serverKey);
}

/** Brings every refused connection of the server back; each shows by itself how that went. */
export async function reconnectAll(serverKey: string): Promise<void> {
  const group = groups.get(serverKey);
  if (!group) return;
  const connections = new Set([...group.connections, ...(waiting.get(serverKey) ?? [])]);
  groups.delete(serverKey);
  waiting.delete(serverKey);
  await Promise.allSettled([...connections].map((connection) => connection.reconnect()));
}

/** Gives the group up; says in which tab it began, and which terminals there were refused. */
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
