import { isRecentTargetId, MAX_RECENT_CONNECTIONS, type RecentScope } from '../../rules/recent_connections';
import { hasExactKeys } from '../../rules/records';

/** A connection as it is kept in the page's own storage. */
interface StoredConnection {
  id: string;
  /** Milliseconds since 1970. */
  connectedAt: number;
}

const isStoredConnection = (value: unknown): value is StoredConnection =>
  hasExactKeys(value, ['id', 'connectedAt']) &&
  isRecentTargetId(value.id) &&
  Number.isSafeInteger(value.connectedAt) &&
  Number(value.connectedAt) >= 0;

const shorten = (ids: Iterable<string>) => [...new Set(ids)].slice(0, MAX_RECENT_CONNECTIONS);

/** Reads a stored list; undefined when there is none. One that can't be read counts as empty. */
function readList(key: string): unknown[] | undefined {
  try {
    const text = localStorage.getItem(key);
    if (text === null) return undefined;
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) ? list : [];
  } catch (error) {
    return error instanceof SyntaxError ? [] : undefined;
  }
}

/** False when the storage takes nothing. The list is then lost with the page. */
function writeList(key: string, list: unknown[] | undefined): boolean {
  try {
    if (list) localStorage.setItem(key, JSON.stringify(list));
    else localStorage.removeItem(key);
    return true;
  } catch {
    return false;
  }
}

/**
 * The recent connections of one scope. The main process keeps the list. The page's own storage may have an
 * older one from earlier releases, which is handed over. It also stands in while the main process can't
 * answer.
 */
class RecentList {
  private last: Promise<unknown> = Promise.resolve();
  private ids: string[] = [];
  /** Removals that the main process hasn't confirmed yet. Its list must not bring these connections back. */
  private removals: ReadonlySet<string>;

  constructor(
    private readonly scope: RecentScope,
    private readonly listKey: string,
    private readonly removalsKey: string,
  ) {
    this.removals = new Set(readList(removalsKey)?.filter(isRecentTargetId));
  }

  /** Runs calls one after the other, so that a list includes the removal before it. */
  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = this.last.then(work);
    this.last = done.catch(() => {});
    return done;
  }

  list(): Promise<string[]> {
    return this.inTurn(async () => {
      const { isUsable, ids, stored } = await this.handOver();
      if (ids) return ids;
      const known = isUsable ? await window.recentConnections.list(this.scope) : undefined;
      if (known?.ok && known.data.ids.every(isRecentTargetId)) return this.keep(known.data.ids);
      return this.standIn(stored).map(({ id }) => id);
    });
  }

  record(id: string): Promise<void> {
    return this.inTurn(async () => {
      if (this.removals.has(id)) this.setRemovals([...this.removals].filter((removed) => removed !== id));
      const { isUsable, ids, stored } = await this.handOver();
      const recorded = isUsable && (await window.recentConnections.record(this.scope, id)).ok;
      const others = recorded ? [] : this.standIn(ids ? undefined : stored);
      this.keep([id, ...this.ids]);
      if (recorded) return;
      const newest = { id, connectedAt: Date.now() };
      this.store([newest, ...others.filter((other) => other.id !== id)]);
    });
  }

  remove(id: string): Promise<void> {
    return this.inTurn(async () => {
      this.setRemovals([...this.removals, id]);
      this.store(this.standIn(this.readStored()));
      await this.handOver();
    });
  }

  /**
   * Tells the main process what it has missed. Its list can only be used once it has taken over everything.
   */
  private async handOver(): Promise<{ isUsable: boolean; ids?: string[]; stored?: StoredConnection[] }> {
    const stored = this.readStored();
    this.keep(stored?.map(({ id }) => id) ?? this.ids);
    const missed = { isUsable: false, ...(stored && { stored }) };
    const { recentConnections }: Partial<Window> = window;
    if (!recentConnections) return missed;
    const { removals } = this;
    for (const id of removals) {
      const removed = await recentConnections.remove(this.scope, id);
      if (!removed.ok) return missed;
    }
    if (removals.size > 0) this.setRemovals([]);
    if (!stored) return { isUsable: true };
    const taken = await recentConnections.migrate(this.scope, this.ids);
    if (!taken.ok || !taken.data.ids.every(isRecentTargetId)) return missed;
    writeList(this.listKey, undefined);
    return { isUsable: true, ids: this.keep(taken.data.ids.filter((id) => !removals.has(id))) };
  }

  private keep(ids: string[]): string[] {
    this.ids = shorten(ids.filter((id) => !this.removals.has(id)));
    return this.ids;
  }

  /** The list from what the page knows by itself. */
  private standIn(stored: StoredConnection[] | undefined): StoredConnection[] {
    const now = Date.now();
    // The times only have to keep the order.
    const known = stored ?? this.ids.map((id, place) => ({ id, connectedAt: now - place }));
    const list = known.filter(({ id }) => !this.removals.has(id));
    this.keep(list.map(({ id }) => id));
    return list;
  }

  private readStored(): StoredConnection[] | undefined {
    const list = readList(this.listKey)?.filter(isStoredConnection);
    if (!list) return undefined;
    list.sort((one, other) => other.connectedAt - one.connectedAt);
    const ids = shorten(list.map(({ id }) => id));
    return ids.flatMap((id) => list.find((one) => one.id === id) ?? []);
  }

  private store(list: StoredConnection[]): void {
    writeList(this.listKey, list.slice(0, MAX_RECENT_CONNECTIONS));
  }

  private setRemovals(ids: string[]): void {
    const written = writeList(this.removalsKey, ids.length > 0 ? ids : undefined);
    // If the storage can't be changed, the stored removals will count again after a reload. So they go on
    // counting now, too.
    if (written || ids.length > 0) this.removals = new Set(ids);
  }
}

const lists = {
  terminal: new RecentList(
    'terminal',
    'kv-terminal-recent-connections',
    'kv-terminal-recent-connection-removals',
  ),
  ftp: new RecentList('ftp', 'kv-ftp-recent-connections', 'kv-ftp-recent-connection-removals'),
};

/**
 * The ids of the saved servers to which this device connected last, newest first. None of these calls fails.
 */
export const RecentConnectionsClient = {
  list: (scope: RecentScope) => lists[scope].list(),
  async record(scope: RecentScope, id: string): Promise<void> {
    if (isRecentTargetId(id)) await lists[scope].record(id);
  },
  async remove(scope: RecentScope, id: string): Promise<void> {
    if (isRecentTargetId(id)) await lists[scope].remove(id);
  },
};
