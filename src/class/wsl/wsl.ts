import { annotateLocalTerminalError, type LocalTerminalDiagnosticContext } from '../../local/diagnostics';
import { localErrorLog } from '../../local/error_log';
import { LocalError } from '../../local/local_error';
import type { LocalWslDiscovery, LocalWslFailureCode } from '../../types/local_wsl';
import type { ProcessOutput } from '../process/run_process';
import { resolveWindowsPowerShellLocation } from '../windows_powershell';
import { checkLauncher, type LauncherDependencies, sysnativeLauncher, systemLauncher } from './launcher';
import { decodeOutput, parseNames, parseVerbose, queryFailureCode } from './listing';
import { type QueryDependencies, runQuery } from './query';

/**
 * Far more than a list of 256 distributions takes. If the launcher prints more, it isn't listing
 * distributions.
 */
const OUTPUT_LIMIT = 256 * 1024;

/** Lets tests replace the machine. */
export interface LocalWslDependencies extends LauncherDependencies, QueryDependencies {
  platform?: string;
  /** The processor for which this process is built. */
  arch?: string;
  systemRoot?: string;
}

/** The error behind each "unavailable" result. It isn't part of the result, since that may reach the page. */
const failures = new WeakMap<LocalWslDiscovery, Error>();

/**
 * Finds the distributions that Windows can run now, without starting any. Every failure is a result; only the
 * signal's reason is thrown.
 */
export async function discoverLocalWsl(
  signal: AbortSignal,
  dependencies: LocalWslDependencies = {},
): Promise<LocalWslDiscovery> {
  signal.throwIfAborted();
  const { platform = process.platform } = dependencies;
  if (platform !== 'win32') return { status: 'unsupported' };
  const search = new WslSearch(signal, dependencies);
  try {
    return await search.run();
  } catch (error) {
    signal.throwIfAborted();
    return unavailable(error, search);
  }
}

/**
 * The error behind an "unavailable" result, for the error log. It is known only for the very object that
 * `discoverLocalWsl` has given.
 */
export function getLocalWslFailure(discovery: LocalWslDiscovery): Error | undefined {
  return failures.get(discovery);
}

function unavailable(thrown: unknown, { executable, context }: WslSearch): LocalWslDiscovery {
  const code = failureCode(thrown);
  const error = thrown instanceof Error ? thrown : new LocalError(code);
  annotateLocalTerminalError(error, context);
  const operation = '检测 WSL';
  localErrorLog.write({ operation, code, shell: 'wsl', summary: 'WSL 发行版查询未完成', error });
  const discovery: LocalWslDiscovery = { status: 'unavailable', executable, code };
  failures.set(discovery, error);
  return discovery;
}

function failureCode(error: unknown): LocalWslFailureCode {
  const code = error instanceof LocalError ? error.code : undefined;
  switch (code) {
    case 'LOCAL_WSL_NOT_INSTALLED':
    case 'LOCAL_WSL_QUERY_TIMEOUT':
    case 'LOCAL_WSL_OUTPUT_LIMIT':
    case 'LOCAL_WSL_LAUNCHER_INVALID':
      return code;
    default:
      return 'LOCAL_WSL_QUERY_FAILED';
  }
}

/** A single search, which notes how far it has come. */
class WslSearch {
  /** Null until the launcher has passed its last check. */
  executable: string | null = null;
  /** The facts for the error log if the search fails from here on. */
  context: LocalTerminalDiagnosticContext = {};
  private readonly arch: string;
  /** The number of bytes that the queries may still print. */
  private bytesLeft = OUTPUT_LIMIT;

  constructor(
    private readonly signal: AbortSignal,
    private readonly dependencies: LocalWslDependencies,
  ) {
    this.arch = dependencies.arch ?? process.arch;
  }

  async run(): Promise<LocalWslDiscovery> {
    this.enter('wsl-launcher-check');
    const { systemRoot = process.env.SystemRoot ?? process.env.WINDIR } = this.dependencies;
    const root = resolveWindowsPowerShellLocation(systemRoot)?.systemRoot;
    if (root === undefined || !['x64', 'arm64', 'ia32'].includes(this.arch))
      throw new LocalError('LOCAL_WSL_LAUNCHER_INVALID');
    const executable = await this.findLauncher(root);
    const names = await this.listNames(executable, root);
    if (names.length === 0) return ready(executable, [], 'unavailable');
    // Checked again, since the file may have been replaced meanwhile.
    await this.check(executable, root);
    return this.listDetails(executable, root, names);
  }

  private async findLauncher(root: string): Promise<string> {
    if (this.arch !== 'ia32') return this.check(systemLauncher(root), root);
    try {
      return await this.check(sysnativeLauncher(root), root);
    } catch (error) {
      if (failureCode(error) !== 'LOCAL_WSL_NOT_INSTALLED') throw error;
      // A 32-bit Windows has only one system folder, without an alias.
      return this.check(systemLauncher(root), root);
    }
  }

  private async check(launcher: string, root: string): Promise<string> {
    this.enter('wsl-launcher-check');
    this.executable = null;
    await checkLauncher(launcher, root, this.arch, this.signal, this.dependencies);
    this.executable = launcher;
    return launcher;
  }

  private async listNames(launcher: string, root: string): Promise<string[]> {
    const { result, stdout, stderr } = await this.ask(launcher, '--quiet', root);
    if (result.code !== 0) throw new LocalError(queryFailureCode(result, stdout, stderr));
    requireSilence(stderr);
    return parseNames(stdout);
  }

  private async listDetails(launcher: string, root: string, names: string[]): Promise<LocalWslDiscovery> {
    const { result, stdout, stderr } = await this.ask(launcher, '--verbose', root);
    if (result.code === 0) {
      requireSilence(stderr);
      return ready(launcher, parseVerbose(stdout, names), 'available');
    }
    const code = queryFailureCode(result, stdout, stderr);
    if (result.code === null || code === 'LOCAL_WSL_NOT_INSTALLED') throw new LocalError(code);
    // Old launchers can only give the plain list of names.
    const distributions = names.map((name) => ({ name, version: null, isDefault: null }));
    return ready(launcher, distributions, 'unavailable');
  }

  private async ask(
    launcher: string,
    mode: '--quiet' | '--verbose',
    root: string,
  ): Promise<{ result: ProcessOutput; stdout: string; stderr: string }> {
    this.enter(mode === '--quiet' ? 'wsl-list-quiet' : 'wsl-list-verbose');
    const result = await runQuery(launcher, mode, root, this.signal, this.dependencies, this.bytesLeft);
    this.bytesLeft -= result.stdout.length + result.stderr.length;
    this.context = result.diagnostics;
    return { result, stdout: decodeOutput(result.stdout), stderr: decodeOutput(result.stderr) };
  }

  private enter(stage: string): void {
    this.context = { stage, shell: 'wsl' };
  }
}

function requireSilence(stderr: string): void {
  if (stderr.trim() !== '') throw new LocalError('LOCAL_WSL_QUERY_FAILED');
}

type Ready = Extract<LocalWslDiscovery, { status: 'ready' }>;

function ready(
  executable: string,
  distributions: Ready['distributions'],
  versionInfo: Ready['versionInfo'],
): Ready {
  return { status: 'ready', executable, distributions, versionInfo, launchSupported: true };
}
