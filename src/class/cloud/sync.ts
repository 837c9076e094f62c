import { requireHandle, sendToPage } from '../../common/common';
import { CodedError, tellFailure } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { type SyncEvent, SyncStatus } from '../../types/cloud_account';
import type { AppDatabase } from '../database/open';
import type { JsonStore } from '../storage/json_store';
import { type CloudAccount, cloudAccount } from './account';
import { type CloudChange, forgetSent, noteSent } from './changes';
import { Merge, retryFailed } from './merge';
import { markSent, type QueuedChange, queuedChanges } from './queue';
import { CloudCode, type CloudReply, isUnauthorized } from './request';

const POSITION = 'cloud.sync.lastServerSeq';
/** How far the history had been taken over when the person signed out. */
const SEEN = 'cloud.sync.seenServerSeq';

/** So many changes share one write to the disk; then the program beside it gets its turn. */
const CHANGES_AT_ONCE = 20;

type Report = (status: number, done: number, total: number, message: string) => void;

/** Brings the saved records of this installation and those of the cloud account together. */
export class RecordSync {
  /** A pull and a push never overlap; each waits for the one before. */
  private running: Promise<unknown> = Promise.resolve();
  /** What came from one account must not be taken over, or counted, for the next. */
  private requireSameAccount = () => {};

  constructor(
    private readonly store: JsonStore,
    private readonly database: AppDatabase,
    private readonly account: CloudAccount,
    private readonly notify: (event: SyncEvent) => void,
  ) {}

  /** Whether it got through; a background run reports to nobody. */
  pull(background = false): Promise<boolean> {
    return this.inTurn(() => this.runPull(this.reporter('pull', background)));
  }

  push(background = false): Promise<void> {
    return this.inTurn(() => this.runPush(this.reporter('push', background)));
  }

  private inTurn<T>(run: () => Promise<T>): Promise<T> {
    const result = this.running.then(() => {
      this.requireSameAccount = this.account.holdSession();
      return run();
    });
    this.running = result.catch(() => {});
    return result;
  }

  private reporter(type: SyncEvent['type'], background: boolean): Report {
    if (background) return () => {};
    return (status, done, total, message) => this.notify({ type, status, done, total, message });
  }

  private async runPull(report: Report): Promise<boolean> {
    report(SyncStatus.pending, 0, 0, '开始拉取');
    let done = 0;
    let total = 0;
    try {
      if (!(await this.account.isSignedIn())) {
        report(SyncStatus.authorizationFailed, 0, 0, '请先登录');
        return false;
      }
      const reply = await this.fetchChanges();
      if (reply.code !== CloudCode.success) {
        report(failureOf(reply), 0, 0, reply.message);
        return false;
      }
      retryFailed();
      const changes = inServerOrder(reply.data.items);
      if (changes.length === 0) {
        forgetSent();
        report(SyncStatus.none, 0, 0, '没有需要拉取的数据');
        return true;
      }
      total = changes.length;
      await this.takeOver(changes, (failure) => {
        done += 1;
        if (failure) report(SyncStatus.error, done, total, failure);
        else report(SyncStatus.loading, done, total, `已拉取${done}/${total}条数据`);
      });
      report(SyncStatus.success, done, total, '拉取完成');
      return true;
    } catch (error) {
      report(failureStatus(error), done, total, tellFailure(error));
      return false;
    }
  }

  private async runPush(report: Report): Promise<void> {
    report(SyncStatus.pending, 0, 0, '开始推送');
    let done = 0;
    let total = 0;
    try {
      if (!(await this.account.isSignedIn())) {
        report(SyncStatus.authorizationFailed, 0, 0, '请先登录');
        return;
      }
      const queued = queuedChanges();
      if (queued.length === 0) {
        report(SyncStatus.none, 0, 0, '没有需要推送的数据');
        return;
      }
      total = queued.length;
      noteSent(queued.map(asCloudChange));
      for (const change of queued) {
        done += 1;
        const reply = await this.send(change);
        if (reply.code !== CloudCode.success) {
          report(failureOf(reply), done, total, reply.message);
          return;
        }
        report(SyncStatus.loading, done, total, '推送中...');
      }
      markSent(queued);
      await this.catchUp(total);
      report(SyncStatus.success, total, total, '推送完成');
    } catch (error) {
      report(failureStatus(error), done, total, tellFailure(error));
    }
  }

  /**
   * Other devices may have pushed in the same minute, so that their changes stand between ours. Only the
   * service knows: everything since the old position is read once more, and what is foreign is applied.
   * When that fails, the position stays and the next pull does it.
   */
  private async catchUp(sent: number): Promise<void> {
    const reply = await this.fetchChanges().catch(() => null);
    if (reply?.code !== CloudCode.success) return;
    const changes = inServerOrder(reply.data.items);
    if (changes.length > 0) await this.takeOver(changes, () => {});
    else this.store.set(POSITION, this.readPosition() + sent);
  }

  private send({ tableName, extId, action, value }: QueuedChange): Promise<CloudReply> {
    return this.request('/cloud/sync/push', { action, extId, table: tableName, value });
  }

  private fetchChanges(): Promise<CloudReply<{ items: CloudChange[] }>> {
    return this.request('/cloud/sync/pull', { lastSeq: this.readPosition() });
  }

  private async request<T>(path: string, body: object): Promise<CloudReply<T>> {
    const reply = await this.account.request<T>(path, body);
    if (reply.code === CloudCode.success) this.requireSameAccount();
    return reply;
  }

  private async takeOver(changes: CloudChange[], onStep: (failure?: string) => void): Promise<void> {
    const { store } = this;
    const merge = new Merge(changes, store.get(SEEN, 0));
    for (let start = 0; start < changes.length; start += CHANGES_AT_ONCE) {
      this.requireSameAccount();
      const batch = changes.slice(start, start + CHANGES_AT_ONCE);
      this.database.transaction(() => {
        for (const change of batch) onStep(merge.take(change));
      });
      store.set(POSITION, Math.max(this.readPosition(), ...batch.map((change) => change.ServerSeq)));
      await new Promise((turn) => setImmediate(turn));
    }
    forgetSent();
    // Once the history before the sign-out has passed, every change from elsewhere counts again.
    if (store.has(SEEN) && this.readPosition() >= store.get<number>(SEEN)) store.delete(SEEN);
  }

  private readPosition(): number {
    return this.store.get<number>(POSITION, 0);
  }
}

export const recordSync = lazy(
  () =>
    new RecordSync(requireHandle('store'), requireHandle('dataSource'), cloudAccount(), (event) =>
      sendToPage('sync', event),
    ),
);

const asCloudChange = ({ tableName, extId, action, value }: QueuedChange) => ({
  TableName: tableName,
  ExtId: extId,
  Action: action,
  Value: value,
});

const inServerOrder = (items: CloudChange[] | null) =>
  (items ?? []).toSorted((one, other) => one.ServerSeq - other.ServerSeq);

const failureOf = (reply: CloudReply) =>
  reply.code === CloudCode.signedOut ? SyncStatus.authorizationFailed : SyncStatus.error;

const failureStatus = (error: unknown) =>
  isUnauthorized(error) || (error instanceof CodedError && error.code === CloudCode.signedOut)
    ? SyncStatus.authorizationFailed
    : SyncStatus.error;
