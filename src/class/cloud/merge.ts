import { and, eq } from 'drizzle-orm';
import { requireHandle } from '../../common/common';
import { tellFailure } from '../../common/errors';
import { CloudSync } from '../../entity/cloud_sync';
import { type Change, type CloudChange, findOwn, forgetFailed, noteFailed, takeFailed } from './changes';
import { addQueue, isWaiting, queuedActions, queuedChanges } from './queue';
import { restoreChange } from './restore';
import { findRecord, type SyncedRecord } from './synced_records';

/**
 * How a list of changes from the cloud meets what is saved here. The cloud's order decides: of two
 * changes to one record the later one stands on every device. Own changes come back in the list too.
 */
export class Merge {
  private readonly own: Set<CloudChange>;
  private readonly ownDeletions: Set<string>;
  /** Records that this list has changed here already, so that whatever follows counts, own changes too. */
  private readonly touched = new Set<string>();
  private othersDeletedGroup = false;

  /** Up to `known` the history was here before the person signed out, and comes once more. */
  constructor(
    changes: CloudChange[],
    private readonly known: number,
  ) {
    this.own = findOwn(changes);
    this.ownDeletions = new Set(
      [...this.own].filter(({ Action }) => Action === 'delete').map(({ ExtId }) => ExtId),
    );
  }

  /** Gives why the change could not be applied. It is then kept for the next pull and holds nothing up. */
  take(change: CloudChange): string | undefined {
    try {
      if (!this.own.has(change)) this.takeForeign(change);
      else if (this.isUndone(change)) this.restore(change);
      return undefined;
    } catch (error) {
      noteFailed(change);
      return tellFailure(error);
    }
  }

  private takeForeign(change: CloudChange): void {
    if (!this.isNews(change)) return;
    if (change.Action === 'delete' && change.TableName.endsWith('_group')) {
      this.othersDeletedGroup = true;
      keepUnsent(change.ExtId, () => this.restore(change));
    } else {
      this.restore(change);
    }
    dropWaiting(change);
    forgetFailed(change);
    const record = this.isInGroupDeletedHere(change) ? findRecord(change.ExtId) : undefined;
    if (record) saveOutsideGroups(record);
  }

  private restore(change: CloudChange): void {
    restoreChange(change);
    this.touched.add(change.ExtId);
  }

  /** The cloud gets the deletion later than the change, and the record would go with the group everywhere. */
  private isInGroupDeletedHere({ Value }: CloudChange): boolean {
    const { groupId, parentId, targetGroupId, newParentId } = JSON.parse(Value);
    const group = String(groupId ?? parentId ?? targetGroupId ?? newParentId ?? '');
    return (
      this.ownDeletions.has(group) || queuedActions(requireHandle('dataSource'), group).includes('delete')
    );
  }

  /** An own change is here already, unless those of others have been applied over it. */
  private isUndone(change: CloudChange): boolean {
    if (waitingActions(change).length > 0) return false;
    if (this.touched.has(change.ExtId)) return true;
    return this.othersDeletedGroup && change.Action === 'insert' && !findRecord(change.ExtId);
  }

  /** Whether an own change of the record came to the cloud later. Only a new insertion undoes a deletion. */
  private isOverruled({ ExtId, Action, ServerSeq }: CloudChange): boolean {
    return [...this.own].some(
      (one) =>
        one.ExtId === ExtId && one.ServerSeq > ServerSeq && (Action !== 'delete' || one.Action === 'insert'),
    );
  }

  private isNews(change: CloudChange): boolean {
    const { ExtId, Action, ServerSeq } = change;
    const waiting = waitingActions(change);
    const isReplayed = ServerSeq <= this.known && !this.touched.has(ExtId);
    if (isReplayed && (waiting.length > 0 || findRecord(ExtId))) return false;
    // What waits was made upon an own change that the cloud got later than this one.
    if (waiting.length > 0 && this.isOverruled(change)) return false;
    // A record that is deleted here can't take the change, and will soon be deleted everywhere.
    if (waiting.includes('delete')) return Action === 'delete';
    // A record that waits names its place too.
    return Action !== 'move' || waiting.every((action) => action === 'move');
  }
}

/** Changes that could not be applied last time; what the person has changed since stays. */
export function retryFailed(): void {
  requireHandle('dataSource').transaction(() => {
    for (const change of takeFailed()) {
      if (waitingActions(change).length > 0) continue;
      try {
        restoreChange(change);
      } catch (error) {
        console.error('cloud sync error:', error);
      }
    }
  });
}

/**
 * What the person has changed here and not sent yet outlives the deletion of its group by others, and comes
 * back to them too.
 */
function keepUnsent(groupId: string, deleteGroup: () => void): void {
  const unsent = findRecord(groupId)
    ? queuedChanges().map(({ extId }) => (extId === groupId ? undefined : findRecord(extId)))
    : [];
  deleteGroup();
  for (const record of unsent) {
    if (record && !findRecord(record.value.id)) saveOutsideGroups(record);
  }
}

function saveOutsideGroups({ table, value }: SyncedRecord): void {
  const loose = { ...value, groupId: '', parentId: '' };
  const change = { TableName: table, ExtId: value.id, Action: 'insert', Value: JSON.stringify(loose) };
  restoreChange(change);
  dropWaiting(change);
  addQueue(table, 'insert', loose, null);
}

const waitingFor = ({ TableName, ExtId }: Change) =>
  and(eq(CloudSync.tableName, TableName), eq(CloudSync.extId, ExtId), isWaiting());

/** What has been done to the record here and not been sent yet. */
function waitingActions(change: Change): string[] {
  const waiting = requireHandle('dataSource')
    .select({ action: CloudSync.action })
    .from(CloudSync)
    .where(waitingFor(change));
  return waiting.all().map(({ action }) => action);
}

/** A change from elsewhere wins over what has not been sent yet. */
function dropWaiting(change: Change): void {
  requireHandle('dataSource').delete(CloudSync).where(waitingFor(change)).run();
}
