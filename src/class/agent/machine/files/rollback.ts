import type { AgentFileChangeStatus } from '../../../../types/agent_file_change';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { AgentFileChangeRow } from '../../records/file_changes';
import type { AgentToolResult } from '../../tools/tool';
import { type Fields, invalidInput } from '../request';
import { BoundNode, changed } from './bound_node';
import { requireOwnFacts } from './change_facts';
import { nativeFileErrorCode } from './error_codes';
import { type FileCall, type FileTool, failure, isSaved, type RunningCall } from './file_work';
import { carryOut } from './installation';
import { readChangeable } from './writing';

const CAN_ROLL_BACK: readonly AgentFileChangeStatus[] = ['applied', 'rollback_failed'];
/** Those with which a replacement ends that has left the file as it was. */
const UNCHANGED: readonly LocalErrorCode[] = ['LOCAL_FILE_CHANGED', 'LOCAL_FILE_READ_ONLY'];

type CallWithoutNode = Omit<FileCall, 'node'>;

export const rollbackTool: FileTool = {
  fields: ['changeId', 'backupVersion'],
  takes: 'file',
  isChange: true,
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
      async run(running) {
        const { row: now } = requireChange(call, given);
        if (now.status !== row.status || now.localMetadata !== row.localMetadata) throw conflict();
        return restore(call, running, now, await read(running.signal));
      },
    };
  },
};

function requireChange({ store, context }: CallWithoutNode, { changeId }: Fields) {
  if (typeof changeId !== 'string' || !/^[0-9a-f]{48}$/.test(changeId)) throw invalidInput();
  const row = store.getNativeChange(changeId, context.snapshot.target);
  if (!row) throw new LocalAgentContextError('LOCAL_AGENT_DIRECTORY_INVALID');
  const { operation, version, backupVersion } = requireOwnFacts(row, context);
  if (!CAN_ROLL_BACK.includes(row.status) || operation !== 'write' || !version || !backupVersion)
    throw conflict();
  return { row, path: row.path, version, backupVersion };
}

/** Gives the old content, when both files still hold what they did after the change. */
async function readBoth(
  node: BoundNode,
  backup: BoundNode,
  { appliedSha256, originalSha256 }: AgentFileChangeRow,
  signal: AbortSignal,
): Promise<Buffer> {
  await readChangeable(node, appliedSha256, signal);
  return (await readChangeable(backup, originalSha256, signal)).bytes;
}

async function restore(
  { context, node, store }: FileCall,
  running: RunningCall,
  row: AgentFileChangeRow,
  content: Buffer,
): Promise<AgentToolResult> {
  const told = { path: node.path, changeId: row.id, fileChangeId: row.id };
  // Should the program end now, nobody can tell any more.
  store.markNativeRollbackOutcome(row, context, 'rollback_unknown');
  const installation = { node, oldDigest: row.appliedSha256, content, backup: null };
  const end = await carryOut(installation, UNCHANGED, running);
  if (end.status === 'installed') {
    if (isSaved(() => store.markNativeRollbackOutcome(row, context, 'rolled_back')))
      return { ok: true, data: { status: 'rolled_back', ...told, version: end.version } };
    return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
  }
  const code = nativeFileErrorCode(end.error);
  const status = end.status === 'failed' ? 'rollback_failed' : 'rollback_unknown';
  if (!isSaved(() => store.markNativeRollbackOutcome(row, context, status, code)))
    return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', told);
  return failure(end.status === 'failed' && running.signal.aborted ? 'cancelled' : end.status, code, told);
}

const conflict = () => new LocalAgentContextError('LOCAL_AGENT_REQUEST_CONFLICT');
