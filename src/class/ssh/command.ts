import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { Client } from 'ssh2';
import { Refusal } from '../../common/errors';
import { logIn, type SshConnection } from './connection';
import type { SshConnectOptions } from './options';

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** Null when the server reported none, for example after a signal. */
  exitCode: number | null;
  /** The signal that ended the command, as the server names it ("TERM"), or the empty text. */
  signal: string;
  durationMs: number;
  /** Some output went beyond the limit and is missing. */
  truncated: boolean;
}

export interface CommandLimits {
  signal?: AbortSignal;
  /** Connecting and login included. */
  timeoutMs?: number;
  /** For each of the two outputs. */
  maxOutputChars?: number;
}

/** Runs one command on a connection of its own. */
export async function runOnce(
  options: SshConnectOptions,
  command: string,
  { signal, timeoutMs = 30_000, maxOutputChars = 65_536 }: CommandLimits = {},
): Promise<CommandResult> {
  const stop = new AbortController();
  const cancel = () => stop.abort(Object.assign(new Refusal('SSH 命令已取消'), { name: 'AbortError' }));
  if (signal?.aborted) cancel();
  signal?.addEventListener('abort', cancel);
  const timeout = () => stop.abort(new Refusal(`SSH 命令执行超时（${timeoutMs}ms）`));
  const timer = setTimeout(timeout, timeoutMs);
  const startedAt = performance.now();
  let connection: SshConnection | undefined;
  try {
    connection = await logIn(options, stop.signal);
    const output = await runCommand(connection.client, command, maxOutputChars, connection.ended);
    return { ...output, durationMs: Math.round(performance.now() - startedAt) };
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    connection?.close();
  }
}

export type CommandOutput = Omit<CommandResult, 'durationMs'>;

/** Runs a command on an open connection; when stopped, it closes the command's channel and fails with the reason. */
export function runCommand(
  client: Client,
  command: string,
  maxOutputChars: number,
  stop: AbortSignal,
): Promise<CommandOutput> {
  return new Promise((resolve, reject) => {
    client.exec(command, (error, channel) => {
      // A connection that ends meanwhile fails the request too, with a text of the library's own.
      if (error) return reject(stop.aborted ? stop.reason : error);
      const close = () => {
        channel.close();
        reject(stop.reason);
      };
      if (stop.aborted) return close();
      stop.addEventListener('abort', close);
      const stdout = collect(channel, maxOutputChars);
      const stderr = collect(channel.stderr, maxOutputChars);
      channel.on('close', (code?: number | null, signal?: string) => {
        stop.removeEventListener('abort', close);
        resolve({
          stdout: stdout.text,
          stderr: stderr.text,
          exitCode: code ?? null,
          // The library puts "SIG" before the server's name.
          signal: signal?.replace(/^SIG/, '') ?? '',
          truncated: stdout.truncated || stderr.truncated,
        });
      });
    });
  });
}

/** Reads on past the limit, or the command would stand still. */
function collect(stream: Readable, maxChars: number): { text: string; truncated: boolean } {
  const output = { text: '', truncated: false };
  const decoder = new StringDecoder('utf8');
  stream.on('data', (block: Buffer) => {
    const text = decoder.write(block);
    const room = maxChars - output.text.length;
    if (text.length > room) output.truncated = true;
    output.text += text.slice(0, room);
  });
  return output;
}
