import { execFile } from 'node:child_process';
import { anySignal } from '../../common/any_signal';

export interface QueryLimits {
  timeoutMs: number;
  maxBytes: number;
  cancelled?: AbortSignal;
}

/**
 * What a program of the system prints, whole, or a failure. It gets no shell and nothing of our
 * environment, and writes in the one language that can be read.
 */
export async function querySystem(
  program: string,
  args: string[],
  { timeoutMs, maxBytes, cancelled }: QueryLimits,
): Promise<string> {
  // Not execFile's own time limit: when that passes just after the program has ended, it drops what is
  // still to be read and reports a success.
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
