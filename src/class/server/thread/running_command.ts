import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';
import type { Client, ClientChannel } from 'ssh2';
import { bytesOfText } from '../../../common/byte_names';
import { KeptText } from '../../../common/kept_text';
import { say } from '../../../common/say';
import {
  CommandError,
  type CommandErrorCode,
  type CommandNews,
  type CommandOptions,
  type CommandResult,
  FAILURES,
  KILL_LIMIT_MS,
  type LeftCommand,
} from '../command';
import type { ThreadClientEvent } from '../messages';
import {
  ASK_LIMIT_MS,
  guardedScript,
  lastingScript,
  outlivingScript,
  STOP_LINE,
  shellFor,
} from './guarded_script';

/**
 * After the exit code the outputs may still bring something. Processes that were left in the background keep
 * them open, so they count as read once they are silent for so long.
 */
const SILENCE_MS = 400;
/** The wait for such output ends after this time, also when something writes on and on. */
const LAST_WORDS_MS = 3000;

/**
 * The exit code that a shell gives for a command that was killed, where the server starts one around ours.
 */
const KILLED = 137;

/** Runs a command in the thread that holds the connection; see `runCommand` in `../command`. */
export async function runInThread(
  client: Client,
  command: string,
  options: CommandOptions,
  stop: AbortSignal,
  tell: (event: ThreadClientEvent) => void,
): Promise<CommandResult> {
  const running = new RunningCommand(options, tell);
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

/** A command that nothing but a stop ends, see `beginCommand` in `../command`. */
export class LongCommand {
  private readonly running: RunningCommand;

  constructor(
    client: Client,
    command: string,
    options: CommandOptions,
    tell: (event: ThreadClientEvent) => void,
  ) {
    this.running = new RunningCommand(options, tell, outlivingScript);
    // A failure reaches those who call `wait`. If nobody does, it is no unhandled error.
    this.running.end.catch(() => {});
    this.running.start(client, command);
  }

  async wait(limitMs: number, stop: AbortSignal): Promise<CommandNews> {
    const kill = () => this.kill();
    stop.addEventListener('abort', kill);
    if (stop.aborted) kill();
    let timer: NodeJS.Timeout | undefined;
    const limit = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => resolve(undefined), limitMs);
    });
    try {
      const result = await Promise.race([this.running.end, limit]);
      if (result) return { ...result, isRunning: false };
      const { lasting: left } = this.running;
      return { ...this.running.soFar(), isRunning: true, ...(left && { left }) };
    } finally {
      clearTimeout(timer);
      stop.removeEventListener('abort', kill);
    }
  }

  kill(): void {
    this.running.stop('COMMAND_STOPPED');
  }

  async ended(): Promise<void> {
    await this.running.end.catch(() => {});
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
  private isTold = false;
  private exit: { code: number | null; signal: string; at: number } | undefined;
  private silence: NodeJS.Timeout | undefined;

  constructor(
    private readonly options: CommandOptions,
    private readonly tell: (event: ThreadClientEvent) => void,
    private readonly toScript: typeof outlivingScript | undefined = undefined,
  ) {
    this.end = new Promise((resolve, reject) => {
      this.succeed = resolve;
      this.fail = reject;
    });
    const { maxOutputChars = Number.POSITIVE_INFINITY, endsAtOutputLimit, keepsEnds = false } = options;
    const atLimit = () => endsAtOutputLimit && this.stop('COMMAND_OUTPUT_LIMIT');
    const newOutput = () => new Output(this.mark, new KeptText(maxOutputChars, keepsEnds), atLimit);
    this.stdout = newOutput();
    this.stderr = newOutput();
  }

  start(client: Client, command: string): void {
    const refuse = (error: Error) => this.fail(notRun(error.message));
    try {
      client.exec(shellFor(this.options.asRoot), (error, channel) => {
        if (error) refuse(error);
        else if (this.stoppedFor) channel.close();
        else this.follow(channel, command);
      });
    } catch (error) {
      refuse(error as Error);
    }
  }

  /** Stops the command, or the wait for one that must run to its end. Only the first reason counts. */
  stop(code: CommandErrorCode): void {
    if (this.stoppedFor) return;
    this.stoppedFor = code;
    const { channel } = this;
    if (!channel) {
      this.fail(this.failure(code));
      return;
    }
    const { runsToEnd } = this.options;
    const mayEnd = !runsToEnd && this.stdout.hasBegun;
    this.killLimit = setTimeout(
      () => {
        this.fail(this.failure('COMMAND_UNKNOWN'));
        // Nothing more is sent, and a script that has arrived only in part doesn't run.
        channel.close();
      },
      KILL_LIMIT_MS + (mayEnd ? ASK_LIMIT_MS : 0),
    );
    if (runsToEnd) return;
    if (this.toScript && this.stdout.hasBegun) channel.write(STOP_LINE);
    // While the login's start files hang, there is no guard yet that would notice the end of the input.
    else if (this.stdout.hasBegun) channel.end();
    else channel.signal('KILL');
  }

  private follow(channel: ClientChannel, command: string): void {
    this.channel = channel;
    this.stdout.read(channel);
    this.stderr.read(channel.stderr);
    // The close event that follows an error ends the command.
    channel.on('error', () => {});
    channel.on('data', () => this.tellBegun());
    for (const stream of [channel, channel.stderr]) stream.on('data', () => this.finishWhenSilent());
    channel.on('exit', (code?: number | null, signal?: string) => {
      this.exit = { code: code ?? null, signal: signal ?? '', at: performance.now() };
      this.finishWhenSilent();
    });
    channel.on('close', (code?: number | null, signal?: string) => this.finish(code ?? null, signal ?? ''));
    const { runsToEnd, input } = this.options;
    const toScript = this.toScript ?? (runsToEnd ? lastingScript : guardedScript);
    const script = toScript(command, this.mark, input);
    // The script may hold names of files that aren't UTF-8.
    channel.write(bytesOfText(script));
  }

  /**
   * Tells the program which shell runs a command that may outlive it, so that the command can be found again.
   */
  private tellBegun(): void {
    const { lasting } = this;
    if (this.isTold || !lasting || !(this.toScript || this.options.runsToEnd)) return;
    this.isTold = true;
    this.tell({ lasting, isOver: false });
    const tellOver = () => this.tell({ lasting, isOver: true });
    // A command whose end is unknown may still run, so it isn't reported as over.
    this.end.then(tellOver, (error: CommandError) => error.left || tellOver());
  }

  get lasting(): LeftCommand | undefined {
    const { asRoot = false, runsToEnd = false } = this.options;
    const { shell } = this.stdout;
    return /\/\d/.test(shell) ? { shell, asRoot, mayEnd: !runsToEnd } : undefined;
  }

  private finishWhenSilent(): void {
    const { exit } = this;
    if (!exit) return;
    const left = exit.at + LAST_WORDS_MS - performance.now();
    clearTimeout(this.silence);
    this.silence = setTimeout(
      () => {
        this.finish(exit.code, exit.signal);
        // Processes that go on in the background have readers on the server, which take what they print.
        if (this.toScript) this.channel?.close();
      },
      Math.min(SILENCE_MS, left),
    );
  }

  /** What the command has printed since the last call. */
  soFar(): CommandResult {
    return this.told(null, '');
  }

  private finish(exitCode: number | null, signal: string): void {
    clearTimeout(this.killLimit);
    clearTimeout(this.silence);
    const { stdout, stderr, stoppedFor } = this;
    // A command may have come to its own end while it was being stopped.
    const isKilled = signal !== '' || exitCode === KILLED || stoppedFor === 'COMMAND_OUTPUT_LIMIT';
    if (exitCode === null && !signal) this.fail(this.failure('COMMAND_UNKNOWN'));
    else if (stoppedFor && isKilled) this.fail(this.failure(stoppedFor));
    else if (!stdout.hasBegun) this.fail(notRun(stderr.before || stdout.before));
    // The library puts "SIG" before the signal's name.
    else this.succeed(this.told(exitCode, signal.replace(/^SIG/, '')));
  }

  private told(exitCode: number | null, signal: string): CommandResult {
    const [stdout, stderr] = [this.stdout.kept.take(), this.stderr.kept.take()];
    return {
      stdout: stdout.text,
      stderr: stderr.text,
      exitCode,
      signal,
      truncated: stdout.isCut || stderr.isCut,
      durationMs: Math.round(performance.now() - this.startedAt),
    };
  }

  private failure(code: CommandErrorCode): CommandError {
    const limit = code === 'COMMAND_TIMEOUT' ? `（${this.options.timeoutMs}ms）` : '';
    const error = new CommandError(code, `${say(FAILURES[code])}${limit}`);
    const { lasting } = this;
    if (code === 'COMMAND_UNKNOWN' && lasting) error.left = lasting;
    return error;
  }
}

