import type { LINE_KEYS } from './command_input';

/** The session behind a terminal, which runs on a server or on this machine. */
export interface TerminalTransport {
  /** The session takes input. */
  isReady(): boolean;
  /** A session is starting, or will start without the Enter key, which therefore starts none. */
  isOpening(): boolean;
  /** The person has asked for a session that will be ready soon, and may already be typing for it. */
  isStarting(): boolean;
  /** The session's id; empty while none runs. */
  getSessionId(): string;
  /** Which of `LINE_KEYS` empties the line of the program that reads now. */
  lineKeys(): keyof typeof LINE_KEYS | Promise<keyof typeof LINE_KEYS>;
  /**
   * Whether the running full-screen program takes several pasted lines as text, as an editor does. tmux, for
   * example, may pass them on to a shell, which would run them.
   */
  takesLinesAsText(): Promise<boolean>;
  /** The running programs that would end with the session, as texts for a question to the person. */
  findWork(): string[] | Promise<string[]>;
  input(text: string): Promise<unknown>;
  /** Called whenever the size may have changed. If the session has this size already, nothing is sent. */
  resize(size: TerminalSize): Promise<unknown>;
  reconnect(): Promise<unknown>;
  /** Ends the session. The terminal stays and can start another one. */
  disconnect(): Promise<unknown>;
}

/** The last output of a session whose page was reloaded, and the terminal size that it was written for. */
export interface LastOutput {
  data: string;
  rows: number;
  cols: number;
}

export interface TerminalSize {
  rows: number;
  cols: number;
  /** Width and height are in pixels. */
  width: number;
  height: number;
}
