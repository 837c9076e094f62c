import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { LocalProfileError } from '../local/checks';
import {
  annotateLocalTerminalError,
  type LocalTerminalDiagnosticContext,
  LocalTerminalProcessDiagnostics,
} from '../local/diagnostics';
import { retireProcess } from '../local/retire_process';

/** Far above what 256 distributions take; a launcher that prints more is not telling of any. */
const OUTPUT_LIMIT = 256 * 1024;
/** How soon a query ends after its page has gone. */
const CALLER_CHECK_MS = 25;
const QUERY_TIMEOUT_MS = 5000;

const STAGES = { '--quiet': 'wsl-list-quiet', '--verbose': 'wsl-list-verbose' };

export interface QueryDependencies {
  /** Starts the launcher. */
  query?: (program: string, args: string[], options: SpawnOptions) => ChildProcess;
  queryTimeoutMs?: number;
}

export interface QueryResult {
  /** Null when a signal has ended the launcher. */
  code: number | null;
  stdout: Buffer;
  stderr: Buffer;
  diagnostics: LocalTerminalDiagnosticContext;
}

/**
 * Asks the launcher for its list of distributions. The budget counts the output of all queries of one
 * search. Nobody waits for a launcher that is given up, also when it refuses to end.
 */
export async function runQuery(
  launcher: string,
  mode: keyof typeof STAGES,
  systemRoot: string,
  assertCurrent: () => void,
  { query = spawn, queryTimeoutMs = QUERY_TIMEOUT_MS }: QueryDependencies,
  budget: { bytes: number },
): Promise<QueryResult> {
  assertCurrent();
  const diagnostics = new LocalTerminalProcessDiagnostics(STAGES[mode], queryTimeoutMs);
  let child: ChildProcess;
  try {
    child = query(launcher, ['--list', mode], {
      cwd: systemRoot,
      env: { SystemRoot: systemRoot, WINDIR: systemRoot, PATH: win32.join(systemRoot, 'System32') },
      shell: false,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  } catch (cause) {
    assertCurrent();
    throw annotateLocalTerminalError(queryFailed(cause), diagnostics.snapshot());
  }
  return resultOf(child, diagnostics, assertCurrent, queryTimeoutMs, budget);
}

function resultOf(
  child: ChildProcess,
  diagnostics: LocalTerminalProcessDiagnostics,
  assertCurrent: () => void,
  timeoutMs: number,
  budget: { bytes: number },
): Promise<QueryResult> {
  return new Promise((resolve, reject) => {
    const kept = { stdout: [] as Uint8Array[], stderr: [] as Uint8Array[] };
    const giveUp = (error: unknown) => {
      stopListening();
      if (error instanceof Error) annotateLocalTerminalError(error, diagnostics.snapshot());
      retireProcess(child);
      reject(error);
    };
    /** A page that has gone decides the outcome, whatever else has happened. */
    const whileCurrent = (step: () => void) => {
      try {
        assertCurrent();
      } catch (error) {
        return giveUp(error);
      }
      step();
    };
    const receive = (stream: 'stdout' | 'stderr', chunk: unknown) => {
      if (!(chunk instanceof Uint8Array)) return giveUp(queryFailed());
      diagnostics.receive(stream, chunk);
      budget.bytes += chunk.length;
      if (budget.bytes > OUTPUT_LIMIT) return giveUp(new LocalProfileError('LOCAL_WSL_OUTPUT_LIMIT'));
      kept[stream].push(chunk);
    };
    const onOutput = (chunk: unknown) => whileCurrent(() => receive('stdout', chunk));
    const onErrorOutput = (chunk: unknown) => whileCurrent(() => receive('stderr', chunk));
    const onError = (cause: Error) => whileCurrent(() => giveUp(queryFailed(cause)));
    const onTimeout = () => whileCurrent(() => giveUp(new LocalProfileError('LOCAL_WSL_QUERY_TIMEOUT')));
    const onClose = (code: number | null, signal: string | null) => {
      stopListening();
      try {
        assertCurrent();
      } catch (error) {
        return reject(error);
      }
      const [stdout, stderr] = [Buffer.concat(kept.stdout), Buffer.concat(kept.stderr)];
      resolve({ code, stdout, stderr, diagnostics: diagnostics.snapshot(code, signal) });
    };

    const limit = setTimeout(onTimeout, timeoutMs);
    const callerCheck = setInterval(() => whileCurrent(() => undefined), CALLER_CHECK_MS);
    const sources = [child, child.stdout, child.stderr];
    const stopListening = () => {
      clearTimeout(limit);
      clearInterval(callerCheck);
      for (const source of sources) source?.off('error', onError);
      child.off('close', onClose).stdout?.off('data', onOutput);
      child.stderr?.off('data', onErrorOutput);
    };
    for (const source of sources) source?.on('error', onError);
    child.on('close', onClose).stdout?.on('data', onOutput);
    child.stderr?.on('data', onErrorOutput);
    whileCurrent(() => undefined);
  });
}

const queryFailed = (cause?: unknown) => new LocalProfileError('LOCAL_WSL_QUERY_FAILED', { cause });
