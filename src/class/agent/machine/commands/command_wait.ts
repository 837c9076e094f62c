/*
 * Turns an untrusted request into an operation that waits again for a command already running.
 * Preparing checks the fields, the target, the number and the folder; the wait itself begins only
 * in `execute`. The command is found by its number and the run's id.
 */
import { requireOwnTarget } from '../calls/call_checks';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { invalidInput, readFields, requireInteger } from '../calls/request';
import { prepareNativeDirectory } from '../calls/working_folder';
import { resultOfRun } from './command';
import { requireLasting } from './lasting_command';

const WAIT_MS = { least: 1000, usual: 120_000, most: 600_000 };

/** Prepares a wait for a command that went on after its time limit. */
export async function prepareCommandWait(
  context: LocalNativeCallContext,
  request: unknown,
): Promise<PreparedNativeOperation> {
  const fields = ['targetRef', 'cwd', 'cwdIdentity', 'running', 'timeoutMs'];
  const { targetRef, cwd: asked, cwdIdentity: known, ...given } = readFields(request, fields);
  if (asked !== undefined && typeof asked !== 'string') throw invalidInput();
  requireOwnTarget(targetRef, context.snapshot);
  const running = requireInteger(given.running, 1, Number.MAX_SAFE_INTEGER);
  const timeoutMs = requireInteger(given.timeoutMs ?? WAIT_MS.usual, WAIT_MS.least, WAIT_MS.most);
  // Refuses an unknown number, or one of another run, before the folder is prepared.
  requireLasting(context.runId, running);
  const folder = { cwd: asked, cwdIdentity: known };
  const { cwd, cwdIdentity, reach, assertCurrent } = await prepareNativeDirectory(context, folder);
  return {
    arguments: { targetRef: { ...context.snapshot.target }, cwd, cwdIdentity, running, timeoutMs },
    reach,
    assertCurrent,
    async execute(signal) {
      // Looked up anew, because another wait may have taken the command off the list since the
      // preparation, or its time there may have passed.
      return resultOfRun(await requireLasting(context.runId, running).waitFor(timeoutMs, signal), cwd);
    },
  };
}
