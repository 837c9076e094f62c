import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { shortLine } from '../../common/short_line';
import type { PlainTextCode, TextCode } from '../../rules/texts';
import type { ServerClient } from './connection';

/** Failures of commands that the server hasn't brought to an end of their own. */
export const FAILURES = {
  /** Nothing has been done: this login may run no commands, or has as many as the server allows. */
  COMMAND_NOT_RUN: 'SSH_COMMAND_NOT_RUN',
  /** The command was killed, with everything that it had started. So it was after the next two. */
  COMMAND_STOPPED: 'SSH_COMMAND_CANCELED',
  COMMAND_TIMEOUT: 'SSH_COMMAND_TIMEOUT',
  COMMAND_OUTPUT_LIMIT: 'SSH_COMMAND_OUTPUT_LIMIT',
  /**
   * Nobody has confirmed that the command ended, or how: it may have done all of its work, and may still run.
   */
  COMMAND_UNKNOWN: 'SSH_COMMAND_UNKNOWN',
} as const satisfies Record<string, TextCode>;

export type CommandErrorCode = keyof typeof FAILURES;

/** A command whose end nobody has heard of. */
export interface LeftCommand {
  /** Names the shell that runs the command, to ask the server whether it still works. */
  shell: string;
  asRoot: boolean;
  /** False for a command that would leave damage if it were ended in the middle. */
  mayEnd: boolean;
}

export class CommandError extends CodedError<CommandErrorCode> {
  /** The command that may still be at work, where the server has told it. */
  left?: LeftCommand;

  constructor(code: CommandErrorCode, message = say(FAILURES[code])) {
    super(message, code);
    if (code === 'COMMAND_STOPPED') this.name = 'AbortError';
  }
}

/**
 * A command that was killed gets so long to end. The wait for a command that is never killed ends after the
 * same time.
 */
export const KILL_LIMIT_MS = 1500;

/**
 * Tells whether a command wasn't run, because this login may run none, or not now. Nothing has been done
 * then.
 */
export const isNotRun = (error: unknown): boolean =>
  error instanceof CommandError && error.code === 'COMMAND_NOT_RUN';

export interface CommandOptions {
  /** The text that the command reads as its input; empty without it. */
  input?: string;
  /** The time from the request to the end. Without it a command takes as long as it takes. */
  timeoutMs?: number;
  /** The limit for each of the two outputs. */
  maxOutputChars?: number;
  /** A command that prints more is killed, in place of having its outputs cut. */
  endsAtOutputLimit?: boolean;
  /**
   * For a command that would leave damage in the middle: it is never killed. A stop, a time limit and a lost line only
   * end the wait for it, and then nobody knows how it ends.
   */
  runsToEnd?: boolean;
  /**
   * Keeps the beginning and the end of an output that is too long, and says how many lines are missing
   * between them.
   */
  keepsEnds?: boolean;
  /** Runs the command with `sudo`, which fails where it would have to ask for a password. */
  asRoot?: boolean;
}

export interface CommandLimits extends CommandOptions {
  /** Kills the command. */
  signal?: AbortSignal | undefined;
}

export interface CommandResult {
  stdout: string;
  stderr: string;
  /** Null when a signal ended the command. */
  exitCode: number | null;
  /** The signal that ended the command, as the server names it ("TERM"), or the empty text. */
  signal: string;
  /** Some output went beyond the limit and is missing. */
  truncated: boolean;
  durationMs: number;
}

/** What a command has printed since the last result, and whether it still runs. */
export interface CommandNews extends CommandResult {
  isRunning: boolean;
  /** Set while the command runs, so that it can be found again should the connection be lost. */
  left?: LeftCommand;
}

/**
 * Runs a command on a server, and gives its result or fails only once it has ended. Processes that the
 * command has left in the background go on after its end, but are killed with it. The command is read by
 * `sh`, whatever the login's own shell is. A path or another text goes into it through `shellWord`.
 */
export async function runCommand(
  client: ServerClient,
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

/**
 * Like `runCommand`, for a command that may take long: after the time limit it goes on, also when the
 * connection is lost, and `waitForCommand` waits for more. Only the signal kills it, while somebody waits.
 */
export async function beginCommand(
  client: ServerClient,
  id: string,
  command: string,
  { signal, ...options }: CommandLimits,
): Promise<CommandNews> {
  if (signal?.aborted) throw new CommandError('COMMAND_STOPPED');
  await client.call('beginCommand', [id, command, options]);
  return waitForCommand(client, id, options.timeoutMs ?? 0, signal);
}

export async function waitForCommand(
  client: ServerClient,
  id: string,
  limitMs: number,
  signal?: AbortSignal,
): Promise<CommandNews> {
  try {
    return await client.call('waitForCommand', [id, limitMs], signal && { signal });
  } catch (error) {
    throw toCommandError(error);
  }
}

function toCommandError(error: unknown): CommandError {
  const { code, message, left } = error as Partial<CommandError>;
  if (!code || !(code in FAILURES)) return new CommandError('COMMAND_UNKNOWN');
  return Object.assign(new CommandError(code, message), left && { left });
}

/**
 * Runs a script that would leave damage in the middle, such as one that writes into an existing file: once
 * begun it comes to its end, whatever becomes of the connection, and a stop soon ends the wait for it. Gives
 * the exit code; what the script prints goes nowhere.
 */
export async function runToEnd(client: ServerClient, script: string, signal?: AbortSignal): Promise<number> {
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

/** The command ran, and ended with an error. */
export class CommandFailure extends Refusal {}

/** How the error messages of a server's programs end, and what that means. */
const COMPLAINTS: [ending: RegExp, text: PlainTextCode, isOfDisk?: 'of the whole disk'][] = [
  [/Permission denied|Operation not permitted/, 'NO_PERMISSION'],
  [/No space left on device|Disk quota exceeded/, 'DISK_FULL', 'of the whole disk'],
  [/Read-only file system/, 'READ_ONLY_DISK', 'of the whole disk'],
  [/No such file or directory/, 'NO_SUCH_FILE'],
];

/** So many lines of an error message are shown: there may be one for each file of a folder. */
const TOLD_COMPLAINTS = 3;

/**
 * Says in plain words what an error message means. Where the message names the file that is to blame, it is
 * shown as well.
 */
function explained(complaints: string): string {
  const [, text, isOfDisk] = COMPLAINTS.find(([ending]) => ending.test(complaints)) ?? [];
  if (text && isOfDisk) return say(text);
  const lines = complaints.trim().split('\n').map(shortLine);
  const subject = lines.slice(0, TOLD_COMPLAINTS).join('\n') + (lines.length > TOLD_COMPLAINTS ? '\n…' : '');
  return text ? say('REASON_ABOUT', { reason: say(text), subject }) : subject;
}

/** Gives what a command printed, or fails with its error message. For a command that does one thing. */
export function outputOf({ stdout, stderr, exitCode }: CommandResult): string {
  if (exitCode !== 0) throw new CommandFailure(explained(stderr) || `Command exited with code ${exitCode}`);
  return stdout.trim();
}
