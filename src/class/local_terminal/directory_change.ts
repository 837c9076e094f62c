import type { LocalErrorCode } from '../../types/local_error_code';
import { LocalProfileError } from '../local/checks';
import type { TerminalClock } from '../local/clock';
import type { CallerCheck } from './pty/types';

const TIMEOUT_MS = 5000;

/**
 * Types one command that takes the shell to another folder. Looking at the folder takes time; whatever
 * happens to the terminal meanwhile calls the command off, so that it never lands in the middle of it.
 */
export class DirectoryChange {
  private running = false;
  /** Fails the change under way, if there is one. */
  cancel: (code: LocalErrorCode) => void = () => {};

  constructor(private readonly clock: TerminalClock) {}

  async run(
    assertReady: CallerCheck,
    prepare: (check: CallerCheck) => Promise<string>,
    write: (command: string) => void,
  ): Promise<void> {
    assertReady();
    if (this.running) throw new LocalProfileError('LOCAL_REQUEST_CONFLICT');
    this.running = true;
    let failure: LocalErrorCode | undefined;
    const cancelled = new Promise<never>((_, reject) => {
      this.cancel = (code) => {
        failure ??= code;
        reject(new LocalProfileError(failure));
      };
    });
    const cancelTimer = this.clock.schedule(() => this.cancel('LOCAL_OPERATION_TIMEOUT'), TIMEOUT_MS);
    const check = () => {
      if (failure) throw new LocalProfileError(failure);
      assertReady();
    };
    try {
      const command = await Promise.race([prepare(check), cancelled]);
      check();
      // The command is typed like any input, which would call off its own change.
      this.cancel = () => {};
      write(command);
    } finally {
      // A preparation that still runs ends at its next step.
      failure ??= 'LOCAL_OPERATION_CANCELED';
      cancelTimer();
      this.cancel = () => {};
      this.running = false;
    }
  }
}
