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
/** For each account, how far its history had been taken over when it was signed out. */
const SEEN = 'cloud.sync.seen';
/** The tables that were known to the version that took the history over. */
const TABLES = 'cloud.sync.tables';

/** For each name that people have signed in with, the account that it belongs to. */
const NAMES = 'cloud.sync.names';

const RESULT = 'cloud.sync.result';

type Position = 'position' | 'taken' | 'left';

/**
 * Lets these accounts, or all, read their history from its beginning when they sign in again. The history
 * tells which records are theirs, and that has changed here.
 */
export function forgetLeft(accounts?: string[]): void {
  const isAny = accounts && inArray(CloudSyncNote.account, accounts);
  requireHandle('dataSource')
    .delete(CloudSyncNote)
    .where(and(eq(CloudSyncNote.kind, 'left'), isAny))
    .run();
}

/**
 * The last change that an account had when it was in sync here. It identifies the account, even if its name
 * has changed since.
 */
export interface KnownChange {
  account: string;
  position: number;
  digest: string;
}

export function knownChanges(): KnownChange[] {
  const isKnown = eq(CloudSyncNote.kind, 'position');
  const notes = requireHandle('dataSource').select().from(CloudSyncNote).where(isKnown).all();
  // Notes of earlier versions have only the number, and notes that only a forgotten passphrase opens read as
  // empty. Neither can be compared.
  return notes
    .filter(({ value }) => value !== '')
    .map(({ account, serverSeq, value }) => ({ account, position: serverSeq, digest: value }));
}

/** How much this installation knows of the changes that the cloud has numbered for an account. */
export class SyncHistory {
  constructor(private readonly store: JsonStore) {}

  /**
   * The database may be an older copy than the settings, or the other way round, so the lower position
   * counts.
   */
  get position(): number {
    return Math.min(this.store.get(POSITION, 0), this.saved ?? 0);
  }

  /**
   * The position up to which the history had been taken over before the person signed out. Changes up to here
   * come once more.
   */
  get known(): number {
    const known = Math.min(this.store.get(this.seenKey(), 0), this.saved ?? Number.POSITIVE_INFINITY);
    return this.position < known ? Math.max(known, this.taken) : known;
  }

  /** The position that is stored in this database, whatever the settings say. */
  private get saved(): number | undefined {
    return this.read('position');
  }

  /**
   * How far a sync has got that was broken off. Its changes beyond `position` are made, but the end of its
   * merge is still to come.
   */
  get taken(): number {
    return this.read('taken') ?? 0;
  }

  /** Set this in the transaction that makes the changes. */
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

  /** A database without a position may be new and empty, so the history is read once more. */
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
   * Call this in the transaction that takes the changes over, with the digest of the last one. Once the
   * history from before the sign-out has passed, every change from elsewhere counts again.
   */
  reach(position: number, digest?: string): void {
    if (position >= (this.saved ?? 0)) this.save(position, 'position', digest);
    this.store.batch(() => {
      this.store.set(POSITION, Math.max(position, this.position));
      if (this.position >= this.known) this.store.delete(this.seenKey());
    });
  }

  /**
   * After a sign-in: the change that the cloud must still have if this is the account that was signed out.
   */
  get expected(): KnownChange | undefined {
    if (this.store.get(POSITION, 0) > 0) return undefined;
    return knownChanges().find(({ account }) => account === this.account);
  }

  /** For a cloud that counts from 1 again, and from which nothing has been read yet. */
  restart(): void {
    this.store.delete(this.seenKey());
    this.save(0);
  }

  /** Call this at a sign-out. When the same account signs in again, `resume` goes on from here. */
  leave(): void {
    const { position } = this;
    this.begin();
    try {
      // With position 0 the account was signed in without a sync, so an earlier note stays as it is.
      if (position > 0) this.save(position, 'left');
    } catch (error) {
      // Without the note the history is read once more, which takes longer and changes nothing.
      console.error('cloud sync position:', messageOf(error));
    }
  }

  /** Call this before anything looks at the position of the account that is signed in. */
  resume(): void {
    const left = this.read('left');
    if (left === undefined) return;
    if (this.store.get(POSITION, 0) === 0) this.store.set(POSITION, left);
    requireHandle('dataSource').delete(CloudSyncNote).where(this.isOwn('left')).run();
  }

  /**
   * Sets the position to 0, because the next account to sign in may be another one, whose history is read
   * from its beginning. The position reached is kept as `known`: older changes must not replace what is
   * changed here while signed out.
   */
  private begin(): void {
    this.store.batch(() => {
      if (this.account) this.store.set(this.seenKey(), Math.max(this.position, this.known));
      this.store.set(POSITION, 0);
    });
  }

  /**
   * An earlier version has skipped the records of tables that it didn't know, so the history is read once
   * more.
   */
  requireTables(tables: string[]): void {
    const before: string[] = this.store.get(TABLES, []);
    if (tables.every((table) => before.includes(table))) return;
    forgetLeft();
    this.store.batch(() => {
      this.begin();
      this.store.set(TABLES, tables);
    });
  }

  /** The account whose history the position counts; undefined until somebody has synced here. */
  get account(): string | undefined {
    return this.store.get(ACCOUNT);
  }

  set account(account: string) {
    this.store.set(ACCOUNT, account);
  }

  /**
   * The account that a name belongs to; undefined if nobody has signed in with the name here. Earlier
   * versions used the name itself as the account.
   */
  accountOf(name: string): string | undefined {
    const isKnown = name === this.owner || this.read('position', name) !== undefined;
    return this.store.get(`${NAMES}.${name}`) ?? (isKnown ? name : undefined);
  }

  /**
   * The account of a name is stored once it is known, because later on two accounts may have the same
   * changes.
   */
  keepName(name: string, account: string): void {
    this.store.set(`${NAMES}.${name}`, account);
  }

  /** The account that changes made here belong to; undefined until somebody has signed in. */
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
