import { setTimeout as wait } from 'node:timers/promises';

/** After so long without a way to the server, whoever has asked something hears that there is no answer. */
export const LONGEST_SEARCH_MS = 24_000;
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
}

/** Looks for the next line of a session once the last one has fallen silent. However many ask for it, there is one search. */
export class NextLine {
  private search: Promise<void> | undefined;

  constructor(private readonly login: LastingLogin) {}

  /** Undefined while nobody is looking. */
  get running(): Promise<void> | undefined {
    return this.search;
  }

  /** Done once there is a line again. Fails as the last login did. */
  find(longestMs = LONGEST_SEARCH_MS): Promise<void> {
    this.search ??= this.look(longestMs).finally(() => {
      this.search = undefined;
    });
    return this.search;
  }

  private async look(longestMs: number): Promise<void> {
    const { login } = this;
    const until = performance.now() + longestMs;
    while (login.isLineMissing()) {
      const failure = await login.logIn().catch((error) => error);
      if (!login.isLineMissing()) return;
      if (!login.mayTryAgain(failure) || performance.now() > until) throw failure;
      await wait(BETWEEN_LOGINS_MS, undefined, { ref: false });
    }
  }
}
