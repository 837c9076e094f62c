import { FTPError, type FTPResponse } from 'basic-ftp';
import { upgradeSocket } from 'basic-ftp/dist/netUtils.js';
import { messageOf, Refusal } from '../../common/errors';
import { proofOf } from '../../common/tls_host';
import { FtpCommands } from './commands';
import { openControlStream } from './connect';
import { ControlConnection, type FtpServer, type LineEnd } from './control_connection';

export interface FtpLoginOptions extends FtpServer {
  user: string;
  password: string;
  security: 'none' | 'explicit TLS' | 'implicit TLS';
  timeoutMs: number;
  /** After so much silence the system asks whether the server is still there; undefined never asks. */
  keepAliveMs?: number | undefined;
}

/** A server has refused, or the way to it is broken; in the server's own words. */
export class FtpRefusal extends Refusal {
  constructor(
    message: string,
    /** Of the server's reply, if it was one. */
    readonly code?: number,
  ) {
    super(message);
  }
}

/** A session with an FTP server, which does one thing at a time. */
export class FtpClient {
  private readonly commands: FtpCommands;
  private lastTurn: Promise<unknown> = Promise.resolve();

  private constructor(private readonly control: ControlConnection) {
    this.commands = new FtpCommands(control);
  }

  static async open(options: FtpLoginOptions): Promise<FtpClient> {
    const client = new FtpClient(new ControlConnection(options, options.timeoutMs));
    try {
      await client.connect(options);
      await client.commands.logIn(options.user, options.password);
      client.control.socket.setKeepAlive(options.keepAliveMs !== undefined, options.keepAliveMs);
      return client;
    } catch (error) {
      client.close();
      throw told(error);
    }
  }

  /** Hears why the connection has ended; of its own `close` too. */
  set onEnd(listener: (end: LineEnd) => void) {
    this.control.onEnd = listener;
  }

  /** Runs `work` when all that was asked for before is done, and nothing else until it has finished. */
  inTurn<T>(work: (commands: FtpCommands) => Promise<T>): Promise<T> {
    const turn = this.lastTurn.then(async () => {
      try {
        return await work(this.commands);
      } catch (error) {
        throw told(error);
      }
    });
    this.lastTurn = turn.catch(() => {});
    return turn;
  }

  /** Whatever is running fails. */
  close(): void {
    this.control.close();
  }

  private async connect(options: FtpLoginOptions): Promise<void> {
    const { host, security, timeoutMs } = options;
    const stream = await openControlStream(options, timeoutMs);
    const { control } = this;
    const proof = proofOf(host);
    if (security === 'implicit TLS') {
      control.socket = await upgradeSocket(stream, proof, timeoutMs);
      control.tlsOptions = proof;
    } else {
      control.socket = stream;
    }
    const greeting = this.greeting();
    // A proxy's stream waits for this.
    control.socket.resume();
    await greeting;
    if (security === 'explicit TLS') await this.commands.startTls(proof);
    control.isSecure = security !== 'none';
  }

  private greeting(): Promise<FTPResponse> {
    return this.control.handle(undefined, (reply, task) => {
      if (reply instanceof Error) task.reject(reply);
      // "Ready in some minutes" is no greeting.
      else if (reply.code < 200) task.reject(new FTPError(reply));
      else task.resolve(reply);
    });
  }
}

/** Mistakes of the program stay what they are. */
function told(error: unknown): unknown {
  if (error instanceof FTPError) return new FtpRefusal(error.message, error.code);
  const isMistake = [TypeError, ReferenceError, RangeError].some((Mistake) => error instanceof Mistake);
  if (error instanceof Refusal || isMistake) return error;
  // So begins what is asked of a line that has ended before.
  return new FtpRefusal(messageOf(error).replace(/^Client is closed because /, ''));
}
