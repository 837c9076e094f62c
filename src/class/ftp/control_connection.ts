import type { Socket } from 'node:net';
import { FTPContext } from 'basic-ftp';
import type { ProxyServer } from '../proxy/proxy_socket';

export interface FtpServer {
  host: string;
  port: number;
  /** Undefined is the direct way. */
  proxy?: ProxyServer | undefined;
  /** 4 or 6 where only addresses of that kind may be used. */
  family?: 4 | 6 | undefined;
}

/** The line that commands and replies travel on. */
export class ControlConnection extends FTPContext {
  /** Whether the server speaks TLS; a proxy on the way may do so for itself. */
  isSecure = false;
  /** The command that has opened a data connection before. */
  passiveCommand: 'EPSV' | 'PASV' | undefined;
  /** Hears why the line has ended. */
  onEnd: (reason: Error) => void = () => {};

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

  override closeWithError(reason: Error): void {
    const isNews = !this.hasEnded;
    super.closeWithError(reason);
    if (isNews) this.onEnd(reason);
  }

  /** The library would end everything when a data connection breaks, of which the transfer tells already. */
  protected override _setupDefaultErrorHandlers(socket: Socket, identifier: string): void {
    if (identifier === 'data socket') socket.on('error', () => {});
    else super._setupDefaultErrorHandlers(socket, identifier);
  }
}
