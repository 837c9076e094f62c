import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { Client, ClientChannel } from 'ssh2';
import { bytesOfText } from '../../common/byte_names';
import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import type { PlainTextCode, TextCode } from '../../rules/texts';
import type { FileClient } from '../file_thread/connection';
import { guardedScript, lastingScript } from './guarded_script';

/** How a command fails that the server hasn't brought to an end of its own. */
const FAILURES = {
  /** Nothing has been done: this login may run no commands, or has as many as the server allows. */
  COMMAND_NOT_RUN: 'SSH_COMMAND_NOT_RUN',
  /** It was killed, with everything that it had started, and so after the next two. */
  COMMAND_STOPPED: 'SSH_COMMAND_CANCELED',
  COMMAND_TIMEOUT: 'SSH_COMMAND_TIMEOUT',
  COMMAND_OUTPUT_LIMIT: 'SSH_COMMAND_OUTPUT_LIMIT',
  /** Nobody has confirmed that it ended, or how: it may have done all of its work, and may still run. */
  COMMAND_UNKNOWN: 'SSH_COMMAND_UNKNOWN',
} as const satisfies Record<string, TextCode>;

export type CommandErrorCode = keyof typeof FAILURES;

export class CommandError extends CodedError<CommandErrorCode> {
  constructor(code: CommandErrorCode, message = say(FAILURES[code])) {
    super(message, code);
    if (code === 'COMMAND_STOPPED') this.name = 'AbortError';
  }
}

/** This login may run no commands, or not now. Nothing has been done. */
export const isNotRun = (error: unknown): boolean =>
  error instanceof CommandError && error.code === 'COMMAND_NOT_RUN';

export interface CommandOptions {
  /** What the command reads; without it, nothing. */
  input?: string;
  /** From the request to the end. Without it a command takes as long as it takes. */
  timeoutMs?: number;
  /** For each of the two outputs. */
  maxOutputChars?: number;
  /** A command that prints more is killed, in place of having its outputs cut. */
  endsAtOutputLimit?: boolean;
  /**
   * For a command that would leave damage in the middle: it is never killed. A stop, a time limit and a lost line only
   * end the wait for it, and then nobody knows how it ends.
   */
  runsToEnd?: boolean;
}

export interface CommandLimits extends CommandOptions {
  /** Kills the command. */
  signal?: AbortSignal | undefined;
}

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** Null after a signal. */
  exitCode: number | null;
  /** The signal that ended the command, as the server names it ("TERM"), or the empty text. */
  signal: string;
  /** Some output went beyond the limit and is missing. */
  truncated: boolean;
  durationMs: number;
}

/**
 * Runs a command on a server; gives or throws only once it has ended, with everything that it started. `sh` reads it,
 * whatever the login's own shell is; a path or another text becomes a part of it by `shellWord`.
 */
export async function runCommand(
  client: FileClient,
  command: string,
  { signal, ...options }: CommandLimits = {},
): Promise<CommandResult> {
  if (signal?.aborted) throw new CommandError('COMMAND_STOPPED');
  try {
    return await client.call('runCommand', [command, options], signal && { signal });
  } catch (error) {
    throw toCommandError(error);
  }
}

function toCommandError(error: unknown): CommandError {
  const { code, message } = error as Partial<CommandError>;
  return code && code in FAILURES ? new CommandError(code, message) : new CommandError('COMMAND_UNKNOWN');
}

/**
 * Runs a script that would leave damage in the middle, such as one that writes into a file that stands: once begun it
 * comes to its end, whatever becomes of the connection, and a stop soon ends the wait for it. Gives the exit code; what
 * the script prints goes nowhere.
 */
