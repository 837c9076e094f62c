/*
 * Prepares a call that only reports: which folder it works in, and the settings of its session.
 * Preparing reads the request and binds the call to the folder found; executing checks that folder
 * again before it answers. The prepared arguments are themselves a valid request, which then
 * confirms the same folder.
 */
import { LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { UnfinishedNativeRun } from '../commands/native_run';
import { requireOwnTarget } from './call_checks';
import type { LocalNativeCallContext } from './call_context';
import { prepareCallDirectory } from './call_directory';
import { failedResult } from './failed_result';
import type { PreparedNativeOperation } from './prepared_operation';
import { invalidInput, readFields } from './request';

/** Tells the model where it works, and what it may do there. */
export async function prepareNativeResourceContext(
  context: LocalNativeCallContext,
  request: unknown,
): Promise<PreparedNativeOperation> {
  const { snapshot, environment } = context;
  const {
    targetRef,
    cwd: asked,
    cwdIdentity: known,
  } = readFields(request, ['targetRef', 'cwd', 'cwdIdentity']);
  if (asked !== undefined && typeof asked !== 'string') throw invalidInput();
  requireOwnTarget(targetRef, snapshot);
  const { cwd, cwdIdentity, reach, assertCurrent } = await prepareCallDirectory(context, {
    cwd: asked,
    cwdIdentity: known,
  });
  const { target, initialCwd, permissionMode, sessionId } = snapshot;
  return {
    arguments: { targetRef: { ...target }, cwd, cwdIdentity },
    reach,
    assertCurrent,
    async execute(signal) {
      try {
        await reach(signal);
        assertCurrent();
        // A stop may arrive while `reach` ends, after the last look at the signal there.
        if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
      } catch (error) {
        // Something of such a run may still be at work, so it mustn't pass for a call that simply
        // failed.
        if (error instanceof UnfinishedNativeRun) throw error;
        return failedResult(localAgentContextErrorCode(error));
      }
      return { ok: true, data: { target, environment, cwd, initialCwd, permissionMode, sessionId } };
    },
  };
}
