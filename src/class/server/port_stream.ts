/*
 * Carries bytes over a message port, one block at a time each way. A write's callback waits for
 * `taken`, which goes out only once the reader has room, so a slow reader holds back the writer.
 */
import { Duplex } from 'node:stream';
import type { MessagePort } from 'node:worker_threads';

type Message = { bytes: Uint8Array } | { taken: true } | { end: true };

/** One end of a byte stream between two threads. Each block waits until the other side has taken the one before. */
export class PortStream extends Duplex {
  private onTaken: (() => void) | undefined;
  private owesAnswer = false;

  constructor(private readonly port: MessagePort) {
    super();
    port.on('message', (message: Message) => {
      if ('bytes' in message) {
        this.owesAnswer = true;
        if (this.push(Buffer.from(message.bytes.buffer))) this._read();
      } else if ('end' in message) this.push(null);
      else this.onTaken?.();
    });
    port.on('close', () => this.destroy());
  }

  /**
   * Node may ask before a block has come, so the flag allows one answer for each block.
   */
  override _read(): void {
    if (!this.owesAnswer) return;
    this.owesAnswer = false;
    this.send({ taken: true });
  }

  override _write(block: Buffer, _encoding: string, done: () => void): void {
    this.onTaken = done;
    // Copied, since handing over memory that a `Buffer` shares would take it from the others too.
    this.send({ bytes: new Uint8Array(block) });
  }

  override _final(done: () => void): void {
    this.send({ end: true });
    done();
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    this.port.close();
    done(error);
  }

  private send(message: Message): void {
    this.port.postMessage(message, 'bytes' in message ? [message.bytes.buffer as ArrayBuffer] : []);
  }
}
