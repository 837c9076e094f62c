/*
 * Hands calls about host groups to the functions in `groups` and `list`, and wraps each outcome
 * with `answer`.
 */
import { addGroup, deleteGroup, getGroup, renameGroup } from '../class/hosts/groups';
import { listGroupRows, listHosts } from '../class/hosts/list';
import { answer, ServiceBase } from './base';

/** The groups of saved hosts. `Terminal.reorderOrMove` moves them. */
export class TermGroup extends ServiceBase {
  static add(parentId: string | null | undefined, name: string, id?: string, restore = false) {
    return answer(() => addGroup(parentId, name, id, restore));
  }

  /**
   * Takes no parent, so this call can rename a group but not move it.
   */
  static update(id: string, name: string, restore = false) {
    return answer(() => renameGroup(id, name, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteGroup(id, restore));
  }

  static get(id: string) {
    return answer(() => getGroup(id));
  }

  static list() {
    // Builds the whole host list and keeps only its groups, so it does the same work as listing
    // the hosts.
    return answer(async () => (await listHosts()).groups);
  }

  /** All groups, unsorted, under the names of their columns. */
  static flatList() {
    return answer(listGroupRows);
  }
}
