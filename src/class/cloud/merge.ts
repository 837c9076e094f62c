import { requireHandle } from '../../common/common';
import { tellFailure } from '../../common/tell_failure';
import { endsTransaction } from '../database/open';
import {
  type Change,
  type CloudChange,
  changeOf,
  fieldsOf,
  isBefore,
  joinedTimes,
  namedFields,
  timesOf,
} from './change';
import { joinDoubles } from './doubles';
import { forgetDeleted, meetReturned, noteAges, replaceReturned, sendAgain } from './field_ages';
import { takeGroupsOver } from './first_order';
import type { ListOrder } from './list_order';
import {
  forgetFailed,
  noteDoubtful,
  noteFailed,
  noteMissed,
  takeDoubtful,
  takeFailed,
  takeMissed,
} from './noted_changes';
import { addQueue, markTaken, queuedDeletions } from './queue';
import { isRemade, noteRemade, takeRemade } from './record_owners';
import { restoreChange } from './restore';
import { showOrder } from './shown_lists';
import { findRecord, syncedKind, unreadableOf } from './synced_records';
import { needs, strayLogin } from './taken_login';
import { giveWay, repeatUnsent, unsentChanges, withdrawDeletion } from './unsent';

/**
 * Merges a list of changes from the cloud into what is saved here. The cloud's order decides: of two changes
 * to one record the later one wins on every device. The list also contains this device's own changes. Changes
 * that still have to be sent have no place in that order yet, and count by the time at which they were made.
 */
export class Merge {
  /**
   * Records that this list has already changed here. All later changes of them have to be made too, even own
   * ones.
   */
  private readonly touched = new Set<string>();
  /** For each record that this list inserts, the number of its last insertion. */
  private readonly inserted: Map<string, number>;
  private readonly deletedGroups: string[];
  private readonly lastOwn: number;
  private readonly arrived = new Set<string>();
  /**
   * Records that this list has inserted. Before the first insertion, what another account made of the record
   * is dropped.
   */
  private readonly brought = new Set<string>();
  /** Own deletions, and deletions of records that no longer existed here. */
  private readonly deletions: Change[] = [];
  private readonly ownByRecord = new Map<string, CloudChange[]>();

  /**
   * `own` are the changes in the list that this device has sent, with their places in the queue. Changes up
   * to `known` had been taken over before, and come once more.
   */
  constructor(
    changes: CloudChange[],
    private readonly own: Map<CloudChange, number>,
    private readonly known: number,
    /**
     * An earlier merge that was broken off had got this far. Its changes are made, and what a person has
     * changed since must stay.
     */
    private readonly taken: number,
    private readonly order: ListOrder,
  ) {
    const insertions = changes.filter(({ Action }) => Action === 'insert');
    this.inserted = new Map(insertions.map(({ ExtId, ServerSeq }) => [ExtId, ServerSeq]));
    this.deletedGroups = changes
      .filter((change) => isDeletion(change) && change.TableName.endsWith('_group'))
      .map(({ ExtId }) => ExtId);
    for (const change of own.keys())
      this.ownByRecord.set(change.ExtId, [...(this.ownByRecord.get(change.ExtId) ?? []), change]);
    this.lastOwn = [...own.keys()].at(-1)?.ServerSeq ?? 0;
  }

  /**
   * Makes a change here. If it can't be made, gives the reason; the change is then kept for the next pull and
   * holds up no others.
   */
  take(change: CloudChange): string | undefined {
    try {
      this.order.follow(change);
      const queuedAt = this.own.get(change);
      if (queuedAt !== undefined) markTaken(change.ExtId, queuedAt, change.Value);
      // Here the record belongs to another account. This account had deleted it before any other device could
      // get it.
      if (!this.inserted.has(change.ExtId) && isRemade(change.ExtId)) return undefined;
      if (isDeletion(change) && (queuedAt !== undefined || !findRecord(change.ExtId)))
        this.deletions.push(change);
      const isFirst = change.Action === 'insert' && !this.brought.has(change.ExtId);
      if (isFirst) this.brought.add(change.ExtId);
      if (change.ServerSeq > this.known && change.ServerSeq <= this.taken) {
        this.recall(change);
        return undefined;
      }
      if (isFirst && isRemade(change.ExtId)) replaceReturned(change);
      const isOlder = meetReturned(change);
      if (change.ServerSeq <= this.known || this.isReplaced(change)) this.replay(change);
      else this.apply(change);
      if (!this.isReplayed(change)) this.note(change);
      if (isOlder) sendAgain(change);
      return undefined;
    } catch (error) {
      if (endsTransaction(requireHandle('dataSource'), error)) throw error;
      noteFailed(change);
      return tellFailure(error);
    }
  }

