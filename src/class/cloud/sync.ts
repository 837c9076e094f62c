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
  /** What came from one account must not be taken over, or counted, for the next. */
  private requireSameAccount = () => {};
  private readonly history: SyncHistory;
  /** The records of which a change can't be read any more, until somebody has been told. */
  private readonly lost = new Set<string>();

  constructor(
    store: JsonStore,
    private readonly database: AppDatabase,
    private readonly account: CloudAccount,
    private readonly notify: (event: SyncEvent) => void,
  ) {
    this.history = new SyncHistory(store);
  }

  /** Whether it got through; a background run reports to nobody. */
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
    // What the service has refused is not done.
    let sent = 0;
    let total = 0;
    try {
      await this.meetAccount();
      // Nothing old goes out over what is newer elsewhere, nor once more what the service had taken before it broke off.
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
   * service knows: everything since the old position is read once more, and what is foreign is applied.
   * When that fails, the position stays and the next pull does it.
   */
  private async catchUp(sent: number): Promise<void> {
    const changes = await this.fetchChanges().catch(() => null);
    if (!changes) return;
    await this.takeOver(changes);
    if (changes.length === 0 && sent > 0) this.history.reach(this.history.position + sent);
  }

  /** Fails while nobody is signed in. What the account before has left counts for that one only. */
  private async meetAccount(): Promise<void> {
    if (!(await this.account.isSignedIn())) throw signedOut();
    // A person may ask for a sync before the program's start has come to this.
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
   * The account has been deleted and made anew: all that is here goes there once more. Until that is queued, each sync
   * finds out again.
   */
  private async fillCloud(): Promise<void> {
    forgetNumbered(this.history.account);
    await queueOwnRecords();
    this.history.restart();
  }

  /**
   * Gives why the service refused the change. Later ones that are about the same record, or refer to it, then
   * wait with it and hold nobody else up.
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
   * Everything since the position, in the cloud's order. The service may hand it out in parts, but which of
   * two changes to a record stands shows only in the whole.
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
    // As the cloud has it: the merge may put others of its fields in.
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
      // What is broken off before comes once more, since the end of a merge needs the whole list.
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

/** More of them would hide what is to be done. */
const TOLD_AT_ONCE = 5;

/** One a line. What waits for the same reason has the same words. */
function tellAll(refusals: string[]): string {
  const all = [...new Set(refusals)];
  const more = all.length > TOLD_AT_ONCE ? [`… (${all.length})`] : [];
  return [...all.slice(0, TOLD_AT_ONCE), ...more].join('\n');
}

/** Every device would take the empty text for the secret that is missing here. */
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
