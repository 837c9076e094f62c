import { requireHandle, sendToPage } from '../../common/common';
import { CodedError } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { say } from '../../common/say';
import { tellFailure } from '../../common/tell_failure';
import { type SyncEvent, SyncStatus } from '../../types/cloud_account';
import { inTransactions } from '../database/in_transactions';
import type { AppDatabase } from '../database/open';
import type { JsonStore } from '../storage/json_store';
import { type CloudAccount, cloudAccount, signedOut } from './account';
import { type CloudChange, changeOf, digestOf } from './change';
import { withAges } from './field_ages';
import { SyncHistory } from './history';
import { hasChange } from './known_account';
import { Merge, retryFailed } from './merge';
import { findOwn, forgetNumbered, forgetSent, leaveSentTo, noteSent } from './noted_changes';
import {
  findQueued,
  isLegible,
  markSent,
  namedRecords,
  newestUnsent,
  type QueuedChange,
  queuedRows,
} from './queue';
import { claimRecords } from './record_owners';
import { CloudCode, type CloudReply, isUnauthorized, refusalOf, refusesContent } from './request';
import { readOrder, saveOrder } from './shown_lists';
import { queueEverything, queueOwnRecords } from './snapshot';
import { lacksSecret, nameOfRecord, syncedKinds } from './synced_records';
import { renewUnreadable } from './unreadable_changes';

type Report = (status: number, done: number, total: number, message: string) => void;

/** Brings the saved records of this installation and those of the cloud account together. */
export class RecordSync {
  /** A pull and a push never overlap; each waits for the one before. */
  private running: Promise<unknown> = Promise.resolve();
  /**
   * Throws once another account is signed in, whose records must not mix with what the running sync has
   * fetched.
   */
  private requireSameAccount = () => {};
  private readonly history: SyncHistory;
  /** Names of records with a change that can't be decrypted any more, kept until the person has been told. */
  private readonly lost = new Set<string>();

  constructor(
    store: JsonStore,
    private readonly database: AppDatabase,
    private readonly account: CloudAccount,
    private readonly notify: (event: SyncEvent) => void,
  ) {
    this.history = new SyncHistory(store);
  }

  /** Gives whether the pull succeeded. A background run sends no progress to the page. */
  pull(background = false): Promise<boolean> {
    return this.inTurn('pull', background, (report) => this.runPull(report));
  }

  push(background = false): Promise<void> {
    return this.inTurn('push', background, (report) => this.runPush(report, background));
  }

  private inTurn<T>(
    type: SyncEvent['type'],
    background: boolean,
    run: (report: Report) => Promise<T>,
  ): Promise<T> {
    const result = this.running.then(async () => {
      this.requireSameAccount = this.account.holdSession();
      let last = { status: SyncStatus.pending as number, message: '' };
      const answer = await run((status, done, total, message) => {
        last = { status, message };
        if (!background) this.notify({ type, status, done, total, message });
      });
      this.history.result = { at: Date.now(), ...last };
      return answer;
    });
    this.running = result.catch(() => {});
    return result;
  }

  private async runPull(report: Report): Promise<boolean> {
    report(SyncStatus.pending, 0, 0, say('SYNC_PULLING'));
    let done = 0;
    let total = 0;
    try {
      await this.meetAccount();
      const changes = await this.fetchChanges();
      retryFailed();
      total = changes.length;
      await this.takeOver(changes, (failure) => {
        done += 1;
        if (failure) report(SyncStatus.error, done, total, failure);
        else report(SyncStatus.loading, done, total, say('SYNC_PULLED', { done, total }));
      });
      if (total === 0) report(SyncStatus.none, 0, 0, say('SYNC_NOTHING_TO_PULL'));
      else report(SyncStatus.success, done, total, say('SYNC_PULL_DONE'));
      return true;
    } catch (error) {
      report(failureStatus(error), done, total, tellFailure(error));
      return false;
    }
  }

