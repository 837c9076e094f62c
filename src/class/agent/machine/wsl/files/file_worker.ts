import type { LocalAgentContextCode } from '../../../../../rules/local_agent_codes';
import { isPlainRecord } from '../../../../../rules/records';
import { LocalAgentContextError, localAgentContextErrorCode } from '../../../policy/local_errors';
import { leadsElsewhere } from '../../../resources/file_input';
import { withCode } from '../../calls/call_checks';
import type { LocalNativeCallContext, WslCallTarget } from '../../calls/call_context';
import { statusOfFailure } from '../../calls/failed_result';
import { UnfinishedNativeRun } from '../../commands/native_run';
import type { FailureStatus } from '../../files/file_work';
import { FailedPythonRun, runWslPython } from '../run_python';
import { WSL_FILE_WORKER } from './worker_program';

const TIMEOUT_MS = 30_000;
/**
 * Room for the old and the new text of a change, and for the text around each match of a search, by which
 * secrets are recognised.
 */
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

export type FileOperation =
  'list' | 'stat' | 'read' | 'search' | 'create' | 'write_atomic' | 'delete' | 'rollback';

/**
 * The worker has refused its work or failed at it. Unlike after an `UnfinishedNativeRun`, none of its
 * processes is left.
 */
export class WslFileWorkerError extends LocalAgentContextError {
  constructor(
    code: LocalAgentContextCode,
    /** The file may have been changed, so the work must not be repeated automatically. */
    readonly outcomeUnknown: boolean,
  ) {
    super(code);
  }
}

/** The status that the result of a call gives for an error. */
export function failureStatusOf(error: unknown): FailureStatus {
  const isUnknown =
    error instanceof WslFileWorkerError ? error.outcomeUnknown : error instanceof UnfinishedNativeRun;
  return isUnknown ? 'unknown' : statusOfFailure(localAgentContextErrorCode(error));
}

export const unknownOutcome = () => new WslFileWorkerError('LOCAL_AGENT_RESULT_UNKNOWN', true);

/** The program that works on files in a distribution, for one call. */
export class FileWorker {
  constructor(
    private readonly context: Pick<LocalNativeCallContext, 'executable'>,
    private readonly wsl: WslCallTarget,
    private readonly operation: FileOperation,
    private readonly assertCurrent: (signal: AbortSignal) => void,
  ) {}

  /** Describes the file or folder. Fails when it isn't as the request says. Changes nothing. */
  async inspect(request: object, signal: AbortSignal): Promise<Record<string, unknown>> {
    await this.prove(signal);
    return this.run({ ...request, phase: 'prepare' }, signal);
  }

  async look(request: object, signal: AbortSignal): Promise<Record<string, unknown>> {
    await this.prove(signal);
    return this.run({ ...request, phase: 'execute' }, signal);
  }

  /** Once the change has begun, only the worker itself can say that nothing was changed. */
  async change(request: object, signal: AbortSignal): Promise<Record<string, unknown>> {
    await this.prove(signal);
    try {
      return await this.run({ ...request, phase: 'execute' }, signal);
    } catch (error) {
      if (error instanceof WslFileWorkerError || error instanceof UnfinishedNativeRun) throw error;
      throw new WslFileWorkerError(localAgentContextErrorCode(error), !hasChangedNothing(error));
    }
  }

  private async prove(signal: AbortSignal): Promise<void> {
    this.assertCurrent(signal);
    await this.wsl.verify(signal);
    this.assertCurrent(signal);
  }

  private async run(request: object, signal: AbortSignal): Promise<Record<string, unknown>> {
    const { distribution, guestIdentity: expectedIdentity } = this.wsl;
    const answer = await runWslPython({
      ...{ executable: this.context.executable, distribution, expectedIdentity, signal },
      assertCurrent: () => withCode(() => this.assertCurrent(signal)),
      script: WSL_FILE_WORKER,
      input: { ...request, operation: this.operation },
      timeoutMs: TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    });
    return readAnswer(answer);
  }
}

/** Whether the worker was stopped and has reported that it changed nothing. */
const hasChangedNothing = (error: unknown) =>
  error instanceof FailedPythonRun &&
  isPlainRecord(error.lastWords) &&
  error.lastWords.outcomeUnknown === false;

function readAnswer(answer: unknown): Record<string, unknown> {
  if (!isPlainRecord(answer)) throw malformed();
  const { ok, code, data, outcomeUnknown, realPath } = answer;
  if (typeof realPath === 'string') throw leadsElsewhere(realPath);
  if (ok === false && typeof code === 'string') {
    const isUnknown = outcomeUnknown === true || code === 'LOCAL_AGENT_RESULT_UNKNOWN';
    throw new WslFileWorkerError(localAgentContextErrorCode(code), isUnknown);
  }
  if (ok !== true || !isPlainRecord(data)) throw malformed();
  return data;
}

export const malformed = () => new LocalAgentContextError('LOCAL_AGENT_INTERNAL_ERROR');
