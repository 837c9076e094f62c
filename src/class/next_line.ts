import { setTimeout as wait } from 'node:timers/promises';
import { CodedError } from '../common/errors';
import { say } from '../common/say';
import { NO_ANSWER } from '../types/service_result';

/**
 * If there is no connection to the server for this long, people who wait for an answer are told that there is
 * none.
 */
export const PATIENCE_MS = 24_000;
/** The pause between two logins, since a network takes a moment to come back. */
const PAUSE_MS = 2000;
/** While no person waits, the pause is this share of the time that the search has taken so far. */
const PAUSE_SHARE = 0.1;
/** The longest pause, so that an upload goes on soon after the server was away for hours. */
const LONGEST_PAUSE_MS = 30_000;

/** How a session that outlives its connections logs in again. */
interface LastingLogin {
  /** Whether the session's connection is dead while the session goes on. */
  isLineMissing(): boolean;
  /** Tries to log in once, and moves the session to the new connection. */
  logIn(): Promise<void>;
  /** Called after each failed try; `isAwaited` says whether a person is waiting. False ends the search. */
  mayTryAgain(failure: unknown, isAwaited: boolean): boolean;
  /** Called when the search has ended without a connection. */
  gaveUp?(): void;
}

/**
 * Finds the next connection of a session when the last one is dead. All callers share one search. A login
 * that hangs isn't canceled, since it may only be waiting for a disk of the server.
 */
export class NextLine {
  private search: Promise<void> | undefined;
  private lastFailure: unknown;
  private waiting = 0;

  constructor(private readonly login: LastingLogin) {}

  /** The running search; undefined if there is none. */
  get running(): Promise<void> | undefined {
    return this.search;
  }

  /**
   * For work that goes on by itself: settles once there is a connection, however long that takes. Rejects
   * when the search is over.
   */
  find(): Promise<void> {
    this.search ??= this.look().finally(() => {
      this.search = undefined;
    });
    return this.search;
  }

  /**
   * For people, who only wait for `patienceMs` while the search goes on. Then rejects with the error of the
   * last login.
   */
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
