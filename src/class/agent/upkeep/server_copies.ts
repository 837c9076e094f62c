import { noteBeside } from '../../storage/files_beside';
import { AgentFileChangeStore } from '../records/file_changes';
import { machineOf } from '../resources/saved_connections';

/**
 * The copies of old texts that the changes of these runs have left on servers may hold secrets, and nothing puts them back
 * once the records are gone. Each is deleted at the next login of the same user there, whoever needs that login.
 */
export function leaveServerCopies(runIds: readonly string[]): void {
  for (const { terminalId, place, backupPath } of new AgentFileChangeStore().listRestorable(runIds)) {
    // Records of earlier versions don't say where the host led then.
    const server = terminalId && (place || machineOf('terminal', terminalId));
    if (!server || !backupPath) continue;
    using _left = noteBeside(server, { kind: 'copy', path: backupPath });
  }
}