  private note(change: CloudChange): void {
    noteAges(change);
    // A change of a record that is deleted here is kept, in case the record comes back.
    const mayComeBack = !isDeletion(change) && syncedKind(change.TableName)?.findDeleted;
    const isMissed = mayComeBack && !this.own.has(change) && !findRecord(change.ExtId);
    const left = isMissed ? this.withoutNewer(change) : undefined;
    if (left) noteMissed({ ...change, ...left });
  }

  private recall(change: CloudChange): void {
    if (this.own.has(change)) return;
    this.touched.add(change.ExtId);
    if (change.Action === 'insert') this.arrived.add(change.ExtId);
  }

  /**
   * Handles a change that comes once more. A record that is missing here, has lost a secret, or was changed
   * by another account is rebuilt from its whole history, even if that is broken off and begins again. At the
   * end, changes that still have to be sent are made on top.
   */
  private replay(change: CloudChange): void {
    const { ExtId: id, Action } = change;
    const unsent = unsentChanges(change);
    // If a deletion still has to be sent, the record isn't missing. It may have been changed here before
    // another account deleted it.
    const isMissing = !isWhole(change) && !unsent.some(isDeletion);
    if (Action === 'insert' && isMissing && !isRemade(id)) noteRemade(id);
    if (!isRemade(id)) this.apply(change);
    else if (!isDeletion(change)) {
      restoreChange(this.order.withKnownGroup(change));
      forgetFailed(change);
      this.touched.add(id);
      if (Action === 'insert') this.arrived.add(id);
    } else if (this.isLastDeletion(change)) this.apply(change);
  }

  /**
   * Whether the record was deleted here and then brought back by another account. It is rebuilt as this
   * account has it, and then deleted.
   */
  private isReplaced(change: CloudChange): boolean {
    const { ExtId: id } = change;
    return this.inserted.has(id) && isRemade(id) && unsentChanges(change).some(isDeletion);
  }

  private apply(change: CloudChange): void {
    const newest = this.isToDo(change) ? this.withoutNewer(change) : undefined;
    const left = newest && withoutFields(newest, strayLogin(newest));
    if (!left) return;
    const isOwn = this.own.has(change);
    const record = isDeletion(left) && !isOwn ? findRecord(left.ExtId) : undefined;
    if (record && change.ServerSeq < this.lastOwn) noteDoubtful(change, record.value);
    // A record that was dragged into another account's group here stays there.
    const placed = isOwn ? left : this.order.withKnownGroup(left);
    this.restore(placed, isOwn, isDeletion(left) ? this.laterOwn(change) : []);
    if (left.Action === 'insert' && !isOwn) this.arrived.add(left.ExtId);
  }

  /** Call this after the last change. It restores deleted records that own changes have come to use again. */
  finish(): void {
    const remade = takeRemade();
    if (remade.length > 0) {
      repeatUnsent(remade);
      this.keepUsed(new Set(remade));
    }
    // Groups that have come back after their deletion, or still have to be sent again, get their records
    // back.
    const groups = [...remade, ...this.deletedGroups.filter((id) => findRecord(id))];
    if (groups.length > 0) takeGroupsOver(requireHandle('dataSource'), this.order, groups);
    for (const { deletion, record } of takeDoubtful()) {
      if (findRecord(deletion.ExtId)) continue;
      this.putBack(deletion, record);
      if (this.hasSpreadNeed(deletion)) sendAgain(deletion);
      else this.restore(deletion, false, []);
    }
    this.bringBack([...queuedDeletions().map(changeOf), ...this.deletions.toReversed()]);
    forgetDeleted();
    joinDoubles(this.arrived, new Set(this.ownByRecord.keys()));
    showOrder(this.order);
  }

