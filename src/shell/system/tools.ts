import { spawn } from 'node:child_process';
import { textOfPath } from '../../common/byte_names';

export interface ToolOptions {
  /**
   * If the tool is still running after this time, that counts as success: it has become the program that it
   * was to start.
   */
  acceptAfterMs?: number;
  /** Ends the tool, which then counts as failed. */
  signal?: AbortSignal;
}

/**
 * Runs a program of the system, never through a shell, and returns its output, which often consists of file
 * names.
 */
export type RunTool = (command: string, args: string[], options?: ToolOptions) => Promise<string>;

export class ToolError extends Error {
  constructor(
    message: string,
    /** The program isn't installed or couldn't be started. */
    readonly isMissing: boolean,
  ) {
    super(message.trim());
  }
}

export const runTool: RunTool = (command, args, { acceptAfterMs, signal } = {}) =>
  new Promise((resolve, reject) => {
    // The tool is detached if the program that it opens must go on running after this one ends.
    const tool = spawn(command, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: acceptAfterMs !== undefined,
    });
    // Otherwise it is ended with this program: a dialog, for example, would have nobody to answer.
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
