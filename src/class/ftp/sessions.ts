import { setMaxListeners } from 'node:events';
import { newId, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import type { FtpAccess } from '../../types/saved_ftp';
import { NextLine } from '../next_line';
import { onLocalIpcInvalidated } from '../page_document/caller';
import { type SessionEnd, SessionWork, type StopWork } from '../session_work';
import { ChangedCertificate, UnknownCertificate } from '../trust/certificate';
import { type FtpClient, logInToFtp, placeOfSite } from './client';
import type { FtpCommands } from './commands';
import { getFtpConnection } from './connections';
import type { LineEnd } from './control_connection';
import { FtpRefusal, GoneLine } from './refusals';
import { TransferLine, TransferLines } from './transfer_lines';

/** The server is asked for something after so long a rest: no server ends a connection sooner. */
const REST_MS = 45_000;

/** Begins the key of a connection that is open on the FTP screen; its id follows. */
export const FTP_KEY = 'ftp:';

/**
 * No later login would succeed: the server has refused this one, and would shut out a client that repeats it, or it
 * isn't the one that the person knows. A server that has no room may have some soon: it often still counts the
 * connection that was lost.
 */
const isRefused = (failure: unknown) =>
  failure instanceof UnknownCertificate ||
  failure instanceof ChangedCertificate ||
  (failure instanceof FtpRefusal && (failure.code ?? 0) >= 500);

/** The connection or connections that files are moved over. */
export interface FtpLine {
  readonly place: string;
  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T>;
}

/**
 * A session that outlives its lines: where one carries nothing any more, as after waking in another network,
 * the session logs in once more. While something is being moved, it also does so where the server has hung up.
 */
export class FtpSession implements FtpLine {
  readonly id = newId();
  /** Names the server, the login and the way that leads there, see `class/place`. */
  readonly place: string;
  /**
   * Connections for transfers, so that folders open meanwhile. Where the server allows no second connection,
   * both take turns.
   */
  private readonly transferLines: TransferLines;
  private readonly over = new AbortController();
  readonly ended = this.over.signal;
  private readonly work = new SessionWork(
    () => this.end(),
    () => this.rest(),
  );
  private closing: Promise<void> | undefined;
  private isClosing = false;
  private beat: NodeJS.Timeout | undefined;
  private readonly nextLine = new NextLine({
    isLineMissing: () => this.client.hasEnded,
    logIn: () => this.logInAgain(),
    mayTryAgain: (failure, isAwaited) =>
      this.isOpen && !this.isLost && !isRefused(failure) && (isAwaited || this.work.isRunning),
    gaveUp: () => this.lose(),
  });
  /** The server can't be reached any more. */
  private isLost = false;

  constructor(
    private client: FtpClient,
    private readonly access: FtpAccess,
    readonly connectionKey: string,
    /** Called with the reason when the server can't be reached any more. */
    private readonly onLost: (end: LineEnd) => void,
  ) {
    // No limit for listeners, since every transfer waits for the session's end.
    setMaxListeners(0, this.ended);
    this.place = client.place;
    this.follow(client);
    this.transferLines = new TransferLines({
      own: () => this.client,
      untilReached: () => this.untilReached(),
      logIn: () => this.logInBeside(),
      onRefused: () => {
        // If the session is lost, too, all waiting transfers end now, so that none of them has to try for
        // itself.
        if (this.isLost) void this.work.stop('lost');
      },
    });
  }

  get home(): Promise<string> {
    return this.client.home;
  }

  async inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    const { client } = this;
    try {
      return await client.inTurn(work);
    } catch (error) {
      if (!(error instanceof GoneLine) || this.isLost || !this.isOpen) throw error;
      await this.findLine(client);
      return this.inTurn(work);
    }
  }

  /**
   * A line for work that only reads: where the connection is lost meanwhile and the session goes on, the work is done
   * once more over the next one.
   */
  get forReading(): FtpLine {
    const inTurn: FtpLine['inTurn'] = async (work) => {
      const { client } = this;
      try {
        return await this.inTurn(work);
      } catch (error) {
        if (!client.hasEnded || this.isLost || !this.isOpen) throw error;
        return this.inTurn(work);
      }
    };
    return { place: this.place, inTurn };
  }

  /** Another connection is needed before the server answers anything. */
  get isSilent(): boolean {
    return this.client.hasEnded && !this.isLost;
  }

  /** Finds out whether the session's connection still carries anything. */
  isThere(): Promise<boolean> {
    return this.client.isThere();
  }

  /**
   * Waits until there is a way to the server again, for work that goes on by itself. Fails when the session
   * is over.
   */
  async untilReached(): Promise<void> {
    while (this.client.hasEnded) {
      if (this.isLost) throw new Refusal(say('FTP_CLOSED'));
      await this.nextLine.find();
    }
  }

  /** Gives the line for one attempt at a transfer. */
  newTransferLine(): TransferLine {
    return new TransferLine(this.place, this.transferLines);
  }

  get isOpen(): boolean {
    return !this.isClosing && !this.ended.aborted;
  }

  tidy(tidyUp: (line: FtpLine) => Promise<void>): Promise<void> {
    return tidyUp(this);
  }

  /**
   * Keeps the session open until the work is done, which the caller tells by calling the function that this
   * gives.
   */
  startWork(stop?: StopWork): () => void {
    // Servers end a connection that rests, and the person needs this one to stop the transfer.
    this.beat ??= setInterval(() => {
      this.inTurn((commands) => commands.send('NOOP')).catch(() => {});
    }, REST_MS).unref();
    return this.work.start(stop);
  }

  /** Ends the session once everything that is being moved has come to its end. */
  abandon(): void {
    this.work.abandon();
  }

  /** Ends the session. What is being moved is given up in a way that leaves nothing half done. */
  close(why: SessionEnd): Promise<void> {
    this.isClosing = true;
    this.closing ??= this.stopWork(why).then(() => this.end());
    return this.closing;
  }

  private async stopWork(why: SessionEnd): Promise<void> {
    await this.work.stop(why);
    await this.work.untilIdle();
  }

  /** Nothing is being moved any more. */
  private rest(): void {
    this.transferLines.rest();
    clearInterval(this.beat);
    this.beat = undefined;
  }

  private end(): void {
    this.over.abort(new Refusal(say('FTP_CLOSED')));
    this.client.close();
  }

  private follow(client: FtpClient): void {
    client.onEnd = () => {
      if (client !== this.client) return;
      // Those who wait for the next connection hear why there is none.
      if (client.isSilent || this.work.isRunning) this.findLine(client).catch(() => {});
      // A connection that was ended while it rested is replaced at the next click, and not before.
      else if (!client.isDismissed) this.lose();
    };
  }

  private lose(): void {
    this.isLost = true;
    this.onLost(this.client.lineEnd);
  }

  private async findLine(lost: FtpClient): Promise<void> {
    if (lost === this.client) await this.nextLine.findSoon();
  }

  private async logInAgain(): Promise<void> {
    if (!this.isOpen || this.isLost) throw new Refusal(say('FTP_CLOSED'));
    const client = await this.logInBeside();
    this.transferLines.tryAgain();
    this.client = client;
    this.follow(client);
  }

  private async logInBeside(): Promise<FtpClient> {
    // The saved proxy may be another one by now.
    if (placeOfSite(this.access) !== this.place) throw new Refusal(say('FTP_CLOSED'));
    return logInToFtp(this.access, this.over.signal);
  }
}

