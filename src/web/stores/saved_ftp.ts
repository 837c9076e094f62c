import { defineStore } from 'pinia';
import { computed, shallowRef } from 'vue';
import type { FtpNode, SavedFtpConnection } from '../../types/saved_ftp';
import type { ServiceResult } from '../../types/service_result';
import { useFtpStore } from './ftp';
import { keepRead } from './live_records';
import { detailsOf } from './saved/ftp_access';

/** The saved FTP connections as they are now. */
export const useSavedFtpStore = defineStore('savedFtp', () => {
  const tree = shallowRef<FtpNode[]>([]);
  const byId = computed(() => new Map(recordsIn(tree.value).map((record) => [record.id, record])));

  /** Reads the connections. After a failure, the last list stays. */
  async function read(): Promise<ServiceResult<unknown>> {
    const answer = await window.ftp.list('');
    if (!answer.ok) return answer;
    tree.value = answer.data;
    // Open tabs stay as they are. New ones connect with the changed records.
    for (const connection of useFtpStore().ftpDataConnect) {
      const record = byId.value.get(connection.id);
      if (record) Object.assign(connection, detailsOf(record));
    }
    return answer;
  }

  return { tree, byId, ...keepRead('ftp', read) };
});

/** The connections without the groups that they are in. */
function recordsIn(nodes: FtpNode[]): SavedFtpConnection[] {
  return nodes.flatMap((node) => (node.type === 'group' ? recordsIn(node.children) : node));
}
