import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { Client, ClientChannel } from 'ssh2';
import { bytesOfText } from '../../../common/byte_names';
import { say } from '../../../common/say';
import {
  CommandError,
  type CommandErrorCode,
  type CommandOptions,
  type CommandResult,
  FAILURES,
  KILL_LIMIT_MS,
} from '../command';
import { guardedScript, lastingScript } from './guarded_script';

/** What a shell gives for a command that was killed, where the server starts one around ours. */
const KILLED = 137;

/** What `runCommand` does in the thread that holds the connection. */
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
