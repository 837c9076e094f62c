import { ftpTree } from '../class/ftp/connection_tree';
import { deleteFtpGroup } from '../class/ftp/connections';
import { answer, ServiceBase } from './base';

/** The groups of saved FTP connections. `Ftp.move` sorts them. */
export class FtpGroup extends ServiceBase {
  static add(parentId: string | null | undefined, name: string, id?: string, restore = false) {
    return answer(() => ftpTree.addGroup(parentId, name, id, restore));
  }

  /** Without a parent the group goes to the top level. */
  static update(id: string, name: string, parentId?: string | null, restore = false) {
    return answer(() => ftpTree.updateGroup(id, name, parentId ?? '', restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteFtpGroup(id, restore));
  }

  static get(id: string) {
    return answer(() => ftpTree.getGroup(id));
  }

  static list() {
    return answer(() => ftpTree.groupTree());
  }

  /** All groups, unsorted. */
  static fastList() {
    return answer(() => ftpTree.listGroups());
  }
}
