import pLimit from 'p-limit';
import { say } from '../../common/say';
import { type FtpClient, FtpRefusal, SilentLine } from './client';
import type { FtpCommands } from './commands';
import type { FtpLine } from './sessions';

/** More hardly gain anything, and many servers allow a client only some five to ten connections. */
export const FILES_AT_ONCE = 4;
/** What waits so long for its turn waits for a far server, where a login takes no longer than two or three files. */
const WORTH_A_LOGIN_MS = 1000;

interface Way {
  /** Of the session, which shows folders. */
  own(): FtpClient;
  /** Where the server allows only one connection, files take turns with all else on it. */
  overOwn: FtpLine;
  logIn(): Promise<FtpClient>;
  /** No second connection could be had. */
  onRefused(): void;
}

/**
 * The connections that files are moved over: one beside that which shows folders, and as long as several files wait for a
 * far server as many as it allows.
 */
export class TransferLines {
  private readonly lines = new Set<FtpClient>();
  private readonly busy = new Set<FtpClient>();
  private readonly waiting: (() => void)[] = [];
  /** Tells whether the server allows another connection at all. */
  private first: Promise<boolean> | undefined;
  private isOpening = false;
  private isFull = false;
  /** So that a folder which is opened meanwhile waits for one file only. */
  private readonly oneByOne = pLimit(1);

  constructor(private readonly way: Way) {}

  /** Gives a connection to `use` that nothing else goes over meanwhile. `check` fails where nobody needs it any more. */
  async withLine<T>(check: () => void, use: (line: FtpLine, client: FtpClient) => Promise<T>): Promise<T> {
    const line = await this.take(check);
    if (!line) {
      return this.oneByOne(() => {
        check();
        return use(this.way.overOwn, this.way.own());
      });
    }
    try {
      return await use(line, line);
    } finally {
      this.busy.delete(line);
      this.callNext();
    }
  }

  /** The session has logged in anew: the server may allow more by now. */
  tryAgain(): void {
    this.isFull = false;
    if (this.lines.size === 0) this.first = undefined;
  }

  /** Nothing is being moved any more: others may want the server's connections. */
  rest(): void {
    for (const line of [...this.lines].slice(1)) line.close();
  }

  /** Undefined where there is only that of the session. */
  private async take(check: () => void): Promise<FtpClient | undefined> {
    for (;;) {
      this.first ??= this.openFirst();
      if (!(await this.first)) return undefined;
      const free = [...this.lines].find((line) => !this.busy.has(line));
      if (free) {
        this.busy.add(free);
        return free;
      }
      if (this.lines.size === 0) continue;
      await this.untilCalled();
      try {
        check();
      } catch (error) {
        this.callNext();
        throw error;
      }
    }
  }

  private async untilCalled(): Promise<void> {
    const limit = setTimeout(() => void this.openMore(), WORTH_A_LOGIN_MS);
    await new Promise<void>((go) => this.waiting.push(go));
    clearTimeout(limit);
  }

  private callNext(): void {
    this.waiting.shift()?.();
  }

  private async openFirst(): Promise<boolean> {
    try {
      await this.open();
      return true;
    } catch {
      this.way.onRefused();
      return false;
    }
  }

  /** One first, which tells whether there may be more: a server may shut out whoever is refused again and again. */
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
      // So many are all that it allows.
      this.isFull = true;
    }
  }

  private async open(): Promise<void> {
    const line = await this.way.logIn();
    if (line.hasEnded) throw new Error('it has ended at once');
    const [known = this.way.own()] = this.lines;
    line.learnFrom(known);
    line.askBeside(this.way.own);
    this.lines.add(line);
    line.onEnd = () => {
      this.lines.delete(line);
      if (this.lines.size === 0) this.first = undefined;
      // Whoever waits has to look for another one. What is being moved over this one says how that has ended.
      if (!this.busy.has(line)) this.callNext();
      if (line.isSilent) this.way.own().doubt();
    };
  }
}

/** What one transfer goes over. */
export class TransferLine implements FtpLine {
  /** Over these something is being moved, or was when they ended. */
  private readonly moving = new Set<FtpClient>();

  constructor(
    readonly place: string,
    private readonly lines: TransferLines,
  ) {}

  async inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    // What has waited beside something that was lost belongs to the same transfer, which has failed.
    const requireNoLoss = () => {
      if (this.isLost) throw new FtpRefusal(say('FTP_CLOSED'));
    };
    try {
      return await this.lines.withLine(requireNoLoss, (line, client) => this.move(client, line, work));
    } catch (error) {
      if (!(error instanceof SilentLine)) throw error;
    }
    return this.inTurn(work);
  }

  get isLost(): boolean {
    return [...this.moving].some(({ hasEnded }) => hasEnded);
  }

  /** Nobody has ended it: it only carries nothing any more. */
  get isSilent(): boolean {
    return [...this.moving].some(({ isSilent }) => isSilent);
  }

  private async move<T>(
    client: FtpClient,
    line: FtpLine,
    work: (commands: FtpCommands) => Promise<T>,
  ): Promise<T> {
    this.moving.add(client);
    try {
      const result = await line.inTurn(work);
      this.moving.delete(client);
      return result;
    } catch (error) {
      if (!client.hasEnded || error instanceof SilentLine) this.moving.delete(client);
      throw error;
    }
  }
}