/** The error for a command that wasn't run, with the reason that the server gives. */
export function notRun(said: string): CommandError {
  const [path, reason] = [say('SSH_COMMAND_NOT_RUN'), said.trim()];
  return new CommandError('COMMAND_NOT_RUN', reason ? say('REASON_AT', { path, reason }) : path);
}

/** So many characters before the mark are kept: when no mark comes, they say why. */
const MAX_BEFORE_CHARS = 1000;

/** What a command prints, from its mark on: start files of a login may print something first. */
class Output {
  hasBegun = false;
  before = '';
  /** The shell's id and start time, as the script has printed them. */
  shell = '';
  private readonly decoder = new StringDecoder('utf8');

  constructor(
    private readonly mark: string,
    readonly kept: KeptText,
    private readonly onLimit: () => void,
  ) {}

  /** Reads everything, also beyond the limit, or the command would stand still. */
  read(stream: Readable): void {
    stream.on('data', (block: Buffer) => {
      const text = this.decoder.write(block);
      if (this.hasBegun) this.add(text);
      else this.findMark(this.before + text);
    });
  }

  private findMark(text: string): void {
    const at = text.indexOf(this.mark);
    const end = at < 0 ? -1 : text.indexOf('\n', at);
    this.hasBegun = end >= 0;
    if (this.hasBegun) {
      this.shell = text.slice(at + this.mark.length, end).trim();
      this.add(text.slice(end + 1));
    } else this.before = text.slice(-MAX_BEFORE_CHARS);
  }

  private add(text: string): void {
    this.kept.add(text);
    if (this.kept.isCut) this.onLimit();
  }
}
