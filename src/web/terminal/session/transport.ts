import type { LINE_KEYS } from './command_input';

/** The session behind a terminal: one on a server, or a shell on this machine. */
export interface TerminalTransport {
  /** The session takes input. */
  isReady(): boolean;
  /** A start is under way, or comes by itself: the Enter key begins none. */
  isOpening(): boolean;
  /** The person has asked for a session that will be ready soon, and types for it already. */
  isStarting(): boolean;
  /** Empty while no session runs. */
  getSessionId(): string;
  /** Which of `LINE_KEYS` its shell takes now. */
  lineKeys(): keyof typeof LINE_KEYS | Promise<keyof typeof LINE_KEYS>;
  /** Asked of a program that has the screen for itself: tmux has it, too, and passes lines on to a shell. */
  takesLinesAsText(): Promise<boolean>;
  /** What runs in it and would end with it, as a question names it. */
  findWork(): string[] | Promise<string[]>;
  input(text: string): Promise<unknown>;
  /** Told at every chance; a session that has the size already hears nothing. */
  resize(size: TerminalSize): Promise<unknown>;
  reconnect(): Promise<unknown>;
  /** Ends the session; the terminal stays and can start another one. */
  disconnect(): Promise<unknown>;
}

/** What a terminal that outlived its page has shown last, at that size. */
export interface LastOutput {
  data: string;
  rows: number;
  cols: number;
}

export interface TerminalSize {
  rows: number;
  cols: number;
  /** In pixels. */
  width: number;
  height: number;
}
