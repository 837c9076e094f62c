/** What a terminal on the page needs of a session that is not an SSH one, such as a shell on this machine. */
export interface TerminalTransport {
  /** The session takes input. */
  isReady(): boolean;
  /** A start or restart is under way. */
  isOpening(): boolean;
  /** Empty while no session runs. */
  getSessionId(): string;
  input(text: string): Promise<void>;
  /** True when the session took the size. */
  resize(rows: number, cols: number): Promise<boolean>;
  reconnect(): Promise<void>;
  /** True when the session has stopped. */
  disconnect(): Promise<boolean>;
}
