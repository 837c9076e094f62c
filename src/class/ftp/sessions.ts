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
import { type FtpClient, logInToFtp, placeOfSite } from './client';
import type { FtpCommands } from './commands';
import { getFtpConnection } from './connections';
import type { LineEnd } from './control_connection';
import { FtpRefusal, GoneLine } from './refusals';
import { TransferLine, TransferLines } from './transfer_lines';

/** No server ends a connection sooner. */
const REST_MS = 45_000;

/** Of a connection that is open on the FTP screen; its id follows. */
export const FTP_KEY = 'ftp:';

/**
 * The server has said no to the login, and shuts out whoever tries that again and again. One that has no room may have some
 * soon: it often still counts the connection that was lost.
 */
const isRefused = (failure: unknown) => failure instanceof FtpRefusal && (failure.code ?? 0) >= 500;

/** What files are moved over. */
export interface FtpLine {
  readonly place: string;
  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T>;
}

/** It outlives its lines: where one carries nothing any more, as after waking in another network, it logs in once more. */
export class FtpSession implements FtpLine {
  readonly id = newId();
  /** Which server and login this is, and the way that leads there. */
  readonly place: string;
  /** For transfers, so that folders open meanwhile. Where the server allows no second connection, they take turns. */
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
  /** Nobody reaches the server any more. */
  private isLost = false;

  constructor(
    private client: FtpClient,
    private readonly access: FtpAccess,
    readonly connectionKey: string,
    /** Hears why nobody reaches the server any more. */
    private readonly onLost: (end: LineEnd) => void,
  ) {
    // Every transfer waits for the session's end.
    setMaxListeners(0, this.ended);
    this.place = client.place;
    this.follow(client);
    this.transferLines = new TransferLines({
      own: () => this.client,
      untilReached: () => this.untilReached(),
      logIn: () => this.logInBeside(),
      onRefused: () => {
        // Of many that wait nobody needs to try for himself.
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
      if (!(error instanceof GoneLine) || this.isLost) throw error;
      await this.findLine(client);
      return this.inTurn(work);
    }
  }

  /** For what only reads: where the line falls silent under it, it is asked once more over the next one. */
  get forReading(): FtpLine {
    const inTurn: FtpLine['inTurn'] = async (work) => {
      const { client } = this;
      try {
        return await this.inTurn(work);
      } catch (error) {
        if (!client.isSilent || !this.isOpen) throw error;
        return this.inTurn(work);
      }
    };
    return { place: this.place, inTurn };
  }

  get isSilent(): boolean {
    return this.client.isSilent && !this.isLost;
  }

  /** Finds out whether its line still carries anything. */
  isThere(): Promise<boolean> {
    return this.client.isThere();
  }

  /** For what goes on by itself: done once there is a way to the server again. Fails when the session is over. */
  async untilReached(): Promise<void> {
    while (this.client.hasEnded) {
      if (this.isLost) throw new Refusal(say('FTP_CLOSED'));
      await this.nextLine.find();
    }
  }

  /** For each attempt at a transfer. */
  newTransferLine(): TransferLine {
    return new TransferLine(this.place, this.transferLines);
  }

  get isOpen(): boolean {
    return !this.isClosing && !this.ended.aborted;
  }

  tidy(tidyUp: (line: FtpLine) => Promise<void>): Promise<void> {
    return tidyUp(this);
  }

  /** Keeps the session open until the work is done, which the function that it gives back says. */
  startWork(stop?: StopWork): () => void {
    // Servers end a connection that rests, and this one is what the person can stop the transfer by.
    this.beat ??= setInterval(() => {
      this.inTurn((commands) => commands.send('NOOP')).catch(() => {});
    }, REST_MS).unref();
    return this.work.start(stop);
  }

  /** Lets what is being moved get to its end. */
  abandon(): void {
    this.work.abandon();
  }

  /** Gives up what is being moved, in a way that leaves nothing half done. */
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
      // Whoever waits for it hears why it has found none.
      if (client.isSilent) this.findLine(client).catch(() => {});
      // After a rest the next click logs in anew, and nothing before it.
      else if (!client.isDismissed || this.work.isRunning) this.lose();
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
    // Its proxy may be another one by now.
    if (placeOfSite(this.access) !== this.place) throw new Refusal(say('FTP_CLOSED'));
    return logInToFtp(this.access, this.over.signal);
  }
}

/** The open sessions, from their login to their end. */
class FtpSessions {
  private readonly sessions = new Map<string, FtpSession>();
  /** Counts the page's documents; a login that began for an earlier one is for nobody. */
  private document = 0;

  /** `savedId` is that of the connection on the screen, whether it is saved or not. */
  async open(access: FtpAccess, savedId: string = newId()): Promise<string> {
    const { document } = this;
    const client = await logInToFtp(access);
    const session = new FtpSession(client, access, FTP_KEY + savedId, ({ status, message }) => {
      // Who closed it here knows already.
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

  /** Nobody knows their ids any more: the page is gone. */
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