export async function runToEnd(client: FileClient, script: string, signal?: AbortSignal): Promise<number> {
  if (signal?.aborted) throw new CommandError('COMMAND_STOPPED');
  const running = client.call('runToEnd', [script]).catch((error) => {
    throw toCommandError(error);
  });
  if (!signal) return running;
  const waiting = new AbortController();
  const givenUp = new Promise<never>((_, reject) => {
    const giveUp = () => setTimeout(() => reject(new CommandError('COMMAND_UNKNOWN')), KILL_LIMIT_MS).unref();
    signal.addEventListener('abort', giveUp, { signal: waiting.signal });
  });
  return Promise.race([running, givenUp]).finally(() => waiting.abort());
}

/** The command ran, and said no. */
export class CommandFailure extends Refusal {}

/** How the programs of a server end their complaints. */
const COMPLAINTS: [ending: RegExp, text: PlainTextCode][] = [
  [/Permission denied|Operation not permitted/, 'NO_PERMISSION'],
  [/No space left on device|Disk quota exceeded/, 'DISK_FULL'],
  [/Read-only file system/, 'READ_ONLY_DISK'],
  [/No such file or directory/, 'NO_SUCH_FILE'],
];

/** The complaint itself stays beside what it means: it names the file. */
function explained(complaint: string): string {
  const [, text] = COMPLAINTS.find(([ending]) => ending.test(complaint)) ?? [];
  return text ? say('REASON_ABOUT', { reason: say(text), subject: complaint.trim() }) : complaint;
}

/** For a command that does one thing: gives what it printed, and fails with what it complains about. */
export function outputOf({ stdout, stderr, exitCode }: CommandResult): string {
  if (exitCode !== 0) throw new CommandFailure(explained(stderr) || `Command exited with code ${exitCode}`);
  return stdout.trim();
}

/** A command that was killed gets so long to end, and one that is never killed, too. */
const KILL_LIMIT_MS = 1500;
/** What a shell gives for a command that was killed, where the server starts one around ours. */
const KILLED = 137;

/** The same in the thread that holds the connection. */
export async function runInThread(
  client: Client,
  command: string,
  options: CommandOptions,
  stop: AbortSignal,
): Promise<CommandResult> {
  const running = new RunningCommand(options);
  const cancel = () => running.stop('COMMAND_STOPPED');
  const { timeoutMs } = options;
  const timer = timeoutMs && setTimeout(() => running.stop('COMMAND_TIMEOUT'), timeoutMs);
  stop.addEventListener('abort', cancel);
  running.start(client, command);
  try {
    return await running.end;
  } finally {
    clearTimeout(timer);
    stop.removeEventListener('abort', cancel);
  }
}

class RunningCommand {
  readonly end: Promise<CommandResult>;
  private succeed: (result: CommandResult) => void = () => {};
  private fail: (error: CommandError) => void = () => {};
  private readonly startedAt = performance.now();
  private readonly mark = randomUUID();
  private readonly stdout: Output;
  private readonly stderr: Output;
  private channel: ClientChannel | undefined;
  private stoppedFor: CommandErrorCode | undefined;
  private killLimit: NodeJS.Timeout | undefined;

  constructor(private readonly options: CommandOptions) {
    this.end = new Promise((resolve, reject) => {
      this.succeed = resolve;
      this.fail = reject;
    });
    const { maxOutputChars = Number.POSITIVE_INFINITY, endsAtOutputLimit } = options;
    const atLimit = () => endsAtOutputLimit && this.stop('COMMAND_OUTPUT_LIMIT');
    this.stdout = new Output(this.mark, maxOutputChars, atLimit);
    this.stderr = new Output(this.mark, maxOutputChars, atLimit);
  }

  start(client: Client, command: string): void {
    const refuse = (error: Error) => this.fail(notRun(error.message));
    try {
      client.exec('exec sh', (error, channel) => {
        if (error) refuse(error);
        else if (this.stoppedFor) channel.close();
        else this.follow(channel, command);
      });
    } catch (error) {
      refuse(error as Error);
    }
  }

