import type { LocalErrorCode } from '../../../../types/local_error_code';
import { LocalFileError, localFileErrorCode } from '../../../local/path';
import { trashLocalFile } from '../../../local_file/trash';
import type { AgentToolResult } from '../../tools/tool';
import type { BoundNode } from './bound_node';
import { nativeFileErrorCode } from './error_codes';
import { type FileTool, failure, type RunningCall } from './file_work';
import { deleteRequest } from './requests';
import { readChangeable, requireExpected } from './writing';

/** With which a move that has begun can end while the file lies elsewhere already. */
const UNCERTAIN: readonly LocalErrorCode[] = [
  'LOCAL_OPERATION_OUTCOME_UNKNOWN',
  'LOCAL_FILE_UNSUPPORTED',
  'LOCAL_INTERNAL_ERROR',
];

export const deleteTool: FileTool = {
  ...deleteRequest,
  takes: 'file',
  async prepare({ node, context }, given) {
    const { mode, ...asked } = deleteRequest.read(given);
    const expected = requireExpected(node, asked);
    await readChangeable(node, expected.expectedSha256, context.signal);
    return {
      arguments: { ...expected, mode },
      async run(running) {
        await readChangeable(node, expected.expectedSha256, running.signal);
        await running.check();
        return executeLocalNativeTrash(node, expected.expectedSha256, running);
      },
    };
  },
};

/** `digest` is of the content that was approved. */
export async function executeLocalNativeTrash(
  node: BoundNode,
  digest: string,
  { signal, check }: RunningCall,
): Promise<AgentToolResult> {
  let recoveryPath: string | null = null;
  const { path, identity: expected } = node;
  const root = { path: node.parentPath, device: expected.parentDevice, inode: expected.parentInode };
  const onMove = (place: string | null) => {
    recoveryPath = place;
  };
  try {
    await trashLocalFile({ path, root, expected, digest }, { signal, check, onMove });
    return { ok: true, data: { status: 'trashed', path } };
  } catch (error) {
    const code = localFileErrorCode(error);
    if (recoveryPath && UNCERTAIN.includes(code)) {
      const unknown = 'LOCAL_OPERATION_OUTCOME_UNKNOWN';
      return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', { path, code: unknown, recoveryPath });
    }
    const isCancelled = signal.aborted;
    const told = isCancelled ? new LocalFileError('LOCAL_OPERATION_CANCELED') : error;
    return failure(isCancelled ? 'cancelled' : 'failed', nativeFileErrorCode(told), {
      path,
      code: localFileErrorCode(told),
    });
  }
}
