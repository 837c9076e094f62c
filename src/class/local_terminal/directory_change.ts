import { anySignal } from '../../common/any_signal';
import { untilAborted } from '../../common/until_aborted';
import { LocalError } from '../../local/local_error';
import type { LocalErrorCode } from '../../types/local_error_code';
import type { TerminalClock } from './clock';

const TIMEOUT_MS = 5000;

/**
 * Types one command that takes the shell to another folder. Looking at the folder takes time. If anything
 * happens to the terminal meanwhile, the command is canceled, so that it never lands in the middle of other
 * input.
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
      // Reset before the command is typed, since any input cancels a running change, and so would this one.
      this.running = undefined;
    }
    write(command);
  }

  /** Cancels the running change, if there is one. */
  cancel(code: LocalErrorCode): void {
    this.running?.abort(new LocalError(code));
  }
}
