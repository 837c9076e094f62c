import { spawn } from 'node:child_process';
import { textOfPath } from '../../common/byte_names';

export interface ToolOptions {
  /** Counts as done when the tool is still running after this time: it has become the program it started. */
  acceptAfterMs?: number;
  /** Ends the tool, which counts as a failure. */
  signal?: AbortSignal;
}

/** Runs a program of the desktop's, never through a shell, and gives what it writes: often the names of files. */
export type RunTool = (command: string, args: string[], options?: ToolOptions) => Promise<string>;

export class ToolError extends Error {
  constructor(
    message: string,
    /** It could not even be started. */
    readonly isMissing: boolean,
  ) {
    super(message.trim());
  }
}

export const runTool: RunTool = (command, args, { acceptAfterMs, signal } = {}) =>
  new Promise((resolve, reject) => {
    // Detached, since what it opens must outlive us.
    const tool = spawn(command, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: acceptAfterMs !== undefined,
    });
    // A dialog has nobody to answer once we have ended.
    const endWithUs = () => tool.kill();
    if (acceptAfterMs === undefined) process.once('exit', endWithUs);
    signal?.addEventListener('abort', endWithUs);
    if (signal?.aborted) endWithUs();
    const output: Buffer[] = [];
    const written = () => textOfPath(Buffer.concat(output));
    let errors = '';
    tool.stdout.on('data', (part) => output.push(part));
    tool.stderr.setEncoding('utf8').on('data', (text) => {
      errors += text;
    });
    tool.once('error', (error) => reject(new ToolError(error.message, true)));
    tool.once('close', (status) => {
      process.off('exit', endWithUs);
      signal?.removeEventListener('abort', endWithUs);
      if (status === 0) resolve(written());
      else reject(new ToolError(errors || `${command}: ${status}`, false));
    });
    if (acceptAfterMs !== undefined) {
      setTimeout(() => {
        tool.unref();
        resolve(written());
      }, acceptAfterMs).unref();
    }
  });
