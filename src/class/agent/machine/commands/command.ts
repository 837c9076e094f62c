/*
 * Turns a request for a shell command into an operation that can be checked, approved and then
 * started at most once. `prepareCommand` does what all shells have in common, while a
 * `CommandShell` supplies the folder, the run and the places; `prepareNativeCommand` fills that in
 * for this machine. Executing checks the folder again, claims a place, runs the command and shapes
 * the outcome into a result. The place is given back only when nothing of the command is known to
 * remain, which may be long after the call has answered.
 */
import { say } from '../../../../common/say';
import type { LocalAgentContextCode } from '../../../../rules/local_agent_codes';
import type { AgentToolResult } from '../../../../types/agent_tool_result';
import type { LocalExecutionSnapshot } from '../../../../types/local_agent_session';
import { FROM_DESCRIPTOR } from '../../../server/hidden_command';
import { contextError, LocalAgentContextError, localAgentContextErrorCode } from '../../policy/local_errors';
import { requireOwnTarget, withCode } from '../calls/call_checks';
import type { LocalNativeCallContext } from '../calls/call_context';
import type { PreparedNativeOperation } from '../calls/prepared_operation';
import { type Fields, invalidInput, readFields, requireInteger } from '../calls/request';
import { type NativeDirectory, type PrepareDirectory, prepareNativeDirectory } from '../calls/working_folder';
import { type CommandAtWork, type CommandRun, LastingCommand } from './lasting_command';
import {
  type NativeProcessResult,
  type NativeRunner,
  type NativeRunOptions,
  UnfinishedNativeRun,
} from './native_run';
import { runLocalNativeProcess } from './native_runner';
import { powerShellArguments } from './powershell';
import { buildNativeProcessEnvironment } from './process_environment';
import { ProcessPlaces } from './process_places';

export const MAX_COMMAND_LENGTH = 8192;
export const MAX_REASON_LENGTH = 500;
/**
 * In milliseconds. Both ends are allowed, and `usual` stands in for a limit that is absent or
 * null.
 */
const TIMEOUT_MS = { least: 1000, usual: 30_000, most: 120_000 };
const OUTPUT_CHARS = { least: 1024, usual: 65_536, most: 262_144 };
/** A command can be anything, and each may use all of the machine. */
const MAX_ACTIVE_COMMANDS = 2;

/**
 * Shared by all calls that bring no host of their own, whichever run they belong to; places made
 * anew for each call would limit nothing.
 */
const sharedPlaces = new ProcessPlaces(MAX_ACTIVE_COMMANDS);

interface NativeCommandHost {
  run: NativeRunner;
  places: ProcessPlaces;
}

/** Prepares a command for the session's shell. */
export function prepareNativeCommand(
  context: LocalNativeCallContext,
  request: unknown,
  { run, places }: NativeCommandHost = { run: runLocalNativeProcess, places: sharedPlaces },
): Promise<PreparedNativeOperation> {
  return prepareCommand(context, request, {
    places,
    prepareDirectory: prepareNativeDirectory,
    prepareRun({ command, cwd, timeoutMs, maxOutputChars }) {
      const { executable, environment: shell } = context;
      const { args, script } = nativeCommandArguments(shell.shellFamily, command);
      const environment = buildNativeProcessEnvironment(context);
      const started = { executable, args, script, cwd, environment, maxOutputChars };
      return ({ signal, assertCurrent }) => {
        // The call's own signal goes to `waitFor`, and the runner gets what `LastingCommand`
        // passes as `caller`. So the time limit can end the wait while the command goes on.
        const start: CommandRun = (caller) => run({ ...caller, assertCurrent, ...started });
        return new LastingCommand(context.runId, start, maxOutputChars).waitFor(timeoutMs, signal);
      };
    },
    // Has the fields of a finished run, with nothing in them to report. Unlike `statusOfFailure`,
    // it gives `failed` for LOCAL_AGENT_TIMED_OUT.
    describeFailure: (code) => ({
      status: code === 'LOCAL_AGENT_CANCELLED' ? 'cancelled' : 'failed',
      ...{ code, exitCode: null, durationMs: 0, truncated: false },
    }),
  });
}

