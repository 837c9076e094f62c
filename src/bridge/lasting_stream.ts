import type { Frame } from './wire';

/** After receiving this much, the other side is told, so that it can drop its copies. */
const CONFIRM_AFTER = 256 * 1024;
/** The approximate cost of a frame beside its text. */
const FRAME_SIZE = 64;
/** The mark before a count. No other frame begins with it. */
const COUNT = '#';

interface Socket {
  send(frame: Frame): void;
}

/**
 * One side of a stream that outlives its sockets, since the browser closes them whenever it restarts its
 * network process. Both sides count the received frames, and keep the sent ones until the other side has
 * confirmed them. On each new socket both first send their counts, and then go on from there.
 */
export class LastingStream {
  /** The length of all kept frames, in characters. */
  keptLength = 0;
  private kept: Frame[] = [];
  private confirmed = 0;
  private received = 0;
  private unconfirmedLength = 0;
  private socket: Socket | undefined;
  /** True once the other side has sent its count on this socket. */
  private isInStep = false;

  open(socket: Socket): void {
    this.socket = socket;
    this.isInStep = false;
    this.confirm();
  }

  send(frames: Frame[]): void {
    for (const frame of frames) {
      this.kept.push(frame);
      this.keptLength += frame.length;
      if (this.isInStep) this.socket?.send(frame);
    }
  }

  /** False for a frame that only holds a count. */
  receive(frame: string): boolean {
    if (frame.startsWith(COUNT)) {
      this.forget(Number(frame.slice(COUNT.length)));
      return false;
    }
    this.received += 1;
    this.unconfirmedLength += frame.length + FRAME_SIZE;
    if (this.unconfirmedLength >= CONFIRM_AFTER) this.confirm();
    return true;
  }

  private confirm(): void {
    this.unconfirmedLength = 0;
    this.socket?.send(`${COUNT}${this.received}`);
  }

  private forget(count: number): void {
    for (const frame of this.kept.splice(0, count - this.confirmed)) this.keptLength -= frame.length;
    this.confirmed = count;
    if (this.isInStep) return;
    this.isInStep = true;
    for (const frame of this.kept) this.socket?.send(frame);
  }
}
