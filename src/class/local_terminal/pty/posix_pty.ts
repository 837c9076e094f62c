import { localTerminalErrorLog } from '../../local/error_log';
import {
  type OwnedProcesses,
  terminateLocalPosixSession,
  UnreachableProcessesError,
} from '../../process/posix_session';
import { createLocalProcessCwdReader } from './cwd';
import { createMacLocalProcessCwdReader } from './cwd_mac';
import { GuardedPty } from './guarded_pty';
import type { LocalTerminalLaunch } from './types';
import { UnixTerminal } from './unix_terminal';

/** A terminal on Linux or macOS, which ends with everything that its shell has started. */
export class PosixPty extends GuardedPty {
  readonly readCwd: () => Promise<string | null>;
  protected readonly terminal: UnixTerminal;
  private readonly platform: 'linux' | 'darwin';
  /** False once the shell is on its way out; its folder is of no use then. */
  private alive = true;
  private forced = false;
  private readonly owned: OwnedProcesses = new Map();

  constructor(launch: LocalTerminalLaunch & { platform: 'linux' | 'darwin' }, rows: number, cols: number) {
    super();
    this.platform = launch.platform;
    this.terminal = new UnixTerminal(
      { ...launch, directory: launch.hostDirectory, rows, cols },
      {
        onData: (text) => this.publishData(text),
        onError: (error) => this.publishError(error),
        onExit: (exitCode, signal) => {
          this.alive = false;
          this.exited = { exitCode, signal, outputRead: true };
          this.publishExit();
        },
      },
    );
    const { pid } = this.terminal;
    const createReader =
      this.platform === 'darwin' ? createMacLocalProcessCwdReader : createLocalProcessCwdReader;
    this.readCwd = createReader(pid, () => this.alive);
  }

  kill(force: boolean): void {
    this.alive = false;
    // An attempt under way asks for this ahead of each signal.
    this.forced ||= force;
    if (!this.closing) void this.endAll();
  }

  private async endAll(): Promise<void> {
    const { pid } = this.terminal;
    const { forced } = this;
    this.closing = true;
    this.cleanupFailed = false;
    try {
      // The shell leads a session of its own, so the name of that is known, also when it has just gone.
      await terminateLocalPosixSession(
        pid,
        this.platform,
        () => this.forced,
        String(pid),
        () => undefined,
        this.owned,
      );
    } catch (error) {
      // The wish to use force came when this attempt had sent its last signal.
      if (this.forced && !forced && !(error instanceof UnreachableProcessesError)) return this.endAll();
      localTerminalErrorLog.write({
        operation: '释放 POSIX 终端资源',
        code: 'LOCAL_OPERATION_TIMEOUT',
        summary: '终端所属进程清理失败',
        error,
      });
      if (error instanceof UnreachableProcessesError) this.hangUp();
      else this.cleanupFailed = true;
    }
    this.closing = false;
    this.publishExit();
  }

  /** All that can still be done about programs of another user; the terminal is over either way. */
  private hangUp(): void {
    this.terminal.close();
    this.exited ??= { exitCode: null, signal: null, outputRead: false };
  }
}
