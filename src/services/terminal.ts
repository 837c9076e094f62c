import { moveGroup } from '../class/hosts/groups';
import { exportHosts, importHosts } from '../class/hosts/host_file';
import { addHost, deleteHost, getHost, moveHost, updateHost } from '../class/hosts/hosts';
import { listHostRows, listHosts } from '../class/hosts/list';
import { importSshConfig } from '../class/hosts/ssh_config_file';
import { SSHKeyLoader } from '../class/ssh/key_loader';
import { Refusal } from '../common/errors';
import { say } from '../common/say';
import { reasonOf } from '../common/tell_failure';
import type { ImportedRecord } from '../types/imported_record';
import { type HostFields, ImportType } from '../types/saved_host';
import type { ServiceResult } from '../types/service_result';
import { answer, ServiceBase } from './base';

/** The saved hosts. `restore` marks a change that came from the cloud, so that it isn't sent back. */
export class Terminal extends ServiceBase {
  static add(fields: HostFields, id?: string, restore = false) {
    return answer(() => addHost(fields, id, restore));
  }

  static update(id: string, fields: HostFields, restore = false) {
    return answer(() => updateHost(id, fields, restore));
  }

  static delete(id: string, restore = false) {
    return answer(() => deleteHost(id, restore));
  }

  static get(id: string) {
    return answer(() => getHost(id));
  }

  static list() {
    return answer(listHosts);
  }

  /** All hosts, unsorted, under the names of their columns. */
  static flatList() {
    return answer(listHostRows);
  }

  /**
   * Moves a host or a group of hosts. The position is counted from 0. Without a group it goes to the top
   * level.
   */
  static reorderOrMove(
    id: string,
    targetGroupId: string | null | undefined,
    targetSort: number,
    type: 'terminal' | 'group' = 'terminal',
    restore = false,
  ) {
    const move = type === 'terminal' ? moveHost : moveGroup;
    return answer(() => move(id, targetGroupId, targetSort, restore));
  }

  /** Asks for a file and imports its hosts. `type` is one of `ImportType`. */
  static async importFile(type: number): Promise<ServiceResult<ImportedRecord[]>> {
    if (type === ImportType.STANDARD) return answer(importHosts);
    if (type === ImportType.SSH_CONFIG) return answer(importSshConfig);
    return Terminal.err(say('IMPORT_KIND_INVALID'));
  }

  /** Asks for a file and exports all hosts, with everything that they use. */
  static exportFile(passphrase = '') {
    return answer(() => exportHosts(passphrase));
  }

  /** The private key that the person has on this machine, or null. */
  static loadPrivateKey() {
    return answer(async () => {
      try {
        return await SSHKeyLoader.loadPrivateKey();
      } catch (error) {
        throw new Refusal(say('KEY_NOT_LOADED', { reason: reasonOf(error) }));
      }
    });
  }
}
