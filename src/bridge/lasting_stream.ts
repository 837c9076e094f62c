import type { Frame } from './wire';

/** The other side keeps its copies of what has come until it is told. */
const CONFIRM_AFTER = 256 * 1024;
/** A short frame costs about this much beside its text. */
const FRAME_SIZE = 64;
/** Ahead of a count; no frame begins with it. */
const COUNT = '#';

interface Socket {
  send(frame: Frame): void;
}

/**
 * One side of a stream that outlives its sockets: the browser breaks them whenever it restarts its network process.
 * Both sides count the frames that have come and keep those that they send until the other one has confirmed
 * them. Each socket begins with the two counts, and goes on from there.
 */
export class LastingStream {
  /** What is kept, in characters. */
  keptLength = 0;
  private kept: Frame[] = [];
  private confirmed = 0;
  private received = 0;
  private unconfirmedLength = 0;
  private socket: Socket | undefined;
  /** The other side has said on this socket how far it has come. */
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

  /** False for what is the stream's own. */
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
