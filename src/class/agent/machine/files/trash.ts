/*
 * Moves a file into the trash of the system and tells how sure the outcome is. The tool checks the
 * file while preparing and again when run, then hands over to `executeLocalNativeTrash`, which
 * turns errors into results. Beneath it, `trashNode` remembers where the file was last said to be
 * going, and so can tell a failure that left the file alone from one whose outcome is open.
 */
import { LocalError } from '../../../../local/local_error';
import { localFileErrorCode } from '../../../../local/path';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LocalErrorCode } from '../../../../types/local_error_code';
import { trashLocalFile } from '../../../local_file/trash';
import type { BoundNode } from './bound_node';
import { nativeFileErrorCode } from './error_codes';
import { type FileTool, failure, type RunningCall } from './file_work';
import { deleteRequest } from './requests';
import { readChangeable, requireExpected } from './writing';

/** Error codes after which a move that has begun may already have put the file elsewhere. */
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
        // Time may pass between preparing and running, so the content is compared with the same
        // digest once more. `running.check` comes last, right before the move.
        await readChangeable(node, expected.expectedSha256, running.signal);
        await running.check();
        return executeLocalNativeTrash(node, expected.expectedSha256, running);
      },
    };
  },
};

/** `digest` is that of the approved content. */
export async function executeLocalNativeTrash(
  node: BoundNode,
  digest: string,
  running: Pick<RunningCall, 'check' | 'signal'>,
): Promise<AgentToolResult> {
  const { path } = node;
  try {
    await trashNode(node, digest, running);
    return { ok: true, data: { status: 'trashed', path } };
  } catch (error) {
    const told = { path, code: localFileErrorCode(error) };
    // Asked before the abort signal: a call that was cancelled halfway must still be told as
    // unknown, together with the place to look in, and not as merely cancelled.
    if (error instanceof LostOnItsWay)
      return failure('unknown', 'LOCAL_AGENT_RESULT_UNKNOWN', { ...told, recoveryPath: error.recoveryPath });
    return failure(running.signal.aborted ? 'cancelled' : 'failed', nativeFileErrorCode(error), told);
  }
}

/** Nobody knows whether the file has got into the trash. */
export class LostOnItsWay extends LocalError {
  constructor(
    /** Where the file may lie. */
    readonly recoveryPath: string,
  ) {
    super('LOCAL_OPERATION_OUTCOME_UNKNOWN');
  }
}

/** After any failure but `LostOnItsWay`, the file is in its place. */
export async function trashNode(
  node: BoundNode,
  digest: string,
  { signal, check }: Pick<RunningCall, 'check' | 'signal'>,
): Promise<void> {
  let recoveryPath: string | null = null;
  const { path, identity: expected } = node;
  const root = { path: node.parentPath, device: expected.parentDevice, inode: expected.parentInode };
  // Called with a place or with null. A null takes back the place noted before, after which an
  // error counts as one that left the file where it was.
  const onMove = (place: string | null) => {
    recoveryPath = place;
  };
  try {
    await trashLocalFile({ path, root, expected, digest }, { signal, check, onMove });
  } catch (error) {
    // Both signs are needed. `LOCAL_INTERNAL_ERROR` with no place noted is thrown on as it is and
    // ends as `failed`; the same code after `onMove` gave a path becomes `LostOnItsWay` and ends
    // as `unknown`.
    if (recoveryPath && UNCERTAIN.includes(localFileErrorCode(error))) throw new LostOnItsWay(recoveryPath);
    throw signal.aborted ? new LocalError('LOCAL_OPERATION_CANCELED') : error;
  }
}
