import { dirname } from 'node:path';
import { and, ne, sql } from 'drizzle-orm';
import { AgentFileChange } from '../../../../entity/agent_file_change';
import { localFileErrorCode } from '../../../../local/path';
import { removeLocalTarget } from '../../../local_file/native_changes';
import { agentDatabase } from '../../records/database';
import { BoundNode } from './bound_node';
import { type ChangeFacts, readFacts } from './change_facts';
import { readWhole } from './reading';

const { signal } = new AbortController();

/**
 * Earlier versions of the program left a copy of the old text beside each file that a run changed. Only the
 * records of these changes could put a copy back, so both are deleted together. A copy that somebody has
 * changed or replaced stays.
 */
export async function removeBackups(runIds: string[]): Promise<void> {
  const { runId, backupPath, expectedSha256, localMetadata } = AgentFileChange;
  const isOfRuns = sql`${runId} IN (SELECT value FROM json_each(${JSON.stringify(runIds)}))`;
  const changes = agentDatabase()
    .select({ backupPath, expectedSha256, localMetadata })
    .from(AgentFileChange)
    .where(and(isOfRuns, ne(localMetadata, ''), ne(backupPath, '')))
    .all();
  const silent = new Set<string>();
  for (const change of changes) {
    const facts = readFacts(change);
    const folder = dirname(change.backupPath);
    // Copies in a WSL distribution aren't files of this system.
    if (facts?.kind !== 'native-file' || silent.has(folder)) continue;
    try {
      const copy = await BoundNode.look(change.backupPath, signal);
      if (await isLeftBy(change, facts, copy)) await removeLocalTarget(copy.path, copy.identity, signal);
    } catch (error) {
      // The copy stays: a drive that has gone must not keep anybody from deleting the history of a run.
      if (localFileErrorCode(error) === 'LOCAL_OPERATION_TIMEOUT') silent.add(folder);
    }
  }
}

/**
 * Whether the copy is the one that the change left. When the program was killed during the change, no version
 * of the copy was noted, and its text is compared instead.
 */
async function isLeftBy(
  { expectedSha256 }: { expectedSha256: string },
  { backupVersion }: ChangeFacts,
  copy: BoundNode,
): Promise<boolean> {
  if (!copy.info) return false;
  if (backupVersion) return copy.version === backupVersion;
  return (await readWhole(copy, signal)).sha256 === expectedSha256;
}
