/** Where a session's connection stands. */
export const sshStatus = {
  CONNECTING: 0,
  CONNECTED: 1,
  /** The connection was closed by the network or the server. */
  DISCONNECTED: 2,
  /** The session's channel was closed while the connection was up. */
  CHANNEL_DISCONNECTED: 3,
  ERROR: 4,
  /** The line carries nothing. The session goes on: it is connected again as soon as something arrives. */
  SILENT: 5,
} as const;

export type SshStatus = (typeof sshStatus)[keyof typeof sshStatus];

/** The `level` of a refused login. Test this, never the message. */
export const SSH_AUTH_FAILED_LEVEL = 'client-authentication';

/** The `code` of a connection that can't begin: the private key's passphrase is missing or wrong. */
export const SSH_KEY_LOCKED = 'SSH_KEY_LOCKED';

export interface SshStatusEvent {
  termId: string;
  type: 'status';
  status: SshStatus;
  /** The kind of failure, where it has one. */
  level?: string;
  message: string;
}

export type SshEvent =
  | SshStatusEvent
  /** Output of the shell; whoever shows it tells `ssh.acknowledgeOutput` how much it has taken. */
  | { termId: string; type: 'data'; message: string }
  /** What the terminal has shown last, at that size, for a page that takes the session over. */
  | { termId: string; type: 'replay'; message: string; rows: number; cols: number }
  /** A step of the handshake. */
  | { termId: string; type: 'debug'; message: string };
