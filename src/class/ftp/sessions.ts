import { setMaxListeners } from 'node:events';
import { newId, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import type { FtpAccess } from '../../types/saved_ftp';
import { onLocalIpcInvalidated } from '../page_document/caller';
import type { ConnectionEnd } from '../transfer/connection';
import { type FtpClient, logInToFtp, placeOfSite } from './client';
import type { FtpCommands } from './commands';
import { getFtpConnection } from './connections';

/** No server ends a connection sooner. */
const REST_MS = 45_000;

/** Of a connection that is open on the FTP screen; its id follows. */
export const FTP_KEY = 'ftp:';

interface Work {
  stop?: ((why: ConnectionEnd) => Promise<unknown>) | undefined;
}

/** What files are moved over. */
export interface FtpLine {
  readonly place: string;
  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T>;
}

export class FtpSession implements FtpLine {
  readonly id = newId();
  /** For transfers, so that folders open meanwhile. Where the server allows no second connection, they take turns. */
  readonly transferLine: FtpLine;
  /** What something was moved over last. */
  private movesOver: FtpClient | undefined;
  private second: Promise<FtpClient> | undefined;
  private readonly over = new AbortController();
  readonly ended = this.over.signal;
  private readonly work = new Set<Work>();
  private closing: Promise<void> | undefined;
  private isClosing = false;
  private isAbandoned = false;
  private beat: NodeJS.Timeout | undefined;
  private sayIdle = () => {};

  constructor(
    private readonly client: FtpClient,
    private readonly access: FtpAccess,
    readonly connectionKey: string,
  ) {
    // Every transfer waits for the session's end.
    setMaxListeners(0, this.ended);
    this.transferLine = {
      place: client.place,
      inTurn: async (work) => {
        this.second ??= this.openSecond();
        this.movesOver = await this.second;
        return this.movesOver.inTurn(work);
      },
    };
  }

  /** Which server and login this is, and the way that leads there. */
  get place(): string {
    return this.client.place;
  }

  get home(): Promise<string> {
    return this.client.home;
  }

  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    return this.client.inTurn(work);
  }

  /** That over which something is being moved. */
  get isLineLost(): boolean {
    return this.movesOver?.hasEnded ?? false;
  }

  /** What was lost before says nothing about what is moved next. */
  forgetLoss(): void {
    this.movesOver = undefined;
  }

  get isOpen(): boolean {
    return !this.isClosing && !this.ended.aborted;
  }

  tidy(tidyUp: (client: FtpClient) => Promise<void>): Promise<void> {
    return tidyUp(this.client);
  }

  /** Keeps the session open until the work is done, which the function that it gives back says. */
  startWork(stop?: Work['stop']): () => void {
    const work = { stop };
    this.work.add(work);
    // Servers end a connection that rests, and this one is what the person can stop the transfer by.
    this.beat ??= setInterval(() => {
      this.inTurn((commands) => commands.send('NOOP')).catch(() => {});
    }, REST_MS).unref();
    return () => {
      if (!this.work.delete(work) || this.work.size > 0) return;
      clearInterval(this.beat);
      this.beat = undefined;
      this.sayIdle();
      if (this.isAbandoned) this.end();
    };
  }

  /** Lets what is being moved get to its end. */
  abandon(): void {
    this.isAbandoned = true;
    if (this.work.size === 0) this.end();
  }

  /** Gives up what is being moved, in a way that leaves nothing half done. */
  close(why: ConnectionEnd): Promise<void> {
    this.isClosing = true;
    this.closing ??= this.stopWork(why).then(() => this.end());
    return this.closing;
  }

  private async stopWork(why: ConnectionEnd): Promise<void> {
    if (this.work.size === 0) return;
    const idle = new Promise<void>((resolve) => {
      this.sayIdle = resolve;
    });
    await Promise.allSettled([...this.work].map(({ stop }) => stop?.(why)));
    await idle;
  }

  private end(): void {
    this.over.abort(new Refusal(say('FTP_CLOSED')));
    this.client.close();
  }

  private async openSecond(): Promise<FtpClient> {
    try {
      // Its proxy may be another one by now.
      if (placeOfSite(this.access) !== this.place) return this.client;
      const client = await logInToFtp(this.access, this.over.signal);
      client.onEnd = () => {
        this.second = undefined;
      };
      return client;
    } catch {
      // What really is wrong, the first connection meets as well. Of many that wait nobody needs to try for himself.
      if (this.client.hasEnded) for (const { stop } of this.work) stop?.('lost').catch(() => {});
      return this.client;
    }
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
    const session = new FtpSession(client, access, FTP_KEY + savedId);
    if (document !== this.document) {
      client.close();
      throw new Refusal(say('CONNECTION_CANCELED'));
    }
    this.sessions.set(session.id, session);
    client.onEnd = ({ status, message }) => {
      // Who closed it here knows already.
      if (!this.sessions.delete(session.id)) return;
      if (session.isOpen) sendToPage('ftp', { ftpId: session.id, status, message });
      session.abandon();
    };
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
