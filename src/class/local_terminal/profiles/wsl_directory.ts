import { type ChildProcess, spawn } from 'node:child_process';
import type { LocalErrorCode } from '../../../types/local_error_code';
import { LocalProfileError, requireLocalWslDirectory } from '../../local/checks';
import { annotateLocalTerminalError, LocalTerminalProcessDiagnostics } from '../../local/diagnostics';
import { retireProcess } from '../../local/retire_process';

const TIMEOUT_MS = 10_000;
const MAX_OUTPUT_BYTES = 16_384;

/**
 * Prints the real path of the folder in its first argument, or of the home folder without one. The
 * folder comes in as data and is never part of the script.
 */
export const DIRECTORY_SCRIPT = [
  'target=$1',
  '[ -n "$target" ] || target=$HOME',
  '[ -e "$target" ] || exit 44',
  '[ -d "$target" ] || exit 45',
  '[ -r "$target" ] && [ -x "$target" ] || exit 46',
  'CDPATH=',
  'cd -- "$target" 2>/dev/null || exit 46',
  'pwd -P',
].join('\n');

const EXIT_CODES = new Map<number | null, LocalErrorCode>([
  [44, 'LOCAL_FILE_NOT_FOUND'],
  [45, 'LOCAL_PATH_INVALID'],
  [46, 'LOCAL_FILE_PERMISSION_DENIED'],
]);

/**
 * The real path of a folder inside a distribution; null asks for its user's home. Each failure carries
 * what is known of the launcher's run, for the error log.
 */
export async function resolveLocalWslDirectory(
  launcher: string,
  distribution: string,
  directory: string | null,
  hostDirectory: string,
  environment: Record<string, string>,
  signal: AbortSignal,
): Promise<string> {
  if (signal.aborted) throw new LocalProfileError('LOCAL_OPERATION_CANCELED');
  const diagnostics = new LocalTerminalProcessDiagnostics('wsl-directory', TIMEOUT_MS);
  const script = ['--exec', '/bin/sh', '-c', DIRECTORY_SCRIPT, 'kv-directory-check'];
  const args = ['--distribution', distribution, '--cd', '~', ...script];
  // Older launchers refuse an empty argument, so without a folder there is none.
  if (directory !== null) args.push(directory);
  let child: ChildProcess;
  try {
    child = spawn(launcher, args, {
      cwd: hostDirectory,
      env: environment,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  } catch (error) {
    throw error instanceof Error ? annotateLocalTerminalError(error, diagnostics.snapshot()) : error;
  }
  const output = await outputOf(child, diagnostics, signal);
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(output);
    return requireLocalWslDirectory(text.replace(/\r?\n$/, ''));
  } catch (cause) {
    const failure = new LocalProfileError('LOCAL_PATH_INVALID', { cause });
    throw annotateLocalTerminalError(failure, diagnostics.snapshot(0, null));
  }
}

/** What the child has printed when it ends well. Anything else that happens first is the outcome. */
function outputOf(
  child: ChildProcess,
  diagnostics: LocalTerminalProcessDiagnostics,
  signal: AbortSignal,
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const kept: Buffer[] = [];
    let bytes = 0;
    const receive = (chunk: Buffer) => {
      bytes += chunk.length;
      if (bytes > MAX_OUTPUT_BYTES) abandon('LOCAL_OUTPUT_OVERFLOW');
    };
    const onOutput = (chunk: Buffer) => {
      diagnostics.receive('stdout', chunk);
      kept.push(chunk);
      receive(chunk);
    };
    const onErrorOutput = (chunk: Buffer) => {
      diagnostics.receive('stderr', chunk);
      receive(chunk);
    };
    const onError = (cause: Error) => abandon('LOCAL_PTY_START_FAILED', cause);
    const onAbort = () => {
      // The start may already have failed with this very error, which then tells where it stood.
      if (signal.reason instanceof Error) annotateLocalTerminalError(signal.reason, diagnostics.snapshot());
      abandon('LOCAL_OPERATION_CANCELED');
    };
    const onClose = (code: number | null, endedBy: string | null) => {
      stopListening();
      if (code === 0) return resolve(Buffer.concat(kept));
      const failure = new LocalProfileError(EXIT_CODES.get(code) ?? 'LOCAL_PTY_START_FAILED');
      reject(annotateLocalTerminalError(failure, diagnostics.snapshot(code, endedBy)));
    };
    const abandon = (code: LocalErrorCode, cause?: Error) => {
      stopListening();
      retireProcess(child);
      const failure = new LocalProfileError(code, { cause });
      reject(annotateLocalTerminalError(failure, diagnostics.snapshot()));
    };
    const timer = setTimeout(() => abandon('LOCAL_OPERATION_TIMEOUT'), TIMEOUT_MS);
    const sources = [child, child.stdout, child.stderr];
    const stopListening = () => {
      clearTimeout(timer);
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
