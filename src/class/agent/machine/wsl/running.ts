/**
 * Finds out which distributions run. The launcher answers in the language of the system, so no word of it is
 * understood.
 */

import { spawn } from 'node:child_process';
import { CONTROL } from '../../../../local/checks';
import { LocalError } from '../../../../local/local_error';
import { type ProcessOutput, runProcess } from '../../../process/run_process';
import { StartedProcesses } from '../../../process/started_processes';
import { encodingOf } from '../../../wsl/listing';
import { QUERY_CODES } from '../../../wsl/query';
import { LocalAgentContextError } from '../../policy/local_errors';
import { distributionEnds } from './distribution_ends';
import { launcherEnvironment, systemRootOf } from './python_request';

const TIMEOUT_MS = 5000;
const MAX_OUTPUT_BYTES = 64 * 1024;
const MAX_DISTRIBUTIONS = 256;
const MAX_NAME_LENGTH = 256;

/** The running distributions under WSL 2. Asking starts none. */
export async function queryRunningWsl2(executable: string, signal: AbortSignal): Promise<string[]> {
  if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
  const noteRunning = distributionEnds.beginLook();
  const running = readRunning(await listRunning(executable, signal));
  noteRunning(running);
  return running;
}

async function listRunning(executable: string, signal: AbortSignal): Promise<ProcessOutput> {
  const processes = new StartedProcesses();
  const launch = () =>
    processes.add(
      spawn(executable, ['--list', '--running', '--verbose'], {
        cwd: systemRootOf(executable),
        env: launcherEnvironment(executable),
        windowsHide: true,
        stdio: ['ignore', 'pipe', 'pipe'],
      }),
    );
  const limits = {
    stage: 'wsl-list-running',
    timeoutMs: TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
    codes: QUERY_CODES,
  };
  try {
    return await runProcess(launch, signal, limits);
  } catch (error) {
    if (signal.aborted) throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
    const code = error instanceof LocalError ? error.code : undefined;
    if (code === QUERY_CODES.timeout) throw new LocalAgentContextError('LOCAL_AGENT_TIMED_OUT');
    throw code === QUERY_CODES.flood ? tooMuch() : unavailable();
  } finally {
    await processes.ended();
  }
}

/** An error code, which every message about a failure holds in any language. */
const ERROR_CODE = /\bwsl\/|\b[A-Z]+_[A-Z_]+\b|0x[0-9a-f]{8}/i;

function readRunning({ code, stdout }: ProcessOutput): string[] {
  const running = parseRunningWsl2(stdout);
  // When no distribution runs, some launchers say so in a sentence, and end as after a failure.
  const isSentence = running.length === 0 && code !== null && stdout.length > 0;
  if (code !== 0 && !(isSentence && !ERROR_CODE.test(decode(stdout)))) throw unavailable();
  return running;
}

/** The names in the launcher's table. Lines that aren't rows of it are passed over. */
export function parseRunningWsl2(bytes: Uint8Array): string[] {
  const names = decode(bytes)
    .split(/\r?\n/)
    .flatMap((line) => nameIn(line) ?? []);
  const isSound = names.every((name) => name.length <= MAX_NAME_LENGTH && !CONTROL.test(name));
  if (!isSound || new Set(names).size < names.length) throw unavailable();
  if (names.length > MAX_DISTRIBUTIONS) throw tooMuch();
  return names;
}

const decode = (bytes: Uint8Array) => new TextDecoder(encodingOf(bytes)).decode(bytes);

/**
 * Names and states can both have several words. The wide gap between them shows where the name ends, except
 * after a long name, which leaves no gap: the second pattern is for that.
 */
const ROWS = [/^(\S.*?)(?:\s{2,}|\t)(?:\S+\s)*\S+\s+2$/u, /^(\S.*?)\s+\S+\s+2$/u];

function nameIn(line: string): string | undefined {
  const row = line.trim().replace(/^\*\s*/, '');
  return ROWS.map((pattern) => pattern.exec(row)?.[1]).find((name) => name !== undefined);
}

const unavailable = () => new LocalAgentContextError('LOCAL_AGENT_ENVIRONMENT_UNAVAILABLE');
const tooMuch = () => new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
