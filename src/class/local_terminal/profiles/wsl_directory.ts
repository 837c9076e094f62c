import { spawn } from 'node:child_process';
import { requireLocalWslDirectory } from '../../../local/checks';
import { annotateLocalTerminalError } from '../../../local/diagnostics';
import { LocalError } from '../../../local/local_error';
import type { LocalErrorCode } from '../../../types/local_error_code';
import { type ProcessLimits, runProcess } from '../../process/run_process';

const LIMITS: ProcessLimits = {
  stage: 'wsl-directory',
  timeoutMs: 10_000,
  maxBytes: 16_384,
  codes: {
    timeout: 'LOCAL_OPERATION_TIMEOUT',
    flood: 'LOCAL_OUTPUT_OVERFLOW',
    broken: 'LOCAL_PTY_START_FAILED',
  },
};

/**
 * A script that prints the real path of the folder in its first argument, or of the home folder without one.
 * The folder is passed as data and is never part of the script.
 */
const DIRECTORY_SCRIPT = [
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
 * The real path of a folder inside a distribution; with null, its user's home folder. Each error carries what
 * is known of the launcher's run, for the error log.
 */
export async function resolveLocalWslDirectory(
  launcher: string,
  distribution: string,
  directory: string | null,
  hostDirectory: string,
  environment: Record<string, string>,
  signal: AbortSignal,
): Promise<string> {
  const script = ['--exec', '/bin/sh', '-c', DIRECTORY_SCRIPT, 'kv-directory-check'];
  const args = ['--distribution', distribution, '--cd', '~', ...script];
  // Older launchers refuse an empty argument, so none is passed when there is no folder.
  if (directory !== null) args.push(directory);
  const start = () =>
    spawn(launcher, args, {
      cwd: hostDirectory,
      env: environment,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  const { code, stdout, diagnostics } = await runProcess(start, signal, LIMITS);
  const failed = (failure: LocalErrorCode, cause?: unknown) =>
    annotateLocalTerminalError(new LocalError(failure, { cause }), diagnostics);
  if (code !== 0) throw failed(EXIT_CODES.get(code) ?? 'LOCAL_PTY_START_FAILED');
  try {
    const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(stdout);
    return requireLocalWslDirectory(text.replace(/\r?\n$/, ''));
  } catch (cause) {
    throw failed('LOCAL_PATH_INVALID', cause);
  }
}
