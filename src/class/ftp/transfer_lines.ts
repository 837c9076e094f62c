import { say } from '../../common/say';
import { untilAborted } from '../../common/until_aborted';
import type { FtpClient } from './client';
import type { FtpCommands } from './commands';
import { FtpRefusal, GoneLine } from './refusals';
import type { FtpLine } from './sessions';
import { tidyServer } from './tidy_server';

/**
 * So many files move side by side, each over a connection of its own. More hardly gain anything, and many
 * servers allow a client only some five to ten connections.
 */
export const FILES_AT_ONCE = 4;
/**
 * If a file waits so long for a connection, the server is far away, and logging in once more takes no longer than two
 * or three files.
 */
const WORTH_A_LOGIN_MS = 1000;
/**
 * After so many files have waited one after the other, many more follow, and another connection is worth it to a near
 * server, too.
 */
const MANY_IN_TURN = 50;
/**
 * After so long without a transfer the last connection for transfers is closed, since no other transfer
 * follows right away.
 */
const REST_MS = 5000;
/** A transfer that has lost so many connections fails: some servers lose every one at the same place. */
const MOST_LOSSES = 3;
/** Replies that a server may give to anything just before it ends the connection. */
const LAST_WORDS = [421, 500];

interface Way {
  /** The connection of the session, over which folders are shown. */
  own(): FtpClient;
  /**
   * Waits until the session's connection can be used, however long that takes. Fails when the session is
   * over.
   */
  untilReached(): Promise<void>;
  logIn(): Promise<FtpClient>;
  /** Called when no second connection could be had. */
  onRefused(): void;
}

/** The work that wants a connection. */
interface Caller {
  /** Aborted when nobody waits for the connection any more. */
  gone: AbortSignal;
  /** Called after a wait. Fails where the connection is of no use any more. */
  check(): Promise<void>;
}

/**
 * The connections that files are moved over: one beside that of the session, and as many as a far server
 * allows while several files wait for it.
 */
export class TransferLines {
  private readonly lines = new Set<FtpClient>();
  private readonly busy = new Set<FtpClient>();
  private readonly waiting: (() => void)[] = [];
  /** How many files have waited for a connection since the last time that none did. */
  private waited = 0;
  /**
   * Whether the server allows a connection beside that of the session; undefined until one has been tried.
   */
  private first: Promise<boolean> | undefined;
  private isOpening = false;
  private isFull = false;
  private resting: NodeJS.Timeout | undefined;

  constructor(private readonly way: Way) {}

  /**
   * Gives a connection to `use`, over which nothing else is moved meanwhile. Where there is only that of the
   * session, a folder that is being opened waits for one file.
   */
  async withLine<T>(caller: Caller, use: (line: FtpClient) => Promise<T>): Promise<T> {
    const client = await this.take(caller);
    try {
      return await use(client);
    } finally {
      this.busy.delete(client);
      this.callNext();
    }
  }

  /**
   * Called when a connection was lost. Gives false where the session has ended, too. Otherwise the work can
   * go on over another connection, and what the lost one has left on the server is tidied up.
   */
  async outliveLoss(gone: AbortSignal): Promise<boolean> {
    const { own, untilReached } = this.way;
    await own().isThere();
    if (own().isSilent) await untilAborted(gone, untilReached()).catch(() => {});
    if (own().hasEnded) return false;
    await tidyServer(own());
    return true;
  }

  /** The session has logged in anew, so the server may allow more connections by now. */
  tryAgain(): void {
    this.isFull = false;
    if (this.lines.size === 0) this.first = undefined;
  }

  /** Nothing is being moved any more. The connections are closed, since others may want them. */
  rest(): void {
    for (const line of [...this.lines].slice(1)) line.close();
    clearTimeout(this.resting);
    this.resting = setTimeout(() => {
      for (const line of this.lines) line.close();
    }, REST_MS).unref();
  }

  private async take({ gone, check }: Caller): Promise<FtpClient> {
    clearTimeout(this.resting);
    for (;;) {
      this.first ??= this.openFirst();
      const isBeside = await untilAborted(gone, this.first);
      // Where the server allows no other connection, files take turns with all else on the session's own.
      if (!isBeside) await untilAborted(gone, this.way.untilReached());
      const all = isBeside ? [...this.lines] : [this.way.own()];
      const free = all.find((line) => !this.busy.has(line));
      if (free) {
        this.busy.add(free);
        return free;
      }
      if (all.length === 0) continue;
      try {
        await this.untilCalled(gone);
        await check();
      } catch (error) {
        this.callNext();
        throw error;
      }
    }
  }

