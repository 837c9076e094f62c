import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { type ProcessOutput, runProcess } from '../process/run_process';
import { systemProgramEnvironment } from '../windows_powershell';

const QUERY_TIMEOUT_MS = 5000;

const STAGES = { '--quiet': 'wsl-list-quiet', '--verbose': 'wsl-list-verbose' };

/** The error codes for a failed query to a program of the system. */
export const QUERY_CODES = {
  timeout: 'LOCAL_WSL_QUERY_TIMEOUT',
  flood: 'LOCAL_WSL_OUTPUT_LIMIT',
  broken: 'LOCAL_WSL_QUERY_FAILED',
} as const;

export interface QueryDependencies {
  /** Starts the launcher; tests replace this. */
  query?: (program: string, args: string[], options: SpawnOptions) => ChildProcess;
  queryTimeoutMs?: number;
}

/** Runs the launcher with a query about its distributions. */
export function runQuery(
  launcher: string,
  mode: keyof typeof STAGES,
  systemRoot: string,
  signal: AbortSignal,
  { query = spawn, queryTimeoutMs = QUERY_TIMEOUT_MS }: QueryDependencies,
  maxBytes: number,
): Promise<ProcessOutput> {
  const start = () =>
    query(launcher, ['--list', mode], {
      cwd: systemRoot,
      env: systemProgramEnvironment(systemRoot),
      shell: false,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
  return runProcess(start, signal, {
    stage: STAGES[mode],
    timeoutMs: queryTimeoutMs,
    maxBytes,
    codes: QUERY_CODES,
  });
}