/** The open sessions, from their login to their end. */
class FtpSessions {
  private readonly sessions = new Map<string, FtpSession>();
  /** Counts the page's documents: when a login that began for an earlier one succeeds, nobody wants it. */
  private document = 0;

  /** `savedId` is the id of the connection on the screen, whether it is saved or not. */
  async open(access: FtpAccess, savedId: string = newId()): Promise<string> {
    const { document } = this;
    const client = await logInToFtp(access);
    const session = new FtpSession(client, access, FTP_KEY + savedId, ({ status, message }) => {
      // If the session was closed here, the page knows already.
      if (!this.sessions.delete(session.id)) return;
      if (session.isOpen) sendToPage('ftp', { ftpId: session.id, status, message });
      session.abandon();
    });
    if (document !== this.document) {
      client.close();
      throw new Refusal(say('CONNECTION_CANCELED'));
    }
    this.sessions.set(session.id, session);
    return session.id;
  }

  all(): FtpSession[] {
    return [...this.sessions.values()];
  }

  find(id: string): FtpSession | undefined {
    return this.sessions.get(id);
  }

  get(id: string): FtpSession {
    const session = this.find(id);
    if (!session) throw new Refusal(say('FTP_NOT_CONNECTED'));
    return session;
  }

  close(id: string): void {
    const session = this.get(id);
    this.sessions.delete(id);
    void session.close('closed');
  }

  /** The page has gone, so nobody knows the ids of these sessions any more. */
  abandonAll(): void {
    for (const session of this.takeAll()) session.abandon();
  }

  async closeAll(): Promise<void> {
    await Promise.all(this.takeAll().map((session) => session.close('quit')));
  }

  private takeAll(): FtpSession[] {
    this.document += 1;
    const all = [...this.sessions.values()];
    this.sessions.clear();
    return all;
  }
}

export const ftpSessions = lazy(() => {
  const sessions = new FtpSessions();
  onLocalIpcInvalidated(() => sessions.abandonAll());
  onQuit('FTP sessions', () => sessions.closeAll());
  return sessions;
});

export const openSavedFtp = (id: string) => ftpSessions().open(getFtpConnection(id), id);
