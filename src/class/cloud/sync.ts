import { and, asc, eq, lte } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { CloudSync } from '../../entity/cloud_sync';
import { type SyncEvent, SyncStatus } from '../../types/cloud_account';
import type { CloudAccount } from './account';
import {
  type CloudChange,
  forgetAccepted,
  forgetFailed,
  noteAccepted,
  noteFailed,
  takeAccepted,
  takeFailed,
} from './changes';
import { SyncState } from './queue';
import { CloudCode, type CloudReply, isUnauthorized } from './request';
import { restoreChange } from './restore';

const POSITION = 'cloud.sync.lastServerSeq';
/** How far the history had been taken over when the person signed out. */
const SEEN = 'cloud.sync.seenServerSeq';
const HISTORY_POLICY = 'app.agent.history.';

type Report = (status: number, done: number, total: number, message: string) => void;
type QueuedChange = typeof CloudSync.$inferSelect;

interface Applied {
  position: number;
  changedHistoryPolicy: boolean;
}

/** Brings the saved records of this installation and those of the cloud account together. */
export class RecordSync {
  /** A pull and a push never overlap; each waits for the one before. */
  private running: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly account: CloudAccount,
    private readonly notify: (event: SyncEvent) => void,
    /** The rules of the agent's history have come from elsewhere and want to be followed. */
    private readonly onHistoryPolicy: () => void,
  ) {}

  /** Whether it got through; a background run reports to nobody. */
  pull(background = false): Promise<boolean> {
    return this.inTurn(() => this.runPull(this.reporter('pull', background)));
  }

  push(background = false): Promise<void> {
    return this.inTurn(() => this.runPush(this.reporter('push', background)));
  }

  private inTurn<T>(run: () => Promise<T>): Promise<T> {
    const result = this.running.then(run);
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
      const reply = await this.fetchChanges(readPosition());
      if (reply.code !== CloudCode.success) {
        report(failureOf(reply), 0, 0, reply.message);
        return false;
      }
      const changes = inServerOrder(reply.data.items);
      if (changes.length === 0) {
        report(SyncStatus.none, 0, 0, '没有需要拉取的数据');
        return true;
      }
      total = changes.length;
      const applied = this.apply(changes, (count, failure) => {
        done = count;
        if (failure) report(SyncStatus.error, done, total, failure);
        else report(SyncStatus.loading, done, total, `已拉取${done}/${total}条数据`);
      });
      finishReplay(applied.position);
      if (applied.changedHistoryPolicy) this.onHistoryPolicy();
      report(SyncStatus.success, done, total, '拉取完成');
      return true;
    } catch (error) {
      report(failureStatus(error), done, total, messageOf(error));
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
      const rows = pendingRows();
      if (rows.length === 0) {
        report(SyncStatus.none, 0, 0, '没有需要推送的数据');
        return;
      }
      total = rows.length;
      for (const row of rows) {
        done += 1;
        const reply = await this.account.request('/cloud/sync/push', {
          action: row.action,
          extId: row.extId,
          table: row.tableName,
          value: row.value,
        });
        if (reply.code !== CloudCode.success) {
          report(failureOf(reply), done, total, reply.message);
          return;
        }
        noteAccepted({ TableName: row.tableName, ExtId: row.extId, Action: row.action, Value: row.value });
        report(SyncStatus.loading, done, total, '推送中...');
      }
      markSent(rows.at(-1));
      await this.catchUp(rows.length);
      report(SyncStatus.success, total, total, '推送完成');
    } catch (error) {
      report(failureStatus(error), done, total, messageOf(error));
    }
  }

  /**
   * Other devices may have pushed in the same minute, so that their changes stand between ours. Only the
   * service knows: everything since the old position is read once more, and what is foreign is applied.
   * When that fails, the position stays and the next pull does it.
   */
  private async catchUp(sent: number): Promise<void> {
    const position = readPosition();
    const reply = await this.fetchChanges(position).catch(() => null);
    if (reply?.code !== CloudCode.success) return;
    const changes = inServerOrder(reply.data.items);
    const applied = this.apply(changes, () => {});
    if (applied.position === position) requireHandle('store').set(POSITION, position + sent);
    forgetAccepted();
    if (applied.changedHistoryPolicy) this.onHistoryPolicy();
  }

  private fetchChanges(lastSeq: number): Promise<CloudReply<{ items: CloudChange[] }>> {
    return this.account.request('/cloud/sync/pull', { lastSeq });
  }

  /** Takes the changes over one by one; one that fails is kept for the next pull and holds nothing up. */
  private apply(changes: CloudChange[], onStep: (done: number, failure?: string) => void): Applied {
    retryFailed();
    const seen = requireHandle('store').get<number>(SEEN, 0);
    const own = new Set(changes.filter(takeAccepted));
    const lastOwn = new Map([...own].map((change) => [kindOf(change), change.ServerSeq]));
    let changedHistoryPolicy = false;
    changes.forEach((change, index) => {
      // A change of ours that the service numbered later is already here, and is what must remain.
      const superseded = change.ServerSeq <= (lastOwn.get(kindOf(change)) ?? 0);
      const replayed = change.ServerSeq <= seen && hasPending(change);
      if (superseded || replayed) {
        onStep(index + 1);
        return;
      }
      try {
        restoreChange(change);
        dropPending(change);
        forgetFailed(change);
        changedHistoryPolicy ||= change.TableName === 'config' && change.ExtId.startsWith(HISTORY_POLICY);
        onStep(index + 1);
      } catch (error) {
        noteFailed(change);
        onStep(index + 1, messageOf(error));
      }
    });
    const position = Math.max(readPosition(), ...changes.slice(-1).map((change) => change.ServerSeq));
    if (changes.length > 0) requireHandle('store').set(POSITION, position);
    return { position, changedHistoryPolicy };
  }
}

