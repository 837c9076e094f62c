import { newId, requireHandle } from '../../common/common';
import { localTime } from '../../common/local_time';
import { APP_ENTITIES } from '../../entity';
import { emptySentChanges } from '../cloud/queue';
import { raiseVersion } from '../database/data_version';
import type { AppDatabase } from '../database/open';
import { renewColumns } from '../secrets/columns';

/** Encrypts secrets that were saved as plain text, and removes those in changes that were sent long ago. */
export function tidySecrets(): Promise<void> {
  const database = requireHandle('dataSource');
  return raiseVersion(database.$client, () => {
    renewColumns(database.$client, APP_ENTITIES);
    emptySentChanges(database);
  });
}

/**
 * Makes the repairs of saved data that a release needs, each once. If one fails, the data stays as it was.
 */
export function applyDataPatches(): void {
  const store = requireHandle('store');
  if (store.get('patch.2-0-0') === true) return;
  moveStraysToRoot(requireHandle('dataSource'));
  store.set('patch.2-0-0', true);
}

/**
 * Since 2.0.0 an empty text stands for the top level of FTP connections and of commands. Records that still
 * name "0", and commands without a group, are moved there. These changes aren't synced.
 */
function moveStraysToRoot(database: AppDatabase): void {
  const client = database.$client;
  const hasTable = client.prepare(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?`);
  client.transaction(() => {
    const parents = { ftp_connections: 'group_id', ftp_groups: 'parent_id', ftp_sorts: 'parent_id' };
    for (const [table, column] of Object.entries(parents)) {
      if (hasTable.get(table)) client.exec(`UPDATE ${table} SET ${column} = '' WHERE ${column} = '0'`);
    }
    if (hasTable.get('commands') && hasTable.get('command_sorts')) moveCommandsToRoot(database);
  })();
}

function moveCommandsToRoot({ $client: client }: AppDatabase): void {
  const ungrouped = client.prepare('SELECT id FROM commands WHERE group_id IS NULL').pluck().all();
  if (ungrouped.length === 0) return;
  console.warn('发现未分组的命令，正在修复...');
  const last = client.prepare(`SELECT max(sort) FROM command_sorts WHERE parent_id = ''`).pluck().get();
  const move = client.prepare(`UPDATE commands SET group_id = '', updated_time = @now WHERE id = @command`);
  const place = client.prepare(
    `INSERT INTO command_sorts (id, type, entity_id, parent_id, sort, created_time, updated_time)
     VALUES (@id, 'command', @command, '', @sort, @now, @now)`,
  );
  const now = localTime();
  for (const [position, command] of ungrouped.entries()) {
    move.run({ now, command });
    place.run({ id: newId(), command, sort: Number(last ?? 0) + position + 1, now });
  }
  console.log('修复完成！');
}
