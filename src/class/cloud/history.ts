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

/** Which account goes by each name that people have signed in with. */
const NAMES = 'cloud.sync.names';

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

/** The last change that an account had when it was in sync here. By that it is known again, whatever its name is now. */
export interface KnownChange {
  account: string;
  position: number;
  digest: string;
}

export function knownChanges(): KnownChange[] {
  const isKnown = eq(CloudSyncNote.kind, 'position');
  const notes = requireHandle('dataSource').select().from(CloudSyncNote).where(isKnown).all();
  // Earlier versions have noted the number alone, and what only a forgotten passphrase opens is none.
  return notes
    .filter(({ value }) => value !== '')
    .map(({ account, serverSeq, value }) => ({ account, position: serverSeq, digest: value }));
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

  private read(kind: Position, account = this.account): number | undefined {
    const { serverSeq } = CloudSyncNote;
    const notes = requireHandle('dataSource').select({ serverSeq }).from(CloudSyncNote);
    return notes.where(this.isOwn(kind, account)).get()?.serverSeq;
  }

  private save(position: number, kind: Position = 'position', value = ''): void {
    const database = requireHandle('dataSource');
    database.delete(CloudSyncNote).where(this.isOwn(kind)).run();
    insertRow(database, CloudSyncNote, {
      ...{ id: newId(), kind, serverSeq: position, account: this.account },
      ...{ tableName: '', extId: '', action: '', value },
    });
  }

  private isOwn(kind: Position, account = this.account) {
    return and(eq(CloudSyncNote.kind, kind), eq(CloudSyncNote.account, account ?? ''));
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
   * To be called in the transaction that takes the changes over, with the digest of the last one. Once the history before
   * the sign-out has passed, every change from elsewhere counts again.
   */
  reach(position: number, digest?: string): void {
    if (position >= (this.saved ?? 0)) this.save(position, 'position', digest);
    this.store.batch(() => {
      this.store.set(POSITION, Math.max(position, this.position));
      if (this.position >= this.known) this.store.delete(this.seenKey());
    });
  }

  /** After a sign-in: what the cloud must still have if the account is the one that was signed out. */
  get expected(): KnownChange | undefined {
    if (this.store.get(POSITION, 0) > 0) return undefined;
    return knownChanges().find(({ account }) => account === this.account);
  }

  /** The cloud counts from 1 again, and nothing of it is here yet. */
  restart(): void {
    this.store.delete(this.seenKey());
    this.save(0);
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

  /** Undefined for a name that nobody has signed in with here. For earlier versions it was the account. */
  accountOf(name: string): string | undefined {
    const isKnown = name === this.owner || this.read('position', name) !== undefined;
    return this.store.get(`${NAMES}.${name}`) ?? (isKnown ? name : undefined);
  }

  /** What was once found out stays: later on two accounts may have the same changes. */
  keepName(name: string, account: string): void {
    this.store.set(`${NAMES}.${name}`, account);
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
