import { setTimeout } from 'node:timers/promises';
import type { ListedProcess } from '../../native/command/messages';
import type { PosixPlatform } from './posix_processes';
import { captureLocalPosixSession, type OwnedProcesses, terminateLocalPosixSession } from './posix_session';

/** What refuses to end belongs to another user: each look at all processes would find that again. */
const RETRY_MS = 30_000;

/** The session of a helper process that runs a command, for whoever has to end it from outside. */
export class CommandSession {
  private session: string | null = null;
  private owned: OwnedProcesses = new Map();

  constructor(
    /** Of the helper. */
    private readonly pid: number,
    private readonly platform: PosixPlatform,
  ) {}

  /** Takes the helper's own word for all that there is: on Linux nothing can leave it. */
  know(processes: readonly ListedProcess[]): void {
    this.owned = new Map(processes);
  }

  /** Looks for itself. What it has seen once, it finds again also without its parent. */
  async look(): Promise<void> {
    this.session = await captureLocalPosixSession(this.pid, this.platform, this.owned, this.session);
  }

  /** Ends all of it, the helper last. Fails when something is left. */
  end(): Promise<void> {
    const remember = (session: string) => {
      this.session = session;
    };
    return terminateLocalPosixSession(
      this.pid,
      this.platform,
      () => true,
      this.session,
      remember,
      this.owned,
    );
  }

  /** Settles when nothing is left, however long that takes. */
  async endInTime(): Promise<void> {
    for (;;) {
      const isOver = await this.end().then(
        () => true,
        () => false,
      );
      if (isOver) return;
      await setTimeout(RETRY_MS, undefined, { ref: false });
    }
  }
}
