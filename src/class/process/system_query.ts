import { execFile } from 'node:child_process';
import { anySignal } from '../../common/any_signal';

export interface QueryLimits {
  timeoutMs: number;
  maxBytes: number;
  cancelled?: AbortSignal;
}

/**
 * Runs a program of the system, and gives all that it prints, or throws. It runs without a shell and without
 * our environment, and always prints in English, so that its text can be parsed.
 */
export async function querySystem(
  program: string,
  args: string[],
  { timeoutMs, maxBytes, cancelled }: QueryLimits,
): Promise<string> {
  // The time limit of `execFile` isn't used: if it passes just after the program has ended, it drops the rest
  // of the output and reports a success.
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs).unref();
  using signal = anySignal(cancelled, limit.signal);
  const env = { PATH: '/usr/bin:/bin', LC_ALL: 'C' };
  return await new Promise((resolve, reject) => {
    execFile(program, args, { env, signal, maxBuffer: maxBytes }, (error, output) => {
      clearTimeout(timer);
      if (error) reject(error);
      else resolve(output);
    });
  });
}
