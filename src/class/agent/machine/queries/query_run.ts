import { folderKey, type HostPlatform, isSearchableFolder, pathsOf } from '../../../../local/host';
import { resolveWindowsPowerShellLocation } from '../../../windows_powershell';
import { LocalAgentContextError } from '../../policy/local_errors';
import type { NativeProcessResult, NativeRunner } from '../commands/native_run';
import { powerShellArguments } from '../commands/powershell';
import type { ProcessEnvironment } from '../commands/process_environment';
import type { ProgramLookup } from '../commands/program_lookup';
import { MAX_OUTPUT_BYTES } from './output';

const LISTING = { timeoutMs: 5000, maxBytes: MAX_OUTPUT_BYTES };
const DENIED = /permission denied|operation not permitted|access is denied|0x80070005|0x80041003/i;

export interface QuerySurroundings {
  platform: HostPlatform;
  cwd: string;
  signal: AbortSignal;
  buildEnvironment: () => ProcessEnvironment;
  resolveExecutable: ProgramLookup;
  run: NativeRunner;
  /** Throws once the session may no longer be used. Never waits, and looks at no disk. */
  assertSession: () => void;
  /** Checks the session and its folder. When this fails, nothing that was read before is reported. */
  check: () => Promise<void>;
  /** Follows a run, and notes when nobody knows whether its program is still there. */
  follow: <T>(run: Promise<T>) => Promise<T>;
}

/** Finds and runs the programs that one query needs. */
export class QueryRun {
  readonly platform: HostPlatform;
  private built: ProcessEnvironment | undefined;

  constructor(private readonly around: QuerySurroundings) {
    this.platform = around.platform;
  }

  /**
   * Finds one of the person's programs. Null when it lies in the folder that the agent works in, which may be
   * anybody's.
   */
  async find(names: readonly string[]): Promise<string | null> {
    const program = await this.lookUp(names, this.environment);
    const { cwd } = this.around;
    const isHere =
      program !== null && this.keyOf(pathsOf(this.platform).dirname(program)) === this.keyOf(cwd);
    return isHere ? null : program;
  }

  /**
   * The list that a program of the system prints. `isEmpty` recognises the failure with which the program
   * says that there is nothing to list.
   */
  async list(
    { name, path }: { name: string; path: string },
    args: readonly string[],
    isEmpty: (result: NativeProcessResult) => boolean = () => false,
  ): Promise<string> {
    const program = await this.lookUp([name], { ...this.environment, PATH: path });
    if (program === null) throw unavailable();
    const result = await this.run(program, args, LISTING);
    if (isEmpty(result)) return '';
    const { status, exitCode, stdout, stderr } = result;
    if (status === 'completed' && exitCode === 0 && stderr.trim() === '') return stdout;
    throw DENIED.test(stderr) ? new LocalAgentContextError('LOCAL_AGENT_PERMISSION_DENIED') : unavailable();
  }

  async listByScript(script: string): Promise<string> {
    const location = resolveWindowsPowerShellLocation(this.environment.SystemRoot);
    if (!location) throw unavailable();
    const path = pathsOf('windows').dirname(location.executablePath);
    return this.list({ name: 'powershell', path }, powerShellArguments(script));
  }

  async run(
    executable: string,
    args: readonly string[],
    { timeoutMs, maxBytes }: { timeoutMs: number; maxBytes: number },
  ): Promise<NativeProcessResult> {
    const { cwd, signal, assertSession, check, run, follow } = this.around;
    const environment = this.environment;
    const result = await follow(
      run({
        executable,
        args,
        cwd,
        environment,
        signal,
        assertCurrent: assertSession,
        timeoutMs,
        maxOutputChars: maxBytes,
        maxOutputBytes: maxBytes,
        strictUtf8: true,
      }),
    );
    await check();
    if (result.status === 'cancelled') throw new LocalAgentContextError('LOCAL_AGENT_CANCELLED');
    if (result.status === 'timed_out') throw new LocalAgentContextError('LOCAL_AGENT_TIMED_OUT');
    if (result.truncated) throw new LocalAgentContextError('LOCAL_AGENT_LIMIT_EXCEEDED');
    if (result.outputInvalid) throw unavailable();
    return result;
  }

  private async lookUp(names: readonly string[], environment: ProcessEnvironment): Promise<string | null> {
    const { resolveExecutable, assertSession, check, signal, platform } = this.around;
    const program = await resolveExecutable(names, environment, assertSession, { signal, platform });
    await check();
    return program;
  }

  /**
   * The variables for these programs. The language is fixed, because their output can only be read in one.
   */
  private get environment(): ProcessEnvironment {
    if (this.built) return this.built;
    const environment = this.around.buildEnvironment();
    const { delimiter } = pathsOf(this.platform);
    const folders = (environment.PATH ?? '')
      .split(delimiter)
      .filter(
        (folder) =>
          isSearchableFolder(folder, this.platform) && this.keyOf(folder) !== this.keyOf(this.around.cwd),
      );
    this.built = { ...environment, LC_ALL: 'C', LANG: 'C', PATH: folders.join(delimiter) };
    return this.built;
  }

  private keyOf(folder: string): string {
    return folderKey(folder, this.platform);
  }
}

const unavailable = () => new LocalAgentContextError('LOCAL_AGENT_CAPABILITY_UNAVAILABLE');
