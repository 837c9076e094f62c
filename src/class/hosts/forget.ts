import { requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { forgetDirectories } from '../settings/directory_state';
import type { JsonStore } from '../storage/json_store';
import { removeRecentConnections } from './recent_connections';

/**
 * Clears what this device remembers of hosts whose deletion is committed. A failure here leaves
 * entries that nobody sees, and is no reason to call the deletion failed.
 */
export function forgetDeletedHosts(ids: string[], deleted: '终端' | '终端分组'): void {
  const memories: [name: string, forget: (store: JsonStore) => void][] = [
    [' SFTP 目录记忆', (store) => forgetDirectories(store, 'sftp', ids)],
    ['最近连接记录', (store) => removeRecentConnections(store, 'terminal', ids)],
  ];
  for (const [name, forget] of memories) {
    try {
      forget(requireHandle('deviceStore'));
    } catch (error) {
      console.warn(`清理已删除${deleted}的${name}失败: ${messageOf(error)}`);
    }
  }
}
