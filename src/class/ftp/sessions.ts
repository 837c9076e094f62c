import { newId, sendToPage } from '../../common/common';
import { Refusal } from '../../common/errors';
import { lazy } from '../../common/lazy';
import { onQuit } from '../../common/quit';
import { say } from '../../common/say';
import { FTP_CANCELED } from '../../types/ftp_session';
import type { FtpAccess } from '../../types/saved_ftp';
import { onLocalIpcInvalidated } from '../page_document/caller';
import { type FtpClient, logInToFtp, placeOfSite } from './client';
import type { FtpCommands } from './commands';
import { getFtpConnection } from './connections';

/** No server ends a connection sooner. */
const REST_MS = 45_000;

export type Direction = 'upload' | 'download';

interface Transfer {
  direction: Direction;
  control: AbortController;
  ended: Promise<void>;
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
  private second: Promise<FtpClient> | undefined;
  private readonly over = new AbortController();
  /** Minutes by which the server's listings run ahead of UTC; unknown until a file has told. */
  listingOffset: number | undefined;
  private readonly transfers = new Set<Transfer>();

  constructor(
    private readonly client: FtpClient,
    private readonly access: FtpAccess,
  ) {
    this.transferLine = {
      place: client.place,
      inTurn: async (work) => {
        this.second ??= this.openSecond();
        return (await this.second).inTurn(work);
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

  /** Runs a transfer that `cancel` can end. */
  async transfer(direction: Direction, run: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const control = new AbortController();
    const transfer = { direction, control, ended: run(control.signal) };
    this.transfers.add(transfer);
    // Servers end a connection that rests, and this one is what the person can stop the transfer by.
    const beat = setInterval(() => {
      this.inTurn((commands) => commands.send('NOOP')).catch(() => {});
    }, REST_MS).unref();
    try {
      await transfer.ended;
    } finally {
      clearInterval(beat);
      this.transfers.delete(transfer);
    }
  }

  cancel(direction: Direction): void {
    for (const transfer of this.transfers) {
      if (transfer.direction === direction) transfer.control.abort(new Refusal(FTP_CANCELED));
    }
  }

  /** Lets what is being moved get to its end. */
  async closeWhenDone(): Promise<void> {
    await Promise.allSettled([...this.transfers].map(({ ended }) => ended));
    this.over.abort(new Refusal(say('FTP_CLOSED')));
    this.client.close();
  }

  /** Gives up what is being moved, in a way that leaves nothing half done. */
  close(): Promise<void> {
    for (const { control } of this.transfers) control.abort(new Refusal(say('FTP_CLOSED')));
    return this.closeWhenDone();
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
      // What really is wrong, the first connection meets as well.
      return this.client;
    }
  }
}

/** The open sessions, from their login to their end. */
class FtpSessions {
  private readonly sessions = new Map<string, FtpSession>();
  /** Counts the page's documents; a login that began for an earlier one is for nobody. */
  private document = 0;

  async open(access: FtpAccess): Promise<string> {
    const { document } = this;
    const client = await logInToFtp(access);
    const session = new FtpSession(client, access);
    if (document !== this.document) {
      client.close();
      throw new Refusal(say('CONNECTION_CANCELED'));
    }
    this.sessions.set(session.id, session);
    client.onEnd = ({ status, message }) => {
      // Who closed it here knows already.
      if (!this.sessions.delete(session.id)) return;
      sendToPage('ftp', { ftpId: session.id, status, message });
      void session.closeWhenDone();
    };
    return session.id;
  }

  get(id: string): FtpSession {
    const session = this.sessions.get(id);
    if (!session) throw new Refusal(say('FTP_NOT_CONNECTED'));
    return session;
  }

  close(id: string): void {
    const session = this.get(id);
    this.sessions.delete(id);
    void session.close();
  }

  /** Nobody knows their ids any more: the page is gone. */
  abandonAll(): void {
    for (const session of this.takeAll()) void session.closeWhenDone();
  }

  async closeAll(): Promise<void> {
    await Promise.all(this.takeAll().map((session) => session.close()));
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

export const openSavedFtp = (id: string) => ftpSessions().open(getFtpConnection(id));