  private async runPush(report: Report, background: boolean): Promise<void> {
    report(SyncStatus.pending, 0, 0, say('SYNC_PUSHING'));
    let done = 0;
    // `done` also counts changes that the service has refused, `sent` doesn't.
    let sent = 0;
    let total = 0;
    try {
      await this.meetAccount();
      // First everything new is fetched, so that no old change is sent over a newer one from elsewhere. It
      // also shows which changes the service had already taken when the last push was broken off.
      if (newestUnsent() !== undefined) await this.takeOver(await this.fetchChanges());
      const queued = queuedRows();
      if (queued.length === 0 && this.lost.size === 0) {
        report(SyncStatus.none, 0, 0, say('SYNC_NOTHING_TO_PUSH'));
        return;
      }
      total = queued.length;
      const held = new Map<string, string>();
      for (const row of queued) {
        done += 1;
        const change = findQueued(row);
        if (!change) continue;
        const refusal = await this.sendUnlessHeld(change, held);
        if (refusal === undefined) sent += 1;
        report(
          refusal === undefined ? SyncStatus.loading : SyncStatus.error,
          done,
          total,
          refusal ?? say('SYNC_PUSH_RUNNING'),
        );
      }
      await this.catchUp(sent);
      const refusals = [...held.values(), ...[...this.lost].map((name) => say('SYNC_CHANGE_LOST', { name }))];
      if (!background) this.lost.clear();
      if (refusals.length === 0) report(SyncStatus.success, total, total, say('SYNC_PUSH_DONE'));
      else report(SyncStatus.error, sent, total, tellAll(refusals));
    } catch (error) {
      report(failureStatus(error), sent, total, tellFailure(error));
    }
  }

  /**
   * Other devices may have pushed in the same minute, so that their changes stand between ours. Only the
   * service knows, so everything since the old position is read once more, and changes from elsewhere are
   * made. When that fails, the position stays and the next pull does it.
   */
  private async catchUp(sent: number): Promise<void> {
    const changes = await this.fetchChanges().catch(() => null);
    if (!changes) return;
    await this.takeOver(changes);
    if (changes.length === 0 && sent > 0) this.history.reach(this.history.position + sent);
  }

  /**
   * Prepares the history for the signed-in account; throws while nobody is signed in. Notes of sent changes
   * stay with the account that was signed in before.
   */
  private async meetAccount(): Promise<void> {
    if (!(await this.account.isSignedIn())) throw signedOut();
    // The person may ask for a sync before the program's start has done this.
    await queueEverything();
    for (const name of renewUnreadable()) this.lost.add(name);
    const account = await this.account.identify();
    this.requireSameAccount();
    if (this.history.account !== account) {
      if (this.history.account) leaveSentTo(this.history.account);
      this.history.account = account;
    }
    const { expected } = this.history;
    if (expected && !(await hasChange(expected, (path, body) => this.request(path, body))))
      await this.fillCloud();
    this.history.resume();
    this.history.meetDatabase();
    this.history.requireTables(syncedKinds.map(([table]) => table));
  }

  /**
   * For an account that has been deleted and made anew: everything that is saved here is sent once more. If
   * queueing it is broken off, the next sync finds the empty cloud again.
   */
  private async fillCloud(): Promise<void> {
    forgetNumbered(this.history.account);
    await queueOwnRecords();
    this.history.restart();
  }

  /**
   * Sends a change, and gives the reason if the service refuses it. Later changes of the same record, or of
   * records that refer to it, are then held back with it, and all others are sent.
   */
  private async sendUnlessHeld(change: QueuedChange, held: Map<string, string>): Promise<string | undefined> {
    const named = isLegible(change) ? namedRecords(JSON.parse(change.value)) : [];
    const cause = named.find((id) => held.has(id));
    let refusal = cause ? held.get(cause) : tellUnreadable(change);
    if (refusal === undefined) {
      const reply = await this.send(change);
      if (reply.code === CloudCode.signedOut) throw refusalOf(reply);
      if (reply.code === CloudCode.success) {
        markSent(change);
        return undefined;
      }
      const name = nameOfRecord(change.extId);
      refusal = name ? say('SYNC_REFUSED', { name, reason: reply.message }) : reply.message;
    }
    held.set(change.extId, refusal);
    return refusal;
  }

