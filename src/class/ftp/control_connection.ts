import type { Socket } from 'node:net';
import { FTPContext, FTPError, type FTPResponse } from 'basic-ftp';
import { bytesOfText, textOfPath } from '../../common/byte_names';
import { dropLine } from '../../common/drop_line';
import { say } from '../../common/say';
import { FtpSessionStatus } from '../../types/ftp_session';
import type { ProxyServer } from '../proxy/proxy_socket';

export interface FtpServer {
  host: string;
  port: number;
  /** Undefined where the server is reached directly. */
  proxy?: ProxyServer | undefined;
  /** 4 or 6 where only IP addresses of that kind may be used. */
  family?: 4 | 6 | undefined;
}

/** No reply of a server has a longer line. */
const MAX_LINE_LENGTH = 64 * 1024;

const TRANSFERS = ['RETR', 'STOR', 'LIST', 'MLSD', 'ABOR'];
/**
 * Replies that only these commands get. After any other command, such a reply is the late answer to an
 * earlier one.
 */
const OWN_REPLIES: Record<number, string[]> = {
  125: TRANSFERS,
  150: TRANSFERS,
  213: ['SIZE', 'MDTM', 'STAT'],
  226: TRANSFERS,
  227: ['PASV'],
  229: ['EPSV'],
  257: ['PWD', 'MKD'],
  350: ['RNFR', 'REST'],
  426: TRANSFERS,
};
/** The one positive reply that these commands get. */
const ONLY_REPLIES: Record<string, number> = { SIZE: 213, RNFR: 350 };
/** Replies that come without a command: some servers greet in several, and some say goodbye. */
const UNASKED = [220, 421];

/** Why a line has ended. Whatever was going on over it fails with the same words. */
export class LineEnd extends Error {
  constructor(
    /** One of `FtpSessionStatus`. */
    readonly status: number,
    message: string,
    /** The server has hung up, or something on the way there. */
    readonly isByOthers = false,
  ) {
    super(message);
  }
}

/** The server's reply makes no sense, so that nothing else from it can be trusted. */
class Nonsense extends Error {}

/**
 * Errors of a line that carries nothing: the system has asked ten times in ten seconds without an answer, or
 * a network has gone.
 */
const UNREACHED = /^Timeout|\b(ETIMEDOUT|EHOSTUNREACH|ENETUNREACH|ENETDOWN)\b/;

/** Says why a line has ended. `basic-ftp` names its reasons in English only. */
function endOf(reason: Error): LineEnd {
  const { message } = reason;
  if (UNREACHED.test(message)) return new LineEnd(FtpSessionStatus.timeout, say('FTP_TIMEOUT'));
  // If either side still had something to send, the system reports the same end with these errors.
  if (message.startsWith('Server sent FIN') || /\b(ECONNRESET|EPIPE)\b/.test(message)) {
    return new LineEnd(FtpSessionStatus.closed, say('FTP_CLOSED_BY_SERVER'), true);
  }
  const isOurs = message.startsWith('User closed');
  return isOurs || message.startsWith('Server closed')
    ? new LineEnd(FtpSessionStatus.closed, say('FTP_CLOSED'), !isOurs)
    : new LineEnd(FtpSessionStatus.error, message, !(reason instanceof Nonsense));
}

/** The line that commands and replies travel on. */
export class ControlConnection extends FTPContext {
  /** Whether the server speaks TLS. A proxy on the way may do so for itself, which doesn't count. */
  isSecure = false;
  /** The command by which a data connection has been opened before. */
  passiveCommand: 'EPSV' | 'PASV' | undefined;
  onEnd: (end: LineEnd) => void = () => {};
  /**
   * Settles once the other end of the data connection has proved to be the server, and all that is sent is
   * encrypted. A TLS session that is continued knows its cipher before that.
   */
  dataProof: Promise<void> = Promise.resolve();
  /** Tells whether the server still answers, over another connection if there is one. */
  isServerThere = async () => true;
  /** The stream below the encryption. */
  line: Socket | undefined;
  /** When the server has last said something, by `performance.now()`. */
  heardAt = performance.now();
  /** The commands whose replies are waited for. */
  private asked: string[] = [];
  /** The beginning of a line whose end is still to come, and the socket that it came from. */
  private begun: { socket?: Socket; text: string } = { text: '' };

