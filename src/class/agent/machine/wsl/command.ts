import { KeptText } from '../../../../common/kept_text';
import { isPlainRecord } from '../../../../rules/records';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { LocalNativeCallContext } from '../calls/call_context';
import { describeFailure } from '../calls/failed_result';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { prepareCommand } from '../commands/command';
import type { NativeProcessResult } from '../commands/native_run';
import { ProcessPlaces } from '../commands/process_places';
import { prepareWslDirectory, WSL_DIRECTORY_PYTHON } from './directory';
import commandProgram from './guest/command.py?raw';
import { runWslPython } from './run_python';

/** Commands at the same time, in all distributions together. */
const MAX_ACTIVE_COMMANDS = 2;
const places = new ProcessPlaces(MAX_ACTIVE_COMMANDS);

/**
 * The program in the distribution keeps the command's time limit itself. It gets this much longer, so that it
 * can still report what the command has printed.
 */
const GRACE_MS = 1000;
/**
 * In JSON, a character can take two escapes of 6 bytes. Each of the two outputs may come with one and a half
 * times the limit.
 */
const BYTES_OF_CHARACTER = 12 * 3;
const OTHER_BYTES = 4096;

/** Prepares a command for the shell of the call's distribution. */
export function prepareWslCommand(
  context: LocalNativeCallContext,
  request: unknown,
): Promise<PreparedNativeOperation> {
  return prepareCommand(context, request, {
    places,
    prepareDirectory: prepareWslDirectory,
    prepareRun(command) {
      const { executable, wsl } = context;
      if (!wsl) throw new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
      const { distribution, guestIdentity: expectedIdentity } = wsl;
      return async (caller) => {
        const startedAt = performance.now();
        const result = await runWslPython({
          ...{ executable, distribution, expectedIdentity, ...caller },
          script: `${WSL_DIRECTORY_PYTHON}\n${commandProgram}`,
          input: command,
          timeoutMs: command.timeoutMs + GRACE_MS,
          maxOutputBytes: command.maxOutputChars * BYTES_OF_CHARACTER + OTHER_BYTES,
        });
        return {
          ...readResult(result, command.maxOutputChars),
          durationMs: Math.round(performance.now() - startedAt),
        };
      };
    },
    describeFailure: (code) => ({
      ...describeFailure(code),
      ...{ exitCode: null, stdout: '', stderr: '', truncated: false, outputInvalid: false, durationMs: 0 },
    }),
  });
}

function readResult(result: unknown, maxChars: number): Omit<NativeProcessResult, 'durationMs'> {
  if (!isPlainRecord(result)) throw malformed();
  const { status, exitCode } = result;
  if (status !== 'completed' && status !== 'failed' && status !== 'timed_out') throw malformed();
  if (exitCode !== null && !Number.isInteger(exitCode)) throw malformed();
  const [stdout, stderr] = [readOutput(result.stdout, maxChars), readOutput(result.stderr, maxChars)];
  return {
    ...{ status, exitCode: exitCode as number | null, stdout: stdout.text, stderr: stderr.text },
    ...{ truncated: stdout.isCut || stderr.isCut, outputInvalid: false },
  };
}

function readOutput(output: unknown, maxChars: number) {
  const { start, end, missingLines } = isPlainRecord(output) ? output : {};
  const isWhole = missingLines === null;
  if (typeof start !== 'string' || typeof end !== 'string') throw malformed();
  if (!isWhole && !Number.isInteger(missingLines)) throw malformed();
  const kept = new KeptText(maxChars, true);
  kept.add(start);
  if (!isWhole) kept.skip(Number(missingLines));
  kept.add(end);
  return kept.take();
}

const malformed = () => new LocalAgentContextError('LOCAL_AGENT_INTERNAL_ERROR');
