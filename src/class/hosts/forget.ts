import { requireHandle } from '../../common/common';
import { messageOf } from '../../common/errors';
import { forgetDirectories } from '../settings/directory_state';
import type { JsonStore } from '../storage/json_store';
import { removeRecentConnections } from './recent_connections';

/**
 * Removes what this device remembers of hosts that have been deleted. Errors are only logged: the entries
 * that are left are never shown, and the deletion itself has succeeded.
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