  /**
   * For records that were deleted here, brought back by another account, and are used by now: withdraws the
   * deletion, and sends the records again, since the other devices need them too.
   */
  private keepUsed(remade: Set<string>): void {
    for (const deletion of queuedDeletions().map(changeOf)) {
      if (!remade.has(deletion.ExtId) || !findRecord(deletion.ExtId)) continue;
      withdrawDeletion(deletion);
      sendAgain(deletion);
    }
  }

  /**
   * Whether an own change made a host need the deleted record. Other devices may still have that host, even
   * if it is gone here.
   */
  private hasSpreadNeed({ ExtId, ServerSeq }: CloudChange): boolean {
    return [...this.ownByRecord.values()].some((changes) => {
      const last = changes.findLast(({ Action }) => Action === 'insert' || Action === 'update');
      return last !== undefined && last.ServerSeq > ServerSeq && needs(last, ExtId);
    });
  }

  /**
   * Restores deleted records that another record has come to use elsewhere, and sends them again, since other
   * devices may have deleted them too.
   */
  private bringBack(deletions: Change[]): void {
    for (const deletion of deletions) {
      const { TableName, ExtId, Value } = deletion;
      const record = syncedKind(TableName)?.findDeleted?.(ExtId, JSON.parse(Value) as never);
      if (!record || findRecord(ExtId)) continue;
      withdrawDeletion(deletion);
      this.putBack(deletion, { id: ExtId, ...record });
      sendAgain(deletion);
    }
  }

  /** Restores the record as it was, and then makes the changes that others have made to it since. */
  private putBack(deletion: Change, record: object): void {
    restoreChange({ ...deletion, Action: 'insert', Value: JSON.stringify(record) });
    for (const change of takeMissed(deletion.ExtId)) {
      this.restore(change, false, []);
      noteAges(change);
    }
  }

  private isToDo(change: CloudChange): boolean {
    return this.own.has(change) ? this.isUndone(change) : this.isNews(change);
  }

  private laterOwn({ ExtId, ServerSeq }: CloudChange): CloudChange[] {
    return (this.ownByRecord.get(ExtId) ?? []).filter((own) => own.ServerSeq > ServerSeq);
  }

  /** `later` are own changes of a record that another device has deleted before it could get them. */
  private restore(change: Change, isOwn: boolean, later: Change[]): void {
    const waiting = isDeletion(change) ? unsentChanges(change) : [];
    const unsent = updatedFields(waiting);
    // A record that is rebuilt may be kept because of what was changed here, so those changes are made first.
    if (unsent.length > 0 && isRemade(change.ExtId)) repeatUnsent([change.ExtId]);
    const changed = updatedFields([...later, ...waiting].filter((one) => !isBefore(one, change)));
    // A host that another device brings back is as it was there. What was changed here before its deletion
    // comes on top.
    const isBack = !isOwn && isReturn(change) && !findRecord(change.ExtId);
    if (isBack) giveWay(change);
    restoreChange(
      isDeletion(change)
        ? { ...change, Value: JSON.stringify({ ...JSON.parse(change.Value), changed }) }
        : change,
    );
    if (isBack) repeatUnsent([change.ExtId]);
    this.touched.add(change.ExtId);
    if (!isOwn) {
      giveWay(change);
      forgetFailed(change);
    }
    const used = isDeletion(change) ? findRecord(change.ExtId) : undefined;
    // The record is still used here, but the others have deleted it by now, so it is sent again. Devices that
    // still have it take only the fields that are newer here and, for a host, its group, which may be another
    // one.
    if (used) {
      const place = used.table === 'terminal' ? ['groupId'] : [];
      const changed = [...unsent, ...place];
      addQueue(used.table, 'insert', { ...used.value, changed, changedAt: joinedTimes(waiting) }, null);
    }
  }

  /**
   * Whether an own change has to be made again. It is in place already, unless changes from elsewhere have
   * been made over it.
   */
  private isUndone(change: CloudChange): boolean {
    if (unsentChanges(change).some(({ Action }) => Action === 'delete')) return false;
    return this.touched.has(change.ExtId);
  }

  private isReplayed({ ExtId, ServerSeq }: CloudChange): boolean {
    return ServerSeq <= this.known && !this.touched.has(ExtId);
  }

