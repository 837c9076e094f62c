import { anySignal } from '../../common/any_signal';
import { untilAborted } from '../../common/until_aborted';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { TerminalClock } from './clock';

const TIMEOUT_MS = 5000;

/**
 * Types one command that takes the shell to another folder. Looking at the folder takes time; whatever
 * happens to the terminal meanwhile calls the command off, so that it never lands in the middle of it.
 */
export class DirectoryChange {
  private running: AbortController | undefined;

  constructor(private readonly clock: TerminalClock) {}

  async run(
    caller: AbortSignal,
    prepare: (signal: AbortSignal) => Promise<string>,
    write: (command: string) => void,
  ): Promise<void> {
    if (this.running) throw new LocalError('LOCAL_REQUEST_CONFLICT');
    this.running = new AbortController();
    using signal = anySignal(caller, this.running.signal);
    const cancelTimer = this.clock.schedule(() => this.cancel('LOCAL_OPERATION_TIMEOUT'), TIMEOUT_MS);
    let command: string;
    try {
      command = await untilAborted(signal, prepare(signal));
      signal.throwIfAborted();
    } finally {
      cancelTimer();
      // Ahead of the command, which is typed like any input and would call off its own change.
      this.running = undefined;
    }
    write(command);
  }

  /** Fails the change under way, if there is one. */
  cancel(code: LocalErrorCode): void {
    this.running?.abort(new LocalError(code));
  }
}
