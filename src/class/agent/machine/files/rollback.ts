import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalAgentContextError } from '../../policy/local_errors';
import {
  type AgentFileChangeRow,
  AgentFileChangeStore,
  assertCanBeTakenBack,
  oldDigestOf,
} from '../../records/file_changes';
import { type Fields, invalidInput } from '../calls/request';
import { BoundNode, changed } from './bound_node';
import { findOwnFacts } from './change_facts';
import type { FileCall, FileTool, RunningCall } from './file_work';
import { carryOut } from './installation';
import { textsOf, type WholeFile } from './reading';
import { type RecordedCall, recordRollback } from './recorded_change';
import { rollbackRequest } from './requests';
import { readChangeable } from './writing';

/** Error codes of a replacement that left the file as it was. */
const UNCHANGED: readonly LocalErrorCode[] = [
  'LOCAL_FILE_CHANGED',
  'LOCAL_FILE_READ_ONLY',
  'LOCAL_FILE_NO_SPACE',
];

type CallWithoutNode = Omit<FileCall, 'node'>;

/**
 * Only the content has to be as the change left it, not the file itself. So an earlier change of the same
 * file can be taken back, too.
 */
export const rollbackTool: FileTool = {
  ...rollbackRequest,
  takes: 'file',
  findPath(call, given) {
    const { path } = requireChange(call, given);
    if (given.path !== undefined && given.path !== path) throw invalidInput();
    return path;
  },
  async prepare(call, given) {
    const row = requireChange(call, given);
    const { signal } = call.context;
    const backup = await findBackup(row, signal);
    if (given.backupVersion !== undefined && given.backupVersion !== backup?.version) throw changed();
    const read = (until: AbortSignal) => readBoth(call.node, backup, row, until);
    await read(signal);
    return {
      arguments: { changeId: row.id, ...(backup && { backupVersion: backup.version }) },
      ...(backup && { other: backup }),
      look: async (until) => textsOf(await read(until)),
      async run(running) {
        const now = requireChange(call, given);
        if (now.status !== row.status || now.localMetadata !== row.localMetadata) throw conflict();
        return restore(call, now, await read(running.signal), running);
      },
    };
  },
};

/** Puts the old content into the file. */
export function restore(
  { context, store, node }: Omit<RecordedCall, 'path'> & { node: BoundNode },
  row: AgentFileChangeRow,
  { after }: Awaited<ReturnType<typeof readBoth>>,
  running: Pick<RunningCall, 'check' | 'signal'>,
): Promise<AgentToolResult> {
  const installation = { node, oldDigest: row.appliedSha256, content: after.bytes, backup: null };
  return recordRollback({ context, store, path: node.path }, row, () =>
    carryOut(installation, UNCHANGED, running),
  );
}

function requireChange({ store, context }: CallWithoutNode, given: Fields): AgentFileChangeRow {
  const { changeId } = rollbackRequest.read(given);
  const row = store.getNativeChange(changeId, context.snapshot.target);
  if (!row) throw new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID');
  const facts = findOwnFacts(row, context);
  if (!facts) throw invalidInput();
  assertCanBeTakenBack(row);
  // A new file has no old text to go back to.
  if (facts.operation !== 'write') throw conflict();
  return row;
}

/**
 * The copy of the old text that earlier versions of the program left beside the file. Changes made since have
 * none.
 */
export const findBackup = async (
  { backupPath }: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<BoundNode | undefined> => (backupPath ? BoundNode.look(backupPath, signal) : undefined);

/**
 * What the file holds now, and what it will hold again. Fails unless both are as they were after the change.
 */
export async function readBoth(
  node: BoundNode,
  backup: BoundNode | undefined,
  row: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<Record<'before' | 'after', WholeFile>> {
  const before = await readChangeable(node, row.appliedSha256, signal);
  if (backup) return { before, after: await readChangeable(backup, oldDigestOf(row), signal) };
  const bytes = new AgentFileChangeStore().readOldContent(row);
  return { before, after: { bytes, sha256: oldDigestOf(row) } };
}

const conflict = () => new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
