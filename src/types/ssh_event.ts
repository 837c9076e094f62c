/** The state of a session's connection. */
export const sshStatus = {
  CONNECTING: 0,
  CONNECTED: 1,
  /** The connection was closed by the network or the server. */
  DISCONNECTED: 2,
  /** The session's channel was closed while the connection was up. */
  CHANNEL_DISCONNECTED: 3,
  ERROR: 4,
  /** The server doesn't answer. The session goes on, and is connected again as soon as something arrives. */
  SILENT: 5,
} as const;

export type SshStatus = (typeof sshStatus)[keyof typeof sshStatus];

/** The `level` of a refused login. Test this, never the message. */
export const SSH_AUTH_FAILED_LEVEL = 'client-authentication';

/** The `code` of a connection that can't begin because the private key's passphrase is missing or wrong. */
export const SSH_KEY_LOCKED = 'SSH_KEY_LOCKED';

export interface SshStatusEvent {
  termId: string;
  type: 'status';
  status: SshStatus;
  /** The kind of failure, if it is known. */
  level?: string;
  message: string;
}

export type SshEvent =
  | SshStatusEvent
  /** Output of the shell. The page reports by `ssh.acknowledgeOutput` how much of it has been drawn. */
  | { termId: string; type: 'data'; message: string }
  /**
   * The last output, and the terminal size that it was written for. It is sent to a page that takes over the
   * session.
   */
  | { termId: string; type: 'replay'; message: string; rows: number; cols: number }
  /** A step of the handshake. */
  | { termId: string; type: 'debug'; message: string };