  constructor(
    readonly server: FtpServer,
    timeoutMs: number,
  ) {
    // In this encoding each byte is one character, whatever encoding names are written in.
    super(timeoutMs, 'latin1');
  }

  override get hasTLS(): boolean {
    return this.isSecure;
  }

  get hasEnded(): boolean {
    return this._closingError !== undefined;
  }

  override handle<T>(...[command, onReply]: Parameters<FTPContext['handle']>): Promise<T> {
    this.asked = [];
    // `basic-ftp` notes for each command where in the program it came from, which takes a twentieth of the
    // time of a small file.
    const { stackTraceLimit } = Error;
    Error.stackTraceLimit = 0;
    try {
      return super.handle(command, onReply);
    } finally {
      Error.stackTraceLimit = stackTraceLimit;
    }
  }

  /**
   * Sends a command of one line. A name with a line break is refused here, since the rest of it would be
   * another command.
   */
  override send(command: string): void {
    if (/[\r\n\0]/.test(command)) throw new FTPError({ code: 501, message: say('FTP_LINE_BREAK_IN_NAME') });
    this.asked.push(command.split(' ', 1)[0] ?? '');
    super.send(bytesOfText(command).toString('latin1'));
  }

  /**
   * Passes on whole lines only: `basic-ftp` would take a piece of a line for all of it, and the rest for the next
   * answer.
   */
  protected override _onControlSocketData(piece: string): void {
    const { socket, begun } = this;
    this.heardAt = performance.now();
    // The beginning of a line from before the encryption is no part of what comes after it.
    const text = begun.socket === socket ? begun.text + piece : piece;
    const end = text.lastIndexOf('\n') + 1;
    this.begun = { socket, text: text.slice(end) };
    if (text.length - end > MAX_LINE_LENGTH) this.closeWithError(new Nonsense(say('FTP_REPLY_TOO_LONG')));
    else if (end > 0) super._onControlSocketData(textOfPath(Buffer.from(text.slice(0, end), 'latin1')));
  }

  /**
   * Ends the connection with the first reply that nobody has asked for: after that every command would take the answer
   * of the one before.
   */
  protected override _passToHandler(reply: Error | FTPResponse): void {
    const code = reply instanceof Error && !(reply instanceof FTPError) ? undefined : reply.code;
    if (code === undefined || this.isExpected(code)) super._passToHandler(reply);
    else this.closeWithError(new Nonsense(say('FTP_REPLY_OUT_OF_STEP')));
  }

  private isExpected(code: number): boolean {
    const { asked } = this;
    if (!this._task) return UNASKED.includes(code);
    const owners = OWN_REPLIES[code];
    if (owners && asked.length > 0 && !asked.some((verb) => owners.includes(verb))) return false;
    return code >= 400 || asked.every((verb) => (ONLY_REPLIES[verb] ?? code) === code);
  }

  override closeWithError(reason: Error): void {
    const isNews = !this.hasEnded;
    const end = endOf(reason);
    const isSilent = isNews && end.status === FtpSessionStatus.timeout;
    if (isSilent) for (const line of [this.line, this.dataSocket]) if (line) dropLine(line);
    super.closeWithError(end);
    if (isNews) this.onEnd(end);
  }

  /**
   * Closes a data connection and leaves its listeners: `basic-ftp` would take them away first, and work that
   * still sends over it would never hear of its end.
   */
  protected override _closeSocket(socket: Socket | undefined): void {
    if (socket && socket === this.dataSocket) socket.destroy();
    else super._closeSocket(socket);
  }

  /** Leaves errors of a data connection to its transfer: `basic-ftp` would end the control connection, too. */
  protected override _setupDefaultErrorHandlers(socket: Socket, identifier: string): void {
    if (identifier === 'data socket') socket.on('error', () => {});
    else super._setupDefaultErrorHandlers(socket, identifier);
  }
}
