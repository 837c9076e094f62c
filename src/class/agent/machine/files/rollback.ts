import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { AgentFileChangeRow } from '../../records/file_changes';
import { type Fields, invalidInput } from '../calls/request';
import { BoundNode, changed } from './bound_node';
import { findOwnFacts, findRestorable } from './change_facts';
import type { FileCall, FileTool } from './file_work';
import { carryOut } from './installation';
import { textsOf, type WholeFile } from './reading';
import { recordRollback } from './recorded_change';
import { rollbackRequest } from './requests';
import { readChangeable } from './writing';

/** Those with which a replacement ends that has left the file as it was. */
const UNCHANGED: readonly LocalErrorCode[] = [
  'LOCAL_FILE_CHANGED',
  'LOCAL_FILE_READ_ONLY',
  'LOCAL_FILE_NO_SPACE',
];

type CallWithoutNode = Omit<FileCall, 'node'>;

export const rollbackTool: FileTool = {
  ...rollbackRequest,
  takes: 'file',
  findPath(call, given) {
    const { path } = requireChange(call, given);
    if (given.path !== undefined && given.path !== path) throw invalidInput();
    return path;
  },
  async prepare(call, given) {
    const { row, version, backupVersion } = requireChange(call, given);
    if (given.backupVersion !== undefined && given.backupVersion !== backupVersion) throw changed();
    const { signal } = call.context;
    const backup = await BoundNode.look(row.backupPath, signal);
    if (call.node.version !== version || backup.version !== backupVersion) throw changed();
    const read = (until: AbortSignal) => readBoth(call.node, backup, row, until);
    await read(signal);
    return {
      arguments: { changeId: row.id, backupVersion },
      other: backup,
      look: async (until) => textsOf(await read(until)),
      async run(running) {
        const { row: now } = requireChange(call, given);
        if (now.status !== row.status || now.localMetadata !== row.localMetadata) throw conflict();
        const { after } = await read(running.signal);
        const { context, store, node } = call;
        const installation = { node, oldDigest: row.appliedSha256, content: after.bytes, backup: null };
        return recordRollback({ context, store, path: node.path }, now, () =>
          carryOut(installation, UNCHANGED, running),
        );
      },
    };
  },
};

function requireChange({ store, context }: CallWithoutNode, given: Fields) {
  const { changeId } = rollbackRequest.read(given);
  const row = store.getNativeChange(changeId, context.snapshot.target);
  if (!row) throw new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID');
  const facts = findOwnFacts(row, context);
  if (!facts) throw invalidInput();
  const versions = findRestorable(row, facts);
  if (!versions) throw conflict();
  return { row, path: row.path, ...versions };
}

/** What the file holds, and will hold again, when both are still as they were after the change. */
async function readBoth(
  node: BoundNode,
  backup: BoundNode,
  { appliedSha256, originalSha256 }: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<Record<'before' | 'after', WholeFile>> {
  const before = await readChangeable(node, appliedSha256, signal);
  return { before, after: await readChangeable(backup, originalSha256, signal) };
}

const conflict = () => new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