  private async untilCalled(gone: AbortSignal): Promise<void> {
    this.waited = this.waiting.length === 0 ? 1 : this.waited + 1;
    if (this.waited % MANY_IN_TURN === 0) void this.openMore();
    const limit = setTimeout(() => void this.openMore(), WORTH_A_LOGIN_MS);
    let call = () => {};
    const called = new Promise<void>((go) => {
      call = go;
    });
    this.waiting.push(call);
    try {
      await untilAborted(gone, called);
    } finally {
      clearTimeout(limit);
      const at = this.waiting.indexOf(call);
      if (at >= 0) this.waiting.splice(at, 1);
    }
  }

  private callNext(): void {
    this.waiting.shift()?.();
  }

  private async openFirst(): Promise<boolean> {
    try {
      // The session's connection comes first: where the server allows only one, it has to be that.
      await this.way.untilReached();
      await this.open();
      return true;
    } catch {
      this.isFull = true;
      this.way.onRefused();
      return false;
    }
  }

  /** Opens more connections, one first: a server may shut out a client that is refused again and again. */
  private async openMore(): Promise<void> {
    if (this.isOpening) return;
    this.isOpening = true;
    const room = () => (this.isFull ? 0 : FILES_AT_ONCE - this.lines.size);
    for (let some = Math.min(1, room()); some > 0; some = Math.min(this.waiting.length, room()))
      await Promise.all(Array.from({ length: some }, () => this.openAnother()));
    this.isOpening = false;
    if (this.busy.size === 0) this.rest();
  }

  private async openAnother(): Promise<void> {
    try {
      await this.open();
      this.callNext();
    } catch {
      // The server allows no more connections.
      this.isFull = true;
    }
  }

  private async open(): Promise<void> {
    const line = await this.way.logIn();
    if (line.hasEnded) throw new Error('it has ended at once');
    const [known = this.way.own()] = this.lines;
    line.learnFrom(known);
    line.askBeside(this.way.own());
    this.lines.add(line);
    line.onEnd = () => {
      this.lines.delete(line);
      if (this.lines.size === 0) this.first = undefined;
      // The next file that waits has to look for another connection. If something was being moved over this
      // one, that work itself reports how it has ended.
      if (!this.busy.has(line)) this.callNext();
      // The cause that has silenced this connection, such as a sleep, may have silenced all.
      if (line.isSilent) for (const other of [this.way.own(), ...this.lines]) other.doubt();
    };
  }
}

/** The connections that one transfer goes over. */
export class TransferLine implements FtpLine {
  /** Connections over which something of this transfer is being moved, or was when they ended. */
  private readonly moving = new Set<FtpClient>();
  private readonly over = new AbortController();

  constructor(
    readonly place: string,
    private readonly lines: TransferLines,
  ) {}

  /**
   * Does some work over a free connection. If that is lost, the work is done once more over another one, from its
   * beginning.
   */
  async inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    for (let losses = 0; ; ) {
      let used: FtpClient | undefined;
      const move = (client: FtpClient) => {
        used = client;
        return this.move(client, work);
      };
      try {
        return await this.lines.withLine({ gone: this.over.signal, check: () => this.requireHope() }, move);
      } catch (error) {
        if (error instanceof GoneLine) continue;
        if (!used?.hasEnded) throw error;
        losses += 1;
        // After a silent connection the whole transfer begins anew, once there is a way to the server.
        const goesOn =
          !used.isSilent && losses <= MOST_LOSSES && (await this.lines.outliveLoss(this.over.signal));
        if (!goesOn) {
          this.giveUp(new FtpRefusal(say('FTP_CLOSED')));
          throw error;
        }
        this.moving.delete(used);
      }
    }
  }

  /**
   * The transfer has failed or was stopped: what is being moved comes to its end, and no other work of the
   * transfer waits.
   */
  giveUp(reason: Error): void {
    this.over.abort(reason);
  }

  /** Fails if the transfer has lost something for good, since the rest of it is of no use then. */
  private async requireHope(): Promise<void> {
    if (this.isLost && !(await this.lines.outliveLoss(this.over.signal)))
      throw new FtpRefusal(say('FTP_CLOSED'));
  }

  get isLost(): boolean {
    return [...this.moving].some(({ hasEnded }) => hasEnded);
  }

  /** A connection of this transfer has fallen silent: neither side has ended it, but it carries nothing any more. */
  get isSilent(): boolean {
    return [...this.moving].some(({ isSilent }) => isSilent);
  }

  private async move<T>(client: FtpClient, work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    this.moving.add(client);
    try {
      const result = await client.inTurn(work);
      this.moving.delete(client);
      return result;
    } catch (error) {
      const mayBeLast = error instanceof FtpRefusal && LAST_WORDS.includes(error.code ?? 0);
      if (mayBeLast) await client.isThere();
      if (!client.hasEnded || error instanceof GoneLine) this.moving.delete(client);
      throw error;
    }
  }
}
