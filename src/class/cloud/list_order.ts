import { type ListPositions, listName } from '../ordered_tree/list_positions';
import type { Change, CloudChange } from './change';
import { namedId } from './synced_kind';
import { syncedKind, syncedKinds } from './synced_records';

/** The names that changes use for the group that a record stands in. */
const GROUP_FIELDS = ['groupId', 'parentId', 'targetGroupId', 'newParentId'];

/**
 * The lists that people put in order, built from the changes in the cloud alone. A move counts its place in
 * the list of the device that it was made on, and other devices may have had another list. So every device
 * makes all changes here, in the cloud's order, and ends with the same lists as the others.
 */
export class ListOrder {
  private readonly lists: Map<string, string[]>;
  /** The name of the list that a record stands in. */
  private readonly listOf = new Map<string, string>();

  /** `position` is the number of the last change that the lists contain. */
  constructor(
    lists: Iterable<[name: string, ids: string[]]>,
    public position: number,
  ) {
    this.lists = new Map([...lists].map(([name, ids]) => [name, [...ids]]));
    for (const [name, ids] of this.lists) for (const id of ids) this.listOf.set(id, name);
  }

  /** Changes that are contained already are skipped, since the history may come once more. */
  follow(change: CloudChange): void {
    if (change.ServerSeq <= this.position) return;
    this.position = change.ServerSeq;
    this.take(change);
  }

  copy(): ListOrder {
    return new ListOrder(this.lists, this.position);
  }

  entries(): [name: string, ids: string[]][] {
    return [...this.lists];
  }

  /** The name of the list that a record stands in; undefined for a record that the account doesn't know. */
  listWith(id: string): string | undefined {
    return this.listOf.get(id);
  }

  /**
   * Puts a record behind the first of these neighbours that is in its list, or at the beginning. Gives the
   * new place, counted from 0, or undefined when the record stands there already.
   */
  putBehind(id: string, neighbours: Iterable<string>): number | undefined {
    const list = this.listOf.get(id) ?? '';
    const ids = this.lists.get(list) ?? [];
    const neighbour = this.findIn(list, neighbours);
    if (ids[ids.lastIndexOf(id) - 1] === neighbour) return undefined;
    this.takeOut(id);
    const place = neighbour === undefined ? 0 : ids.lastIndexOf(neighbour) + 1;
    this.put(id, list, place);
    return place;
  }

  private findIn(list: string, ids: Iterable<string>): string | undefined {
    for (const id of ids) if (this.listOf.get(id) === list) return id;
    return undefined;
  }

  /**
   * A record in a group that this account doesn't know goes to the top. That holds even if the group exists
   * here for another account: the record's place must not depend on which account was here first.
   */
  withKnownGroup(change: Change): Change {
    const value = JSON.parse(change.Value);
    const strange = GROUP_FIELDS.filter((name) => value[name] && !this.listOf.has(value[name]));
    if (strange.length === 0) return change;
    const top = Object.fromEntries(strange.map((name) => [name, '']));
    return { ...change, Value: JSON.stringify({ ...value, ...top }) };
  }

  take({ TableName, ExtId, Action, Value }: Change): void {
    const value = JSON.parse(Value);
    // Groups of hosts are moved under the table name of hosts.
    const isHostGroup = TableName === 'terminal' && Action === 'move' && value.type === 'group';
    const places = syncedKind(isHostGroup ? 'terminal_group' : TableName)?.places;
    if (!places) return;
    if (Action === 'delete') this.remove(ExtId);
    else if (Action === 'move') {
      const { targetGroupId, targetSort, newParentId, newIndex } = value;
      const list = this.listIn(places, targetGroupId ?? newParentId);
      // Hosts and their groups count places from 0, and a place that doesn't exist is the end; the other
      // trees count from 1.
      this.put(ExtId, list, targetSort ?? Math.max(newIndex - 1, 0));
    } else if (Action === 'insert' || 'groupId' in value || 'parentId' in value) {
      const list = this.listIn(places, value.groupId ?? value.parentId);
      if (this.listOf.get(ExtId) !== list) this.put(ExtId, list);
    }
  }

  private put(id: string, list: string, index = -1): void {
    this.takeOut(id);
    const ids = this.lists.get(list) ?? [];
    ids.splice(index < 0 ? ids.length : index, 0, id);
    this.lists.set(list, ids);
    this.listOf.set(id, list);
  }

  private takeOut(id: string): void {
    const ids = this.lists.get(this.listOf.get(id) ?? '');
    ids?.splice(ids.indexOf(id), 1);
    this.listOf.delete(id);
  }

  /** Removes a record. If it is a group, its records go to the top. */
  private remove(id: string): void {
    this.takeOut(id);
    for (const [, { places }] of syncedKinds) {
      const members = places && this.lists.get(listName(places, id));
      if (!members) continue;
      this.lists.delete(listName(places, id));
      for (const member of members) this.put(member, listName(places, ''));
    }
  }

  /** A group that no longer exists counts as the top. */
  private listIn(places: ListPositions, group: string | null | undefined): string {
    const id = namedId(group);
    return listName(places, this.listOf.has(id) ? id : '');
  }
}
