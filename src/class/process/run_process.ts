import type { ChildProcess } from 'node:child_process';
import { withDeadline } from '../../local/deadline';
import {
  annotateLocalTerminalError,
  type LocalTerminalDiagnosticContext,
  LocalTerminalProcessDiagnostics,
} from '../../local/diagnostics';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import { retireProcess } from './retire_process';

export interface ProcessLimits {
  /** The name of this step in the error log. */
  stage: string;
  /** The name of the shell in the error log. Without it, that is the launcher of WSL. */
  shell?: string;
  timeoutMs: number;
  /** The limit for both outputs together. */
  maxBytes: number;
  /** The error code for each kind of failure. */
  codes: { timeout: LocalErrorCode; flood: LocalErrorCode; broken: LocalErrorCode };
}

export interface ProcessOutput {
  /** Null when a signal has ended the process. */
  code: number | null;
  stdout: Buffer;
  stderr: Buffer;
  /** The facts about the run that may go into the error log. */
  diagnostics: LocalTerminalDiagnosticContext;
}

/**
 * Gives everything that a process prints until it ends. If it exceeds a limit, or the caller goes, it is
 * given up at once, even if it refuses to end. Each error tells the error log how far the process came.
 */
export async function runProcess(
  start: () => ChildProcess,
  caller: AbortSignal,
  limits: ProcessLimits,
): Promise<ProcessOutput> {
  const { stage, shell, timeoutMs, codes } = limits;
  const diagnostics = new LocalTerminalProcessDiagnostics(stage, timeoutMs, shell);
  const run = async (signal: AbortSignal) => read(launch(start, diagnostics), diagnostics, signal, limits);
  return withDeadline(caller, timeoutMs, run, codes.timeout);
}

function launch(start: () => ChildProcess, diagnostics: LocalTerminalProcessDiagnostics): ChildProcess {
  try {
    return start();
  } catch (error) {
    throw error instanceof Error ? annotateLocalTerminalError(error, diagnostics.snapshot()) : error;
  }
}

function read(
  child: ChildProcess,
  diagnostics: LocalTerminalProcessDiagnostics,
  signal: AbortSignal,
  { maxBytes, codes }: ProcessLimits,
): Promise<ProcessOutput> {
  return new Promise((resolve, reject) => {
    const kept = { stdout: [] as Uint8Array[], stderr: [] as Uint8Array[] };
    let bytes = 0;
    const giveUp = (error: Error) => {
      stopListening();
      retireProcess(child);
      reject(annotateLocalTerminalError(error, diagnostics.snapshot()));
    };
    const receive = (stream: 'stdout' | 'stderr', chunk: unknown) => {
      if (!(chunk instanceof Uint8Array)) return giveUp(new LocalError(codes.broken));
      diagnostics.receive(stream, chunk);
      bytes += chunk.length;
      if (bytes > maxBytes) return giveUp(new LocalError(codes.flood));
      kept[stream].push(chunk);
    };
    const onOutput = (chunk: unknown) => receive('stdout', chunk);
    const onErrorOutput = (chunk: unknown) => receive('stderr', chunk);
    const onError = (cause: Error) => giveUp(new LocalError(codes.broken, { cause }));
    const onAbort = () => giveUp(signal.reason);
    const onClose = (code: number | null, endedBy: string | null) => {
      stopListening();
      const [stdout, stderr] = [Buffer.concat(kept.stdout), Buffer.concat(kept.stderr)];
      resolve({ code, stdout, stderr, diagnostics: diagnostics.snapshot(code, endedBy) });
    };
    const sources = [child, child.stdout, child.stderr];
    const stopListening = () => {
      signal.removeEventListener('abort', onAbort);
      for (const source of sources) source?.off('error', onError);
      child.off('close', onClose).stdout?.off('data', onOutput);
      child.stderr?.off('data', onErrorOutput);
    };
    signal.addEventListener('abort', onAbort);
    for (const source of sources) source?.on('error', onError);
    child.on('close', onClose).stdout?.on('data', onOutput);
    child.stderr?.on('data', onErrorOutput);
  });
}
