import { and, eq, inArray } from 'drizzle-orm';
import { newId, requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { CloudSyncNote } from '../../entity/cloud_sync_note';
import type { SyncResult } from '../../types/cloud_account';
import { insertRow } from '../database/rows';
import type { JsonStore } from '../storage/json_store';

const POSITION = 'cloud.sync.lastServerSeq';
const ACCOUNT = 'cloud.sync.account';
/** The account that is signed in, or was last. */
const OWNER = 'cloud.sync.owner';
/** How far the history of each account had been taken over when it was signed out. */
const SEEN = 'cloud.sync.seen';
/** The tables that the version which took the history over knew. */
const TABLES = 'cloud.sync.tables';

const RESULT = 'cloud.sync.result';

type Position = 'position' | 'taken' | 'left';

/**
 * These accounts, or all, get their history from its beginning when they come back: it tells which records are theirs, and
 * that has changed here.
 */
export function forgetLeft(accounts?: string[]): void {
  const isAny = accounts && inArray(CloudSyncNote.account, accounts);
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(eq(CloudSyncNote.kind, 'left'), isAny))
    .run();
}

/** How much this installation knows of the changes that the cloud has numbered for an account. */
export class SyncHistory {
  constructor(private readonly store: JsonStore) {}

  /** The database may be an older copy than the settings, or the other way round: the lower position counts. */
  get position(): number {
    return Math.min(this.store.get(POSITION, 0), this.saved ?? 0);
  }

  /** Up to here the history was taken over before the person signed out, and comes once more. */
  get known(): number {
    const known = Math.min(this.store.get(this.seenKey(), 0), this.saved ?? Number.POSITIVE_INFINITY);
    return this.position < known ? Math.max(known, this.taken) : known;
  }

  /** How far this very database has got with the account, at any time. */
  private get saved(): number | undefined {
    return this.read('position');
  }

  /** Beyond the position are the changes of a sync that was broken off. They are made, and its end is still to come. */
  get taken(): number {
    return this.read('taken') ?? 0;
  }

  /** To be set in the transaction that makes the changes. */
  set taken(position: number) {
    if (position > this.taken) this.save(position, 'taken');
  }

  private read(kind: Position): number | undefined {
    const { serverSeq } = CloudSyncNote;
    const database = requireHandle('dataSource');
    return database.select({ serverSeq }).from(CloudSyncNote).where(this.isOwn(kind)).get()?.serverSeq;
  }

  private save(position: number, kind: Position = 'position'): void {
    const database = requireHandle('dataSource');
    database.delete(CloudSyncNote).where(this.isOwn(kind)).run();
    insertRow(database, CloudSyncNote, {
      ...{ id: newId(), kind, serverSeq: position, account: this.account },
      ...{ tableName: '', extId: '', action: '', value: '' },
    });
  }

  private isOwn(kind: Position) {
    return and(eq(CloudSyncNote.kind, kind), eq(CloudSyncNote.account, this.account ?? ''));
  }

  /** A database that doesn't say how far it has got may be new and empty: the history comes once more. */
  meetDatabase(): void {
    if (this.saved !== undefined) return;
    const known = Math.max(this.store.get(POSITION, 0), this.known);
    this.store.batch(() => {
      this.store.set(this.seenKey(), known);
      this.store.set(POSITION, 0);
    });
    this.save(known);
  }

  /**
   * To be called in the transaction that takes the changes over. Once the history before the sign-out has passed, every
   * change from elsewhere counts again.
   */
  reach(position: number): void {
    if (position > (this.saved ?? 0)) this.save(position);
    this.store.batch(() => {
      this.store.set(POSITION, Math.max(position, this.position));
      if (this.position >= this.known) this.store.delete(this.seenKey());
    });
  }

  /** At a sign-out. Whoever comes back goes on from here with `resume`. */
  leave(): void {
    const { position } = this;
    this.begin();
    try {
      // Somebody who was signed in without a sync has changed nothing of it.
      if (position > 0) this.save(position, 'left');
    } catch (error) {
      // The history then comes once more, which takes longer, and changes nothing.
      console.error('cloud sync position:', messageOf(error));
    }
  }

  /** Belongs ahead of everything that looks at the position of the account that is signed in. */
  resume(): void {
    const left = this.read('left');
    if (left === undefined) return;
    if (this.store.get(POSITION, 0) === 0) this.store.set(POSITION, left);
    requireHandle('dataSource').delete(CloudSyncNote).where(this.isOwn('left')).run();
  }

  /**
   * The next person to sign in may be another one, whose history is then read from its beginning. The
   * position reached is kept: what is older must not replace what is changed here while signed out.
   */
  private begin(): void {
    this.store.batch(() => {
      if (this.account) this.store.set(this.seenKey(), Math.max(this.position, this.known));
      this.store.set(POSITION, 0);
    });
  }

  /** An earlier version has passed over the records of tables that are new: the history comes once more. */
  requireTables(tables: string[]): void {
    const before: string[] = this.store.get(TABLES, []);
    if (tables.every((table) => before.includes(table))) return;
    forgetLeft();
    this.store.batch(() => {
      this.begin();
      this.store.set(TABLES, tables);
    });
  }

  /** Whose history the position counts; undefined until somebody has synced here. */
  get account(): string | undefined {
    return this.store.get(ACCOUNT);
  }

  set account(account: string) {
    this.store.set(ACCOUNT, account);
  }

  /** Whose changes are made here now; undefined until somebody has signed in. */
  get owner(): string | undefined {
    return this.store.get(OWNER, this.account);
  }

  set owner(account: string) {
    this.store.set(OWNER, account);
  }

  set result(result: SyncResult) {
    this.store.set(RESULT, result);
  }

  private seenKey(): string {
    return `${SEEN}.${this.account}`;
  }
}
