import { basename } from 'node:path';
import { readProcessStat, readWaiting } from '../../../local/proc_stat';
import { takesLinesAsText } from '../../process/shell_names';
import { isAtPrompt } from '../../process/shell_prompt';
import { createLocalProcessCwdReader } from './cwd';
import { createMacLocalProcessCwdReader } from './cwd_mac';
import { findPrograms, foregroundName } from './foreground';
import { GuardedPty } from './guarded_pty';
import type { LocalTerminalLaunch } from './types';
import { UnixTerminal } from './unix_terminal';

/** After a forced close the shell gets this long to pass the hang-up on to its jobs, before it is killed. */
const GRACE_MS = 500;

/**
 * A terminal on Linux or macOS. Closing it hangs up, as with any terminal, and it ends with its shell.
 * Programs that ignore the hang-up or have left the terminal, for example under `nohup`, are meant to go on.
 */
export class PosixPty extends GuardedPty {
  readonly readCwd: () => Promise<string | null>;
  protected readonly terminal: UnixTerminal;
  /** False once the shell is ending; its folder is of no use then. */
  private alive = true;
  private isForced = false;

  constructor(
    private readonly launch: LocalTerminalLaunch & { platform: 'linux' | 'darwin' },
    rows: number,
    cols: number,
  ) {
    super();
    this.terminal = new UnixTerminal(
      { ...launch, directory: launch.hostDirectory, rows, cols },
      {
        onData: (text) => this.publishData(text),
        onError: (error) => this.publishError(error),
        onExit: (exitCode, signal) => {
          this.alive = false;
          this.exited ??= { exitCode, signal, outputRead: true };
          this.publishExit();
        },
      },
    );
    const { pid } = this.terminal;
    const createReader =
      launch.platform === 'darwin' ? createMacLocalProcessCwdReader : createLocalProcessCwdReader;
    this.readCwd = createReader(pid, () => this.alive);
  }

  async isIdle(): Promise<boolean> {
    if ((await this.readCwd()) === null) return false;
    const modes = await this.terminal.readModes();
    const { pid } = this.terminal;
    const { name, state } = readProcessStat(pid) ?? { name: basename(this.launch.executable), state: '' };
    return isAtPrompt({ name, state, modes, ...readWaiting(pid) });
  }

  async takesLinesAsText(): Promise<boolean> {
    return takesLinesAsText(await foregroundName(this.terminal.pid, this.launch.platform));
  }

  findPrograms(): Promise<string[]> {
    return findPrograms(this.terminal.pid, this.launch.platform);
  }

  kill(force: boolean): void {
    this.alive = false;
    this.terminal.hangUp();
    if (!force || this.isForced) return;
    this.isForced = true;
    setTimeout(() => this.endShell(), GRACE_MS).unref();
  }

  private endShell(): void {
    if (this.exited) return;
    try {
      process.kill(this.terminal.pid, 'SIGKILL');
    } catch {
      // The process belongs to another user by now, so it can't be killed. Its terminal is gone, and no more
      // can be done.
      this.exited = { exitCode: null, signal: null, outputRead: false };
      this.publishExit();
    }
  }
}
