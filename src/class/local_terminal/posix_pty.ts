import { localTerminalErrorLog } from '../local_terminal_error_log';
import { createLocalProcessCwdReader } from './cwd';
import { createMacLocalProcessCwdReader } from './cwd_mac';
import { LibraryPty, type LibraryTerminal } from './library_pty';
import type { PosixPlatform } from './posix_processes';
import { type OwnedProcesses, terminateLocalPosixSession, UnreachableProcessesError } from './posix_session';

/** A terminal on Linux or macOS. The library's own way to end it reaches the shell alone. */
export class PosixPty extends LibraryPty {
  readonly readCwd: () => Promise<string | null>;
  /** False once the shell is on its way out; its folder is of no use then. */
  private alive = true;
  private forced = false;
  private readonly owned: OwnedProcesses = new Map();

  constructor(
    terminal: LibraryTerminal,
    private readonly platform: PosixPlatform,
  ) {
    super(terminal);
    const createReader = platform === 'darwin' ? createMacLocalProcessCwdReader : createLocalProcessCwdReader;
    this.readCwd = createReader(terminal.pid, () => this.alive);
  }

  kill(force: boolean): void {
    this.alive = false;
    // An attempt under way asks for this ahead of each signal.
    this.forced ||= force;
    if (!this.closing) void this.endAll();
  }

  protected onLibraryExit(): void {
    this.alive = false;
  }

  private async endAll(): Promise<void> {
    const { pid } = this.terminal;
    this.closing = true;
    this.cleanupFailed = false;
    try {
      // The library makes the shell the leader of a session of its own, so the name of that is known,
      // also when the shell has just gone.
      await terminateLocalPosixSession(
        pid,
        this.platform,
        () => this.forced,
        String(pid),
        () => undefined,
        this.owned,
      );
    } catch (error) {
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
    if (this.exited) return;
    this.terminal.destroy();
    this.exited = { exitCode: null, signal: null };
  }
}
