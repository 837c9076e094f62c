import { type ConptyDisposer, localConptyDisposer } from './conpty_disposal';
import type { ConptyLibrary, ConptyTerminal } from './conpty_library';
import { requireConptyParts } from './conpty_parts';
import { GuardedPty } from './guarded_pty';
import { buildLocalTerminalPtyArguments } from './pty_arguments';
import type { LocalTerminalLaunch } from './types';

export function startWindowsPty(
  library: ConptyLibrary,
  launch: LocalTerminalLaunch,
  rows: number,
  cols: number,
): WindowsPty {
  const terminal = library.spawn(launch.executable, buildLocalTerminalPtyArguments(launch), {
    name: 'xterm-256color',
    cols,
    rows,
    cwd: launch.hostDirectory,
    env: inOrder(launch.environment),
    useConpty: true,
    // The console that comes with Windows doesn't always end the programs in a distribution.
    useConptyDll: true,
  });
  try {
    return new WindowsPty(terminal);
  } catch (error) {
    terminal.kill();
    throw error;
  }
}

/** Windows wants the variables of an environment in alphabetical order, whatever their case. */
function inOrder(environment: Record<string, string>): Record<string, string> {
  const entries = Object.entries(environment).map(([name, value]) => ({
    name,
    value,
    key: name.toUpperCase(),
  }));
  entries.sort((one, other) => (one.key < other.key ? -1 : 1));
  return Object.fromEntries(entries.map(({ name, value }) => [name, value]));
}

/**
 * A terminal on Windows, which is ended by closing its console. Processes are never ended by their numbers,
 * which may belong to others by then.
 */
class WindowsPty extends GuardedPty {
  private readonly dispose: ConptyDisposer;
  private readonly exitCode: () => number | null;

  constructor(protected readonly terminal: ConptyTerminal) {
    super();
    this.dispose = localConptyDisposer(terminal);
    this.exitCode = requireConptyParts(terminal).exitCode;
    terminal.onData((text) => this.publishData(text));
    terminal.on('error', (error) => this.publishError(error));
    // This event may only mean that the pipe has closed. And if the program has ended, its console is still
    // there.
    terminal.onExit(() => void this.close(false));
  }

  /**
   * The library refuses a new size once the program has ended, though other programs may still print on its
   * console.
   */
  override resize(cols: number, rows: number): void {
    if (this.exitCode() === null) super.resize(cols, rows);
  }

  kill(_force: boolean, discardOutput = false): void {
    void this.close(discardOutput);
  }

  private async close(discardOutput: boolean): Promise<void> {
    if (this.closing) {
      // A listener may close again as soon as it hears of a failure. The failed attempt is over then, and
      // can't be joined.
      if (discardOutput && !this.cleanupFailed) void this.dispose(true);
      return;
    }
    this.closing = true;
    this.cleanupFailed = false;
    try {
      this.exited = { exitCode: await this.dispose(discardOutput), signal: null, outputRead: false };
    } catch (error) {
      this.cleanupFailed = true;
      this.publishError(error);
    }
    this.closing = false;
    this.publishExit();
  }
}
