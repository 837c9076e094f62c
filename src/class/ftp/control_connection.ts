import type { Socket } from 'node:net';
import { FTPContext, FTPError } from 'basic-ftp';
import { FtpSessionStatus } from '../../types/ftp_session';
import type { ProxyServer } from '../proxy/proxy_socket';

export interface FtpServer {
  host: string;
  port: number;
  /** Undefined is the direct way. */
  proxy?: ProxyServer | undefined;
  /** 4 or 6 where only addresses of that kind may be used. */
  family?: 4 | 6 | undefined;
}

/** No reply of a server has a longer line. */
const MAX_LINE_LENGTH = 64 * 1024;

/** Why a line has ended. Whatever was going on over it fails with the same words. */
export class LineEnd extends Error {
  constructor(
    /** One of `FtpSessionStatus`. */
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/** `basic-ftp` names its reasons in English only. */
function endOf({ message }: Error): LineEnd {
  if (message.startsWith('Timeout')) return new LineEnd(FtpSessionStatus.timeout, '链接超时');
  if (message.startsWith('Server sent FIN')) {
    return new LineEnd(FtpSessionStatus.closed, '服务器主动结束连接');
  }
  const isClosed = message.startsWith('Server closed') || message.startsWith('User closed');
  return isClosed
    ? new LineEnd(FtpSessionStatus.closed, '连接关闭')
    : new LineEnd(FtpSessionStatus.error, message);
}

/** The line that commands and replies travel on. */
export class ControlConnection extends FTPContext {
  /** Whether the server speaks TLS; a proxy on the way may do so for itself. */
  isSecure = false;
  /** The command that has opened a data connection before. */
  passiveCommand: 'EPSV' | 'PASV' | undefined;
  onEnd: (end: LineEnd) => void = () => {};
  /** The beginning of a line whose end is still to come, and the socket that it came from. */
  private begun: { socket?: Socket; text: string } = { text: '' };

  constructor(
    readonly server: FtpServer,
    timeoutMs: number,
  ) {
    super(timeoutMs);
  }

  override get hasTLS(): boolean {
    return this.isSecure;
  }

  get hasEnded(): boolean {
    return this._closingError !== undefined;
  }

  /** The end of a line within a name would begin another command. No server needs to be asked about that. */
  override send(command: string): void {
    if (/[\r\n\0]/.test(command)) throw new FTPError({ code: 501, message: '名称中不能包含换行符' });
    super.send(command);
  }

  /** `basic-ftp` would take a piece of a line for all of it, and the rest for the next answer. */
  protected override _onControlSocketData(piece: string): void {
    const { socket, begun } = this;
    // What came before the encryption belongs to nothing that comes after it.
    const text = begun.socket === socket ? begun.text + piece : piece;
    const end = text.lastIndexOf('\n') + 1;
    this.begun = { socket, text: text.slice(end) };
    if (text.length - end > MAX_LINE_LENGTH) this.closeWithError(new Error('服务器的应答过长'));
    else if (end > 0) super._onControlSocketData(text.slice(0, end));
  }

  override closeWithError(reason: Error): void {
    const isNews = !this.hasEnded;
    const end = endOf(reason);
    super.closeWithError(end);
    if (isNews) this.onEnd(end);
  }

  /** `basic-ftp` would end everything when a data connection breaks, of which the transfer tells already. */
  protected override _setupDefaultErrorHandlers(socket: Socket, identifier: string): void {
    if (identifier === 'data socket') socket.on('error', () => {});
    else super._setupDefaultErrorHandlers(socket, identifier);
  }
}
