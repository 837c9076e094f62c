import { setTimeout } from 'node:timers/promises';
import type { ListedProcess } from '../../native/command/messages';
import type { PosixPlatform } from './posix_processes';
import { captureLocalPosixSession, type OwnedProcesses, terminateLocalPosixSession } from './posix_session';

/**
 * The pause between attempts to end what is left. A process that refuses belongs to another user, and looking
 * at all processes more often wouldn't change that.
 */
const RETRY_MS = 30_000;

/**
 * The session of a helper process that runs a command, used when the command has to be ended from outside.
 */
export class CommandSession {
  private session: string | null = null;
  private owned: OwnedProcesses = new Map();

  constructor(
    /** The process id of the helper. */
    private readonly pid: number,
    private readonly platform: PosixPlatform,
  ) {}

  /**
   * Takes over the helper's own list of processes. On Linux it is complete, since no process can leave the
   * helper.
   */
  know(processes: readonly ListedProcess[]): void {
    this.owned = new Map(processes);
  }

  /**
   * Looks at the processes of the system. A process that was seen once is found again even after its parent
   * has ended.
   */
  async look(): Promise<void> {
    this.session = await captureLocalPosixSession(this.pid, this.platform, this.owned, this.session);
  }

  /** Ends all processes, the helper last. Throws if one is left. */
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

  /** Tries again until no process is left, however long that takes. */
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
