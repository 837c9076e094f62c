import { win32 } from 'node:path';
import { anySignal } from '../../../../common/any_signal';
import type { LocalPlatform } from '../../../../types/local_profile';
import { resolveWindowsPowerShellLocation } from '../../../windows_powershell';
import { redactAgentText } from '../../policy/redaction';
import { type NativeProcessResult, type NativeRunner, UnfinishedNativeRun } from '../commands/native_run';
import { runLocalNativeProcess } from '../commands/native_runner';
import { powerShellArguments } from '../commands/powershell';
import type { ProcessEnvironment } from '../commands/process_environment';
import { BoundNode } from '../files/bound_node';
import { CallPlaces, type LocalAgentCall, requireCall } from './calls';
import { validateLocalAgentCommand, type WorkspaceCommand } from './command_request';
import { LocalAgentError, type LocalAgentErrorCode } from './errors';
import type { LocalAgentWorkspaces } from './workspaces';

const MAX_ACTIVE = 2;

const CODES = {
  failed: 'LOCAL_AGENT_COMMAND_FAILED',
  timed_out: 'LOCAL_OPERATION_TIMEOUT',
  cancelled: 'LOCAL_OPERATION_CANCELED',
  unknown: 'LOCAL_OPERATION_OUTCOME_UNKNOWN',
} as const satisfies Record<string, LocalAgentErrorCode>;

export interface CommandResult {
  status: 'completed' | keyof typeof CODES;
  code?: LocalAgentErrorCode;
  cwd: string;
  /** This and the next three are absent when the command never began. */
  exitCode?: number | null;
  stdout?: string;
  stderr?: string;
  truncated?: boolean;
}

/**
 * Runs single commands that begin in the authorised folder, with the person's rights but none of their
 * environment variables.
 */
export class LocalAgentCommands {
  private readonly places = new CallPlaces(MAX_ACTIVE);

  constructor(
    private readonly workspaces: LocalAgentWorkspaces,
    private readonly runner: NativeRunner = runLocalNativeProcess,
  ) {}

  async execute(
    id: string,
    call: LocalAgentCall,
    input: WorkspaceCommand,
    signal: AbortSignal,
  ): Promise<CommandResult> {
    requireCall(call);
    const request = validateLocalAgentCommand({ ...input });
    const root = this.workspaces.requireRoot(id);
    const { cwd } = request;
    using until = anySignal(signal, this.workspaces.signal(id));
    try {
      await this.workspaces.requireWithin(root, cwd, until);
      await this.workspaces.lookAtRoot(root, until);
      return await this.places.hold(() => this.run(id, request, until));
    } catch (error) {
      if (until.aborted) return { status: 'cancelled', code: CODES.cancelled, cwd };
      throw error;
    }
  }

  private async run(
    id: string,
    { command, cwd, timeoutMs, maxOutputChars }: ReturnType<typeof validateLocalAgentCommand>,
    signal: AbortSignal,
  ): Promise<CommandResult> {
    const { platform } = this.workspaces;
    const folder = await BoundNode.look(cwd, signal);
    if (!folder.present.isDirectory()) throw new LocalAgentError('LOCAL_FILE_UNSUPPORTED');
    const assertCurrent = () => {
      this.workspaces.requireRoot(id);
      folder.assertCurrent();
    };
    const printed = new PrintedText(maxOutputChars);
    const onOutput = printed.add.bind(printed);
    const options = { cwd, signal, assertCurrent, timeoutMs, maxOutputChars, onOutput };
    const run = await this.runner({ ...shellOf(platform, command, cwd), ...options }).catch((error) => {
      if (error instanceof UnfinishedNativeRun) return null;
      throw error;
    });
    const status = statusOf(run, platform);
    return {
      status,
      ...(status !== 'completed' && { code: CODES[status] }),
      ...{ cwd, exitCode: run?.exitCode ?? null },
      ...{ stdout: redactAgentText(printed.stdout), stderr: redactAgentText(printed.stderr) },
      truncated: printed.truncated || run?.truncated === true,
    };
  }
}

/** Exit code with which the command runner of earlier versions said that it had lost hold of a command. */
const LOST = 125;

function statusOf(run: NativeProcessResult | null, platform: LocalPlatform): CommandResult['status'] {
  return !run || (platform !== 'win32' && run.exitCode === LOST) ? 'unknown' : run.status;
}

/**
 * When a signal kills the inner shell, the outer one exits with 128 plus the signal's number, and prints
 * nothing about it.
 */
const TELLING_SIGNALS = 'exec 3>&2 2>/dev/null; (exec /bin/sh -c "$0" 2>&3 3>&-); exit $?';

function shellOf(platform: LocalPlatform, command: string, cwd: string) {
  if (platform === 'win32') return powerShellOf(command, cwd);
  const environment: ProcessEnvironment = {
    PATH: '/usr/bin:/bin',
    HOME: cwd,
    LANG: 'C.UTF-8',
    LC_ALL: 'C.UTF-8',
  };
  return { executable: '/bin/sh', args: ['-c', TELLING_SIGNALS, command], environment };
}

/** Untested: this has never run on Windows. */
function powerShellOf(command: string, cwd: string) {
  const location = resolveWindowsPowerShellLocation(process.env.SystemRoot ?? process.env.WINDIR);
  if (!location) throw new LocalAgentError('LOCAL_FILE_UNSUPPORTED');
  const { systemRoot, executablePath: executable } = location;
  const environment: ProcessEnvironment = {
    SystemRoot: systemRoot,
    WINDIR: systemRoot,
    PATH: win32.join(systemRoot, 'System32'),
    USERPROFILE: cwd,
    TEMP: cwd,
    TMP: cwd,
  };
  const script = `$ErrorActionPreference = 'Stop'
& {
${command}
}
if (-not $?) { exit 1 }
exit $LASTEXITCODE`;
  return { executable, args: powerShellArguments(script), environment };
}

/**
 * Collects both outputs of a command. `room` is the number of characters that the two may still take
 * together.
 */
class PrintedText {
  stdout = '';
  stderr = '';
  truncated = false;

  constructor(private room: number) {}

  /** Throws when there is no more room, which ends the command. */
  add(stream: 'stdout' | 'stderr', text: string): void {
    const kept = text.slice(0, this.room).toWellFormed();
    this[stream] += kept;
    this.room -= kept.length;
    this.truncated ||= kept.length < text.length;
    if (this.truncated) throw new LocalAgentError('LOCAL_RESOURCE_LIMIT');
  }
}
