import { setTimeout as wait } from 'node:timers/promises';
import { CodedError } from '../common/errors';
import { say } from '../common/say';
import { NO_ANSWER } from '../types/service_result';

/** After so long without a way to the server, whoever has asked something hears that there is no answer. */
export const PATIENCE_MS = 24_000;
/** Between two logins, since a network takes a moment to come back, too. */
const PAUSE_MS = 2000;
/** Where no person waits, a pause takes this share of the time that the search has taken so far. */
const PAUSE_SHARE = 0.1;
/** It never gets longer than this, so that an upload goes on soon after hours without the server. */
const LONGEST_PAUSE_MS = 30_000;

/** The login of a session that outlives its lines. */
interface LastingLogin {
  /** The session's line carries nothing any more, and the session goes on. */
  isLineMissing(): boolean;
  /** Tries once, and goes over to the new line. */
  logIn(): Promise<void>;
  /** Hears of each try that has brought no line, and whether a person waits for one. False ends the search. */
  mayTryAgain(failure: unknown, isAwaited: boolean): boolean;
  /** Hears that the search is over, and has found none. */
  gaveUp?(): void;
}

/**
 * Looks for the next line of a session once the last one carries nothing any more. However many ask for it, there is one
 * search. A login that hangs is left to itself: it may only wait for a disk of the server.
 */
export class NextLine {
  private search: Promise<void> | undefined;
  private lastFailure: unknown;
  private waiting = 0;

  constructor(private readonly login: LastingLogin) {}

  /** Undefined while nobody is looking. */
  get running(): Promise<void> | undefined {
    return this.search;
  }

  /** For what goes on by itself: done once there is a line, however long that takes. Fails when the search is over. */
  find(): Promise<void> {
    this.search ??= this.look().finally(() => {
      this.search = undefined;
    });
    return this.search;
  }

  /** For a person, who waits no longer than that, while the search goes on. Fails as the last login did. */
  async findSoon(patienceMs = PATIENCE_MS): Promise<void> {
    this.waiting += 1;
    let limit: NodeJS.Timeout | undefined;
    const late = new Promise<never>((_, reject) => {
      const giveUp = () => reject(this.lastFailure ?? new CodedError(say('SERVER_SILENT'), NO_ANSWER));
      limit = setTimeout(giveUp, patienceMs).unref();
    });
    try {
      await Promise.race([this.find(), late]);
    } finally {
      clearTimeout(limit);
      this.waiting -= 1;
    }
  }

  private async look(): Promise<void> {
    const { login } = this;
    const begun = performance.now();
    this.lastFailure = undefined;
    while (login.isLineMissing()) {
      const failure = await login.logIn().catch((error) => error);
      if (!login.isLineMissing()) return;
      this.lastFailure = failure;
      if (!login.mayTryAgain(failure, this.waiting > 0)) {
        login.gaveUp?.();
        throw failure;
      }
      await this.pause(performance.now() - begun);
    }
  }

  private async pause(searchedMs: number): Promise<void> {
    const end = performance.now() + Math.min(LONGEST_PAUSE_MS, searchedMs * PAUSE_SHARE);
    do await wait(PAUSE_MS, undefined, { ref: false });
    while (this.waiting === 0 && this.login.isLineMissing() && performance.now() < end);
  }
}