const readPosition = () => requireHandle('store').get<number>(POSITION, 0);

/** Two changes of one kind to one record: the later one replaces the earlier. */
const kindOf = ({ TableName, ExtId, Action }: CloudChange) => JSON.stringify([TableName, ExtId, Action]);

const inServerOrder = (items: CloudChange[] | null) =>
  (items ?? []).toSorted((one, other) => one.ServerSeq - other.ServerSeq);

const failureOf = (reply: CloudReply) =>
  reply.code === CloudCode.signedOut ? SyncStatus.authorizationFailed : SyncStatus.error;

const failureStatus = (error: unknown) =>
  isUnauthorized(error) ? SyncStatus.authorizationFailed : SyncStatus.error;

function retryFailed(): void {
  for (const change of takeFailed()) {
    try {
      restoreChange(change);
    } catch (error) {
      console.error('cloud sync error:', error);
    }
  }
}

/** Once the history before the sign-out has passed, every change from elsewhere counts again. */
function finishReplay(position: number): void {
  const store = requireHandle('store');
  if (store.has(SEEN) && position >= store.get<number>(SEEN)) store.delete(SEEN);
}

function pendingRows(): QueuedChange[] {
  const pending = eq(CloudSync.synced, SyncState.Pending);
  return requireHandle('dataSource')
    .select()
    .from(CloudSync)
    .where(pending)
    .orderBy(asc(CloudSync.seq))
    .all();
}

/** What was queued while the others were sent has a higher number, and waits for the next push. */
function markSent(last: QueuedChange | undefined): void {
  requireHandle('dataSource')
    .update(CloudSync)
    .set({ synced: SyncState.Synced })
    .where(and(eq(CloudSync.synced, SyncState.Pending), lte(CloudSync.seq, last?.seq ?? 0)))
    .run();
}

const pendingOf = ({ TableName, ExtId }: CloudChange) =>
  and(
    eq(CloudSync.tableName, TableName),
    eq(CloudSync.extId, ExtId),
    eq(CloudSync.synced, SyncState.Pending),
  );

function hasPending(change: CloudChange): boolean {
  const found = requireHandle('dataSource')
    .select({ id: CloudSync.id })
    .from(CloudSync)
    .where(pendingOf(change));
  return found.get() !== undefined;
}

/** A change from elsewhere wins over one of ours that has not been sent yet. */
function dropPending(change: CloudChange): void {
  requireHandle('dataSource').delete(CloudSync).where(pendingOf(change)).run();
}
