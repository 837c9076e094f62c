/** What a terminal drives: a session on a server, or one on this machine. */
export interface SessionLink {
  /** Of the running session; empty while there is none. */
  readonly id: string;
  isReady(): boolean;
  /** The Enter key, pressed while nothing takes input. */
  enter(): void;
  send(text: string): Promise<void>;
  resize(size: TerminalSize): Promise<void>;
  reconnect(): Promise<void>;
  /** Ends the session; the terminal stays and can start another one. */
  close(): Promise<void>;
  /** Ends the link for good. */
  destroy(): Promise<void>;
}

export interface TerminalSize {
  rows: number;
  cols: number;
  /** In pixels. */
  width: number;
  height: number;
}

/** Tells a session its size, but not the one that it has already. */
export class SizeReport {
  private told = '';

  async tell(sessionId: string, size: number[], apply: () => Promise<boolean>): Promise<void> {
    const report = [sessionId, ...size].join();
    if (!sessionId || report === this.told) return;
    this.told = report;
    let applied = false;
    try {
      applied = await apply();
    } finally {
      // A session that wasn't ready for it hears of the size again.
      if (!applied && this.told === report) this.told = '';
    }
  }
}
