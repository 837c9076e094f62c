import { requireHandle } from '../../common/common';
import { tellFailure } from '../../common/tell_failure';
import { endsTransaction } from '../database/open';
import { type Change, type CloudChange, changeOf, fieldsOf, joinedTimes, timesOf } from './change';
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
 * How a list of changes from the cloud meets what is saved here. The cloud's order decides: of two
 * changes to one record the later one stands on every device. Own changes come back in the list too. What is
 * still to be sent has no place in that order yet, and counts by the time at which it was made.
 */
export class Merge {
  /** Records that this list has changed here already, so that whatever follows counts, own changes too. */
  private readonly touched = new Set<string>();
  /** When the cloud has got each record that this list holds as a new one, the last time. */
  private readonly inserted: Map<string, number>;
  private readonly deletedGroups: string[];
  private readonly lastOwn: number;
  private readonly arrived = new Set<string>();
  /** Records that an insertion of this list has brought, so that nothing is left of what another account made of them. */
  private readonly brought = new Set<string>();
  /** Own ones, and those of what was gone here by then. */
  private readonly deletions: Change[] = [];
  private readonly ownByRecord = new Map<string, CloudChange[]>();

  /**
   * `own` are those that come back, with their places in the queue. Up to `known` the history was here before, and comes
   * once more.
   */
  constructor(
    changes: CloudChange[],
    private readonly own: Map<CloudChange, number>,
    private readonly known: number,
    /** So far a merge had come that was broken off. What it did is here, and what a person has done since must stay. */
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

  /** Gives why the change could not be applied. It is then kept for the next pull and holds nothing up. */
  take(change: CloudChange): string | undefined {
    try {
      this.order.follow(change);
      const queuedAt = this.own.get(change);
      if (queuedAt !== undefined) markTaken(change.ExtId, queuedAt, change.Value);
      // It belongs to another account here, and this one had deleted it before any other device could have it.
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
    // What comes for something that is deleted here counts if that comes back.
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
   * A record that is missing here, has lost a secret, or is as another account has made it, is made anew from all that its
   * own history says, also when that is broken off and begins once more. At the end what is still to be sent follows.
   */
  private replay(change: CloudChange): void {
    const { ExtId: id, Action } = change;
    const unsent = unsentChanges(change);
    // What is to be sent of it may have been changed here before another account deleted it.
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

  /** Deleted here, and another account has brought it since: it becomes that of this account before it goes. */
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
    // What has been dragged into another account's group here stays there.
    const placed = isOwn ? left : this.order.withKnownGroup(left);
    this.restore(placed, isOwn, isDeletion(left) ? this.laterOwn(change) : []);
    if (left.Action === 'insert' && !isOwn) this.arrived.add(left.ExtId);
  }

  /** To be called after the last change: what own ones have come to use again is put back. */
  finish(): void {
    const remade = takeRemade();
    if (remade.length > 0) {
      repeatUnsent(remade);
      this.keepUsed(new Set(remade));
    }
    // A group that has come back since it was deleted, or is still to be sent anew, has all that stands in it.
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

  /** Deleted here before another account has brought them back, and in use by now: the others need them, too. */
  private keepUsed(remade: Set<string>): void {
    for (const deletion of queuedDeletions().map(changeOf)) {
      if (!remade.has(deletion.ExtId) || !findRecord(deletion.ExtId)) continue;
      withdrawDeletion(deletion);
      sendAgain(deletion);
    }
  }

  /** Others may have kept a host that an own change has made need the record, though the host is gone here. */
  private hasSpreadNeed({ ExtId, ServerSeq }: CloudChange): boolean {
    return [...this.ownByRecord.values()].some((changes) => {
      const last = changes.findLast(({ Action }) => Action === 'insert' || Action === 'update');
      return last !== undefined && last.ServerSeq > ServerSeq && needs(last, ExtId);
    });
  }

  /** What is deleted here, and a record has come to use elsewhere meanwhile: others may have let go of it, too. */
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

  /** The record as it was, and what others have changed of it since. */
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

  /** `later` are own changes of a record that another device has deleted without having heard of them. */
  private restore(change: Change, isOwn: boolean, later: Change[]): void {
    const waiting = isDeletion(change) ? unsentChanges(change) : [];
    const unsent = updatedFields(waiting);
    // What is made anew may be kept for what has been changed of it here.
    if (unsent.length > 0 && isRemade(change.ExtId)) repeatUnsent([change.ExtId]);
    const changed = [...updatedFields(later), ...unsent];
    restoreChange(
      isDeletion(change)
        ? { ...change, Value: JSON.stringify({ ...JSON.parse(change.Value), changed }) }
        : change,
    );
    this.touched.add(change.ExtId);
    if (!isOwn) {
      giveWay(change);
      forgetFailed(change);
    }
    const used = isDeletion(change) ? findRecord(change.ExtId) : undefined;
    // It is still in use here, and the others have deleted it by now. Whoever has it takes only what is newer than there,
    // and the place of a host, which may stand in another group.
    if (used) {
      const place = used.table === 'terminal' ? ['groupId'] : [];
      const changed = [...unsent, ...place];
      addQueue(used.table, 'insert', { ...used.value, changed, changedAt: joinedTimes(waiting) }, null);
    }
  }

  /** An own change is here already, unless those of others have been applied over it. */
  private isUndone(change: CloudChange): boolean {
    if (unsentChanges(change).some(({ Action }) => Action === 'delete')) return false;
    return this.touched.has(change.ExtId);
  }

  private isReplayed({ ExtId, ServerSeq }: CloudChange): boolean {
    return ServerSeq <= this.known && !this.touched.has(ExtId);
  }

  /** A merge that was broken off may have brought the record back, and never come to its deletion. */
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
      // What has been changed before that goes out first, for hosts that have come to need it elsewhere.
      return Action === 'delete' && unsent.every((one) => one.Action !== 'update');
    // A record that waits whole names its place too.
    return Action !== 'move' || unsent.every((one) => one.Action === 'move' || !namesPlace(one));
  }

  /**
   * What of a change still counts beside what has been done here and not been sent yet: of two changes of a field the later
   * one stands. An own change that comes back is older than all of that. Undefined when nothing counts.
   */
  private withoutNewer(change: CloudChange): Change | undefined {
    const isOwn = this.own.has(change);
    const unsent = unsentChanges(change);
    const later = this.laterOwn(change);
    // Only a new insertion undoes a deletion.
    if (isDeletion(change)) return [...later, ...unsent].some(isInsertion) ? undefined : change;
    if (unsent.length === 0) return change;
    const changedAt = timesOf(change);
    const newer = unsent.flatMap((one) => {
      const unsentAt = timesOf(one);
      return fieldsBeside(one, change).filter((name) => isOwn || unsentAt(name) > changedAt(name));
    });
    return withoutFields(change, [...later.flatMap((one) => fieldsBeside(one, change)), ...newer]);
  }
}

/** What a change sets of its record that still counts where another one has been made. */
function fieldsBeside(change: Change, other: Change): string[] {
  const stray = strayLogin(change, JSON.parse(other.Value));
  return fieldsOf(change).filter((name) => !stray.includes(name));
}

const isWhole = ({ TableName, ExtId }: Change) =>
  findRecord(ExtId) !== undefined && unreadableOf(TableName, ExtId).length === 0;

const isDeletion = ({ Action }: Change) => Action === 'delete';
const isInsertion = ({ Action }: Change) => Action === 'insert';

const updatedFields = (changes: Change[]) => [
  ...new Set(changes.filter(({ Action }) => Action === 'update').flatMap(fieldsOf)),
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

/** Changes that could not be applied last time; what the person has changed since stays. */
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