  private async send(change: QueuedChange): Promise<CloudReply> {
    const sent = withAges(changeOf(change));
    noteSent(sent, change.seq);
    const { TableName: table, ExtId: extId, Action: action, Value: value } = sent;
    try {
      return await this.request('/cloud/sync/push', { action, extId, table, value });
    } catch (error) {
      if (!refusesContent(error)) throw error;
      return { code: error.status, message: error.message, data: null };
    }
  }

  /**
   * Fetches all changes since the position, in the cloud's order. The service may hand them out in parts, but
   * only the whole list shows which of two changes to a record wins.
   */
  private async fetchChanges(): Promise<CloudChange[]> {
    const changes: CloudChange[] = [];
    let { position } = this.history;
    while (true) {
      const reply = await this.request<{ items: CloudChange[] | null }>('/cloud/sync/pull', {
        lastSeq: position,
      });
      if (reply.code !== CloudCode.success) throw refusalOf(reply);
      const news = (reply.data.items ?? []).filter(({ ServerSeq }) => ServerSeq > position);
      if (news.length === 0) return changes;
      changes.push(...news.toSorted((one, other) => one.ServerSeq - other.ServerSeq));
      position = changes.at(-1)?.ServerSeq ?? position;
    }
  }

  private async request<T>(path: string, body: object): Promise<CloudReply<T>> {
    this.requireSameAccount();
    const reply = await this.account.request<T>(path, body);
    if (reply.code === CloudCode.success) this.requireSameAccount();
    return reply;
  }

  private async takeOver(
    changes: CloudChange[],
    onStep: (failure?: string) => void = () => {},
  ): Promise<void> {
    const newest = changes.at(-1);
    if (!newest) return forgetSent();
    // The digest is taken now, because the merge may add fields to the change.
    const digest = digestOf(newest);
    const own = await findOwn(changes);
    const order = readOrder(this.history);
    const merge = new Merge(changes, own, this.history.known, this.history.taken, order);
    let taken = 0;
    let written = 0;
    const takeNext = () => {
      this.requireSameAccount();
      onStep(merge.take(changes[taken] as CloudChange));
      taken += 1;
      return taken < changes.length;
    };
    await inTransactions(this.database, takeNext, () => {
      const batch = changes.slice(written, taken);
      written = taken;
      claimRecords(batch.filter(({ Action }) => Action === 'insert').map(({ ExtId }) => ExtId));
      const position = batch.at(-1)?.ServerSeq ?? 0;
      this.history.taken = position;
      // The position is only stored after the last change: if the merge is broken off, the whole list comes
      // once more, since its end needs all of it.
      if (taken < changes.length) return;
      merge.finish();
      saveOrder(this.history, order);
      forgetSent();
      this.history.reach(position, digest);
    });
    for (const [, kind] of syncedKinds) kind.settle?.();
  }
}

export const recordSync = lazy(
  () =>
    new RecordSync(requireHandle('store'), requireHandle('dataSource'), cloudAccount(), (event) =>
      sendToPage('sync', event),
    ),
);

/** With more refusals than this, the message would hide what is to be done. */
const TOLD_AT_ONCE = 5;

/**
 * Joins the refusals, one a line. Changes that wait for the same reason have the same text, which is told
 * once.
 */
function tellAll(refusals: string[]): string {
  const all = [...new Set(refusals)];
  const more = all.length > TOLD_AT_ONCE ? [`… (${all.length})`] : [];
  return [...all.slice(0, TOLD_AT_ONCE), ...more].join('\n');
}

/**
 * The refusal for a change with a secret that can't be decrypted. If it were sent, every device would replace
 * the secret with an empty text.
 */
function tellUnreadable(change: QueuedChange): string | undefined {
  const { tableName, extId, action } = change;
  const isHeld = (action === 'insert' || action === 'update') && lacksSecret(tableName, extId);
  return isHeld || !isLegible(change)
    ? say('SYNC_SECRET_UNREADABLE', { name: nameOfRecord(extId) })
    : undefined;
}

const failureStatus = (error: unknown) =>
  isUnauthorized(error) || (error instanceof CodedError && error.code === CloudCode.signedOut)
    ? SyncStatus.authorizationFailed
    : SyncStatus.error;
