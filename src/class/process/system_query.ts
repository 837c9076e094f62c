import { execFile } from 'node:child_process';

export interface QueryLimits {
  timeoutMs: number;
  maxBytes: number;
  cancelled?: AbortSignal;
}

/**
 * What a program of the system prints, whole, or a failure. It gets no shell and nothing of our
 * environment, and writes in the one language that can be read.
 */
export function querySystem(
  program: string,
  args: string[],
  { timeoutMs, maxBytes, cancelled }: QueryLimits,
): Promise<string> {
  // Not execFile's own time limit: when that passes just after the program has ended, it drops what is
  // still to be read and reports a success.
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs).unref();
  const signal = cancelled ? AbortSignal.any([cancelled, limit.signal]) : limit.signal;
  const env = { PATH: '/usr/bin:/bin', LC_ALL: 'C' };
  return new Promise((resolve, reject) => {
    execFile(program, args, { env, signal, maxBuffer: maxBytes }, (error, output) => {
      clearTimeout(timer);
      if (error) reject(error);
      else resolve(output);
    });
  });
}