/** A command with its folder and all defaults. */
interface ShellCommand {
  command: string;
  cwd: string;
  cwdIdentity: string;
  timeoutMs: number;
  maxOutputChars: number;
}

/** Runs commands, on this machine or in a distribution. */
interface CommandShell {
  places: ProcessPlaces;
  prepareDirectory: PrepareDirectory;
  /**
   * Gives the function that runs the command, and starts nothing yet. The run settles as a `NativeRunner`
   * does.
   */
  prepareRun(command: ShellCommand): (caller: CommandCaller) => Promise<NativeProcessResult | CommandAtWork>;
  /** The result data of a command that failed without any output. */
  describeFailure(code: LocalAgentContextCode): Record<string, unknown>;
}

export type CommandCaller = Pick<NativeRunOptions, 'signal' | 'assertCurrent'>;

/** Preparing a command starts nothing, so it can be repeated or abandoned. */
export async function prepareCommand(
  context: LocalNativeCallContext,
  request: unknown,
  shell: CommandShell,
): Promise<PreparedNativeOperation> {
  context.assertCurrent();
  const { snapshot } = context;
  const { targetRef, cwd: askedCwd, cwdIdentity: known, ...asked } = readCommand(request);
  requireOwnTarget(targetRef, snapshot);
  const directory = await shell.prepareDirectory(context, { cwd: askedCwd, cwdIdentity: known });
  const { cwd, cwdIdentity, assertCurrent, reach } = directory;
  // `missingCapability` plays no part in the run, but has to stay among the arguments:
  // `readCommand` requires it when they are prepared again.
  const command = { cwd, cwdIdentity, ...asked };
  return {
    arguments: { targetRef: { ...snapshot.target }, ...command },
    assertCurrent,
    reach,
    ...executeOnce(command, directory, shell),
  };
}

/**
 * The arguments that start the shell. Except on Windows, other people can see these, so the shell reads the
 * command itself as `script`.
 */
export function nativeCommandArguments(
  shellFamily: LocalExecutionSnapshot['shellFamily'],
  command: string,
): Pick<NativeRunOptions, 'args' | 'script'> {
  switch (shellFamily) {
    case 'bash':
      // The options keep bash from reading startup files, as `-f` does for those of the person in
      // zsh.
      return { args: ['--noprofile', '--norc', '-c', FROM_DESCRIPTOR], script: command };
    case 'zsh':
      return { args: ['-f', '-c', FROM_DESCRIPTOR], script: command };
    case 'sh':
      return { args: ['-c', FROM_DESCRIPTOR], script: command };
    case 'cmd':
      // `/d` skips the AutoRun commands of the registry, and `/s` settles how `/c` treats quotes
      // around the command.
      return { args: ['/d', '/s', '/c', command] };
    case 'powershell':
      return { args: powerShellArguments(command) };
  }
}

const FIELDS = [
  'targetRef',
  'cwd',
  'cwdIdentity',
  'command',
  'missingCapability',
  'timeoutMs',
  'maxOutputChars',
];

function readCommand(request: unknown) {
  const { targetRef, cwd, cwdIdentity, command, missingCapability, timeoutMs, maxOutputChars } = readFields(
    request,
    FIELDS,
  );
  // The folder must be named here, although `NativeDirectoryRequest` has a default for it.
  if (typeof cwd !== 'string') throw invalidInput();
  return {
    ...{ targetRef, cwd, cwdIdentity },
    command: requireText(command, MAX_COMMAND_LENGTH, /\0/),
    missingCapability: requireText(missingCapability, MAX_REASON_LENGTH, /[\0\r\n]/),
    ...readLimits({ timeoutMs, maxOutputChars }),
  };
}

