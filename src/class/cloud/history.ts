import type { SyncResult } from '../../types/cloud_account';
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

/** How much this installation knows of the changes that the cloud has numbered for an account. */
export class SyncHistory {
  constructor(private readonly store: JsonStore) {}

  get position(): number {
    return this.store.get(POSITION, 0);
  }

  /** Up to here the history was taken over before the person signed out, and comes once more. */
  get known(): number {
    return this.store.get(this.seenKey(), 0);
  }

  /** Once the history before the sign-out has passed, every change from elsewhere counts again. */
  reach(position: number): void {
    this.store.batch(() => {
      this.store.set(POSITION, Math.max(position, this.position));
      if (this.position >= this.known) this.store.delete(this.seenKey());
    });
  }

  /**
   * The next person to sign in may be another one, whose history is then read from its beginning. The
   * position reached is kept: what is older must not replace what is changed here while signed out.
   */
  leave(): void {
    this.store.batch(() => {
      if (this.account) this.store.set(this.seenKey(), Math.max(this.position, this.known));
      this.store.set(POSITION, 0);
    });
  }

  /** An earlier version has passed over the records of tables that are new: the history comes once more. */
  requireTables(tables: string[]): void {
    const before: string[] = this.store.get(TABLES, []);
    if (tables.every((table) => before.includes(table))) return;
    this.store.batch(() => {
      this.leave();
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
