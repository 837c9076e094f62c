/*
 * Prepares an operation that reports the target, environment, folder, permission mode and session
 * the model works with. The request is checked first, then `prepareDirectory` settles the folder
 * and supplies the checks that `execute` repeats just before it answers. Errors while preparing
 * are thrown, whereas `execute` turns nearly all of its own into a failed result.
 */
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { requireOwnTarget } from '../calls/call_checks';
import type { LocalNativeCallContext } from '../calls/call_context';
import { failedResult } from '../calls/failed_result';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { invalidInput, readFields } from '../calls/request';
import type { PrepareDirectory } from '../calls/working_folder';
import { UnfinishedNativeRun } from '../commands/native_run';

/** Tells the model where it works, and what it may do there. */
export async function prepareNativeResourceContext(
  context: LocalNativeCallContext,
  request: unknown,
  prepareDirectory: PrepareDirectory,
): Promise<PreparedNativeOperation> {
  const { snapshot, environment } = context;
  const {
    targetRef,
    cwd: asked,
    cwdIdentity: known,
  } = readFields(request, ['targetRef', 'cwd', 'cwdIdentity']);
  if (asked !== undefined && typeof asked !== 'string') throw invalidInput();
  requireOwnTarget(targetRef, snapshot);
  const { cwd, cwdIdentity, reach, assertCurrent } = await prepareDirectory(context, {
    cwd: asked,
    cwdIdentity: known,
  });
  const { target, initialCwd, permissionMode, sessionId } = snapshot;
  // Holds the folder and identity that were settled, not those asked for, so an omitted `cwd` is
  // filled in.
  return {
    arguments: { targetRef: { ...target }, cwd, cwdIdentity },
    reach,
    assertCurrent,
    async execute(signal) {
      try {
        await reach(signal);
        assertCurrent();
        // Looked at after the wait for `reach`, so an abort during that wait gives a cancellation
        // and no data.
        if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
      } catch (error) {
        // Passed on as it is: a failed result would carry only a code and hide from the caller
        // that a run is unfinished.
        if (error instanceof UnfinishedNativeRun) throw error;
        return failedResult(localAgentContextErrorCode(error));
      }
      return { ok: true, data: { target, environment, cwd, initialCwd, permissionMode, sessionId } };
    },
  };
}
