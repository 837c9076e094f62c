/** What the error log is told when this machine's environments can't be found: fixed words and numbers only. */

import {
  annotateLocalTerminalError,
  type LocalTerminalDiagnosticContext,
} from '../../../../local/diagnostics';
import { localErrorLog } from '../../../../local/error_log';
import { LOCAL_AGENT_ENVIRONMENT_ERROR_CODES } from '../../../../rules/local_agent_codes';

interface LocalAgentEnvironmentStage {
  stage:
    | 'agent-environment-state-read'
    | 'agent-environment-discovery'
    | 'agent-shell-candidates'
    | 'agent-shell-check'
    | 'agent-native-capabilities'
    | 'agent-wsl-list'
    | 'agent-wsl-registry'
    | 'agent-wsl-registry-match'
    | 'agent-wsl-capabilities'
    | 'agent-environment-state-write'
    | 'agent-environment-setup';
  shell?: 'powershell' | 'cmd' | 'posix' | 'wsl';
}

type ElapsedTimes = Pick<
  LocalTerminalDiagnosticContext,
  'elapsedMs' | 'startupElapsedMs' | 'startupTimeoutMs'
>;

/**
 * Codes that aren't logged. Nobody waits any more, or the request was wrong, but nothing is wrong with the
 * machine.
 */
const EXPECTED_CODES: readonly unknown[] = [
  'LOCAL_CALLER_FORBIDDEN',
  'LOCAL_AGENT_CALLER_INVALID',
  'LOCAL_AGENT_CANCELLED',
  'LOCAL_AGENT_INVALID_INPUT',
  'LOCAL_OPERATION_CANCELED',
];

/**
 * The step that each work is at, found by the work's signal. So a time limit that ends the work from outside
 * can name the step.
 */
const stages = new WeakMap<AbortSignal, LocalAgentEnvironmentStage>();

/** Each step calls this before its work begins. Null means that all work has ended. */
export function setLocalAgentEnvironmentStage(
  signal: AbortSignal,
  stage: LocalAgentEnvironmentStage | null,
): void {
  if (stage) stages.set(signal, stage);
  else stages.delete(signal);
}

/** Every layer that a failure passes may report it: the log writes each error once. */
export function logLocalAgentEnvironmentError(
  error: unknown,
  context: ElapsedTimes & Partial<LocalAgentEnvironmentStage>,
  signal?: AbortSignal,
): void {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  if (EXPECTED_CODES.includes(code)) return;
  // A thrown value that is no `Error` may hold anything, so none of it is looked at.
  const failure = error instanceof Error ? error : new Error('本机环境检测失败');
  localErrorLog.write({
    scope: 'agent-environment',
    operation: '检测 Agent 本机环境',
    code: LOCAL_AGENT_ENVIRONMENT_ERROR_CODES.includes(code) ? String(code) : 'LOCAL_AGENT_INTERNAL_ERROR',
    summary: '本机环境检测未完成',
    error: annotateLocalTerminalError(failure, { ...context, ...(signal && stages.get(signal)) }),
  });
}