export const readLimits = ({ timeoutMs, maxOutputChars }: Fields) => ({
  timeoutMs: requireInteger(timeoutMs ?? TIMEOUT_MS.usual, TIMEOUT_MS.least, TIMEOUT_MS.most),
  maxOutputChars: requireInteger(maxOutputChars ?? OUTPUT_CHARS.usual, OUTPUT_CHARS.least, OUTPUT_CHARS.most),
});

/**
 * Blank text is refused, but accepted text is returned untrimmed. `refused` must not have the flag
 * `g`, with which `test` would remember its position from one call to the next.
 */
export function requireText(value: unknown, most: number, refused: RegExp): string {
  if (typeof value !== 'string' || value.trim() === '' || value.length > most || refused.test(value))
    throw invalidInput();
  return value;
}

/**
 * Keeps whether the command was started and what was left running, both shared by `execute` and
 * `left`.
 */
function executeOnce(
  command: ShellCommand,
  directory: NativeDirectory,
  shell: CommandShell,
): Pick<PreparedNativeOperation, 'execute' | 'left'> {
  let isUsed = false;
  let left: LastingCommand | undefined;
  const execute = async (signal: AbortSignal) => {
    // Does nothing until a place is claimed, so the handler below can call it after any failure.
    let release = () => {};
    let isEntered = false;
    try {
      await directory.reach(signal);
      directory.assertCurrent();
      // Nothing is awaited from here until `isUsed` is set, so two simultaneous calls can't both
      // start the command. A refusal in between, for lack of a place or by a stop, leaves the
      // operation usable.
      if (isUsed) throw contextError('LOCAL_AGENT_REQUEST_CONFLICT');
      release = shell.places.claim();
      if (signal.aborted) throw contextError('LOCAL_AGENT_CANCELLED');
      isUsed = true;
      const run = shell.prepareRun(command);
      // Set after `prepareRun`, which starts nothing: an error from there is still a plain
      // failure, with no doubt about what ran.
      isEntered = true;
      // `withCode` gives any error of the check a code, or the handler would take it for an
      // unknown outcome.
      const result = await run({ signal, assertCurrent: () => withCode(directory.assertCurrent) });
      if (result.status === 'running') {
        left = result.left;
        // The call ends now, but the command keeps its place until it is gone.
        left.whenGone(release);
      } else release();
      return resultOfRun(result, command.cwd);
    } catch (error) {
      if (error instanceof UnfinishedNativeRun) {
        void error.gone.then(release);
        throw error;
      }
      // A run fails with a code of ours only when nothing of it is at work any more.
      if (isEntered && !(error instanceof LocalAgentContextError))
        throw contextError('LOCAL_AGENT_RESULT_UNKNOWN');
      // An unknown outcome has thrown already and keeps its place, as its command may still be at
      // work.
      release();
      const code = localAgentContextErrorCode(error);
      return { ok: false, error: code, data: shell.describeFailure(code) };
    }
  };
  // `left` is a function because there is nothing to hand over until `execute` has answered
  // `running`.
  return { execute, left: () => left };
}

export function resultOfRun(result: NativeProcessResult | CommandAtWork, cwd: string): AgentToolResult {
  if (result.status === 'running') {
    // Only the number of the command is told; the object that controls it stays out of the data.
    const { left, ...told } = result;
    const { number: running } = left;
    // Names the very call that continues: for the number 3, `local_command_wait {"running": 3}`.
    const next = say('AGENT_STILL_RUNNING', { call: `local_command_wait {"running": ${running}}` });
    return { ok: true, data: { ...told, running, next, cwd } };
  }
  const error = codeOfRun(result);
  // `error` is left out entirely on success. Truncated output alone doesn't make a result fail.
  return { ok: !error, ...(error && { error }), data: { ...result, cwd } };
}

function codeOfRun({ status }: NativeProcessResult): LocalAgentContextCode | undefined {
  if (status === 'cancelled') return 'LOCAL_AGENT_CANCELLED';
  if (status === 'timed_out') return 'LOCAL_AGENT_TIMED_OUT';
  return status === 'failed' ? 'LOCAL_AGENT_INTERNAL_ERROR' : undefined;
}