  /** The first reason counts. */
  stop(code: CommandErrorCode): void {
    if (this.stoppedFor) return;
    this.stoppedFor = code;
    const { channel } = this;
    if (!channel) {
      this.fail(this.failure(code));
      return;
    }
    this.killLimit = setTimeout(() => {
      this.fail(this.failure('COMMAND_UNKNOWN'));
      // Nothing more is sent: of half a script nothing is done.
      channel.close();
    }, KILL_LIMIT_MS);
    if (this.options.runsToEnd) return;
    // A login whose start files hang has no guard yet that would hear the end of its input.
    if (this.stdout.hasBegun) channel.end();
    else channel.signal('KILL');
  }

  private follow(channel: ClientChannel, command: string): void {
    this.channel = channel;
    this.stdout.read(channel);
    this.stderr.read(channel.stderr);
    // The close that follows tells all that there is to know.
    channel.on('error', () => {});
    channel.on('close', (code?: number | null, signal?: string) => {
      clearTimeout(this.killLimit);
      this.finish(code ?? null, signal ?? '');
    });
    const { runsToEnd, input } = this.options;
    const script = (runsToEnd ? lastingScript : guardedScript)(command, this.mark, input);
    // Names of files in it may be no UTF-8.
    channel.write(bytesOfText(script));
  }

  private finish(exitCode: number | null, signal: string): void {
    const { stdout, stderr, stoppedFor } = this;
    // It may have come to its end while it was being stopped.
    const isKilled = signal !== '' || exitCode === KILLED || stoppedFor === 'COMMAND_OUTPUT_LIMIT';
    if (exitCode === null && !signal) this.fail(this.failure('COMMAND_UNKNOWN'));
    else if (stoppedFor && isKilled) this.fail(this.failure(stoppedFor));
    else if (!stdout.hasBegun) this.fail(notRun(stderr.before || stdout.before));
    else {
      this.succeed({
        stdout: stdout.text,
        stderr: stderr.text,
        exitCode,
        // The library puts "SIG" before the server's name.
        signal: signal.replace(/^SIG/, ''),
        truncated: stdout.truncated || stderr.truncated,
        durationMs: Math.round(performance.now() - this.startedAt),
      });
    }
  }

  private failure(code: CommandErrorCode): CommandError {
    const limit = code === 'COMMAND_TIMEOUT' ? `（${this.options.timeoutMs}ms）` : '';
    return new CommandError(code, `${say(FAILURES[code])}${limit}`);
  }
}

/** With the reason that the server gives. */
export function notRun(said: string): CommandError {
  const reason = said.trim();
  return new CommandError(
    'COMMAND_NOT_RUN',
    [say('SSH_COMMAND_NOT_RUN'), ...(reason ? [reason] : [])].join('：'),
  );
}

/** Of what comes before the mark, the last so many characters say why there is none. */
const MAX_BEFORE_CHARS = 1000;

/** What a command prints, from its mark on: start files of a login may print something first. */
class Output {
  text = '';
  truncated = false;
  hasBegun = false;
  before = '';
  private readonly decoder = new StringDecoder('utf8');

  constructor(
    private readonly mark: string,
    private readonly maxChars: number,
    private readonly onLimit: () => void,
  ) {}

  /** Reads on past the limit, or the command would stand still. */
  read(stream: Readable): void {
    stream.on('data', (block: Buffer) => {
      const text = this.decoder.write(block);
      if (this.hasBegun) this.add(text);
      else this.findMark(this.before + text);
    });
  }

  private findMark(text: string): void {
    const line = `${this.mark}\n`;
    const at = text.indexOf(line);
    this.hasBegun = at >= 0;
    if (this.hasBegun) this.add(text.slice(at + line.length));
    else this.before = text.slice(-MAX_BEFORE_CHARS);
  }

  private add(text: string): void {
    const room = this.maxChars - this.text.length;
    this.text += text.slice(0, room);
    if (text.length <= room) return;
    this.truncated = true;
    this.onLimit();
  }
}