  /**
   * Whether a deletion is the last word on its record in this list. A merge that was broken off may have
   * inserted the record and never come to its deletion.
   */
  private isLastDeletion({ ExtId, Action, ServerSeq }: CloudChange): boolean {
    return Action === 'delete' && ServerSeq > (this.inserted.get(ExtId) ?? 0);
  }

  private isNews(change: CloudChange): boolean {
    const { ExtId, Action } = change;
    const unsent = unsentChanges(change);
    const isHere = unsent.length > 0 || (findRecord(ExtId) && !this.isLastDeletion(change));
    if (this.isReplayed(change) && isHere) return false;
    // A record that is deleted here can't take the change, and will soon be deleted everywhere.
    if (unsent.some((one) => one.Action === 'delete'))
      // If it was also changed before, that change goes out first, since hosts elsewhere may have come to
      // need the record.
      return Action === 'delete' && unsent.every((one) => !isUpdate(one) && !isBefore(change, one));
    // A record that still has to be sent whole names its group too, so it outweighs a move from elsewhere.
    return Action !== 'move' || !unsent.some((one) => isInsertion(one) && namesPlace(one));
  }

  /**
   * The part of a change that still counts beside own changes that came later or still have to be sent: of
   * two changes to a field the later one wins. An own change in the list is older than everything that is
   * still to be sent. Undefined when nothing counts.
   */
  private withoutNewer(change: CloudChange): Change | undefined {
    const isOwn = this.own.has(change);
    const unsent = unsentChanges(change);
    const later = this.laterOwn(change);
    // Only an insertion undoes a deletion: that of a new record, or of one that is back for a newer change.
    if (isDeletion(change)) {
      const standing = unsent.filter((one) => !isReturn(one) || !isBefore(one, change));
      return [...later, ...standing].some(isInsertion) ? undefined : change;
    }
    if (unsent.length === 0) return change;
    const changedAt = timesOf(change);
    const newer = unsent.flatMap((one) => {
      const unsentAt = timesOf(one);
      return fieldsBeside(one, change).filter((name) => isOwn || unsentAt(name) > changedAt(name));
    });
    return withoutFields(change, [...later.flatMap((one) => fieldsBeside(one, change)), ...newer]);
  }
}

/** The fields that a change sets and that still count for the record as the other change makes it. */
function fieldsBeside(change: Change, other: Change): string[] {
  const stray = strayLogin(change, JSON.parse(other.Value));
  return fieldsOf(change).filter((name) => !stray.includes(name));
}

const isWhole = ({ TableName, ExtId }: Change) =>
  findRecord(ExtId) !== undefined && unreadableOf(TableName, ExtId).length === 0;

const isDeletion = ({ Action }: Change) => Action === 'delete';
const isInsertion = ({ Action }: Change) => Action === 'insert';
const isUpdate = ({ Action }: Change) => Action === 'update';
/** Whether the change sends a record again that others had deleted. */
const isReturn = (change: Change) => isInsertion(change) && namedFields(change) !== undefined;

/** The fields that were changed in records which others have, too. */
const updatedFields = (changes: Change[]) => [
  ...new Set(changes.filter((change) => isUpdate(change) || isReturn(change)).flatMap(fieldsOf)),
];

const namesPlace = (change: Change) =>
  fieldsOf(change).some((name) => name === 'groupId' || name === 'parentId');

function withoutFields(change: Change, names: string[]): Change | undefined {
  const fields = fieldsOf(change);
  const changed = fields.filter((name) => !names.includes(name));
  if (changed.length === fields.length) return change;
  if (changed.length === 0) return undefined;
  return { ...change, Value: JSON.stringify({ ...JSON.parse(change.Value), changed }) };
}

/**
 * Tries the changes again that could not be made last time. Records that the person has changed since are
 * left alone.
 */
export function retryFailed(): void {
  requireHandle('dataSource').transaction(() => {
    for (const change of takeFailed()) {
      if (unsentChanges(change).length > 0) continue;
      try {
        restoreChange(change);
      } catch (error) {
        if (endsTransaction(requireHandle('dataSource'), error)) throw error;
        console.error('cloud sync error:', error);
      }
    }
  });
}
