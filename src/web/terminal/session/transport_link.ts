/*
 * Passes each call of a session link on to a terminal transport. The only state kept here is the
 * size report; the id and the readiness are asked from the transport each time, so they follow it
 * through a reconnect.
 */
import { type SessionLink, SizeReport, type TerminalSize } from './session_link';
import type { TerminalTransport } from './transport';

/** A session whose owner starts it and writes its output. */
export class TransportLink implements SessionLink {
  private readonly size = new SizeReport();

  constructor(private readonly transport: TerminalTransport) {}

  get id(): string {
    return this.transport.getSessionId();
  }

  isReady(): boolean {
    return this.transport.isReady();
  }

  /**
   * Enter does nothing while a session is opening, as that one needs no further start.
   */
  enter(): void {
    if (!this.transport.isOpening()) void this.transport.reconnect();
  }

  send(text: string): Promise<void> {
    return this.transport.input(text);
  }

  resize({ rows, cols }: TerminalSize): Promise<void> {
    return this.size.tell(this.id, [rows, cols], () => this.transport.resize(rows, cols));
  }

  reconnect(): Promise<void> {
    return this.transport.reconnect();
  }

  async close(): Promise<void> {
    await this.transport.disconnect();
  }

  destroy(): Promise<void> {
    return this.close();
  }
}
