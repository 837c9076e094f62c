import { setTimeout as wait } from 'node:timers/promises';

/** After so long without a way to the server, whoever has asked something hears that there is no answer. */
export const PATIENCE_MS = 24_000;
/** A network takes a moment to come back, too. */
const BETWEEN_LOGINS_MS = 2000;

/** The login of a session that outlives its lines. */
interface LastingLogin {
  /** The session's line carries nothing any more, and the session goes on. */
  isLineMissing(): boolean;
  /** Tries once, and goes over to the new line. */
  logIn(): Promise<void>;
  /** Hears of each try that has brought no line. False where another one makes no sense. */
  mayTryAgain(failure: unknown): boolean;
  /** Hears that there is none. */
  gaveUp?(): void;
}

/**
 * Looks for the next line of a session once the last one has fallen silent. However many ask for it, there is one search,
 * which goes on as long as somebody waits. A login that hangs is left to itself: it may only need a disk on the server.
 */
export class NextLine {
  private search: Promise<void> | undefined;
  private waiting = 0;

  constructor(private readonly login: LastingLogin) {}

  /** Undefined while nobody is looking. */
  get running(): Promise<void> | undefined {
    return this.search;
  }

  /** True once there is a line again, and false when there is none in time. Fails as the last login did. */
  async find(patienceMs = PATIENCE_MS): Promise<boolean> {
    this.search ??= this.look().finally(() => {
      this.search = undefined;
    });
    this.waiting += 1;
    let limit: NodeJS.Timeout | undefined;
    const late = new Promise<boolean>((resolve) => {
      limit = setTimeout(() => resolve(false), patienceMs).unref();
    });
    try {
      return await Promise.race([this.search.then(() => true), late]);
    } finally {
      clearTimeout(limit);
      this.waiting -= 1;
    }
  }

  private async look(): Promise<void> {
    const { login } = this;
    while (login.isLineMissing()) {
      const failure = await login.logIn().catch((error) => error);
      if (!login.isLineMissing()) return;
      if (!login.mayTryAgain(failure) || this.waiting === 0) {
        login.gaveUp?.();
        throw failure;
      }
      await wait(BETWEEN_LOGINS_MS, undefined, { ref: false });
    }
  }
}
