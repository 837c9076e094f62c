import { noteBeside } from '../../storage/files_beside';
import { AgentFileChangeStore } from '../records/file_changes';
import { machineOf } from '../resources/saved_connections';

/**
 * These runs may have left copies of old texts on servers. The copies may hold secrets, and nothing puts them
 * back once the records are gone. Each is deleted at the next login of the same user there, whatever that
 * login is for.
 */
export function leaveServerCopies(runIds: readonly string[]): void {
  for (const { terminalId, place, backupPath } of new AgentFileChangeStore().listRestorable(runIds)) {
    // Records of earlier versions don't say where the host led then.
    const server = terminalId && (place || machineOf('terminal', terminalId));
    if (!server || !backupPath) continue;
    using _left = noteBeside(server, { kind: 'copy', path: backupPath });
  }
}
