import type { ServerClient } from '../../server/connection';

/**
 * Only as many bytes may wait on the line as it carries in this time, so that a pause, or a folder that a
 * person opens meanwhile, waits no longer than that. The way itself comes on top: a satellite's takes most of
 * a second.
 */
const LONGEST_WAIT_MS = 1000;
/**
 * A packet that is lost holds up all that comes behind it for a second or more, and says nothing of the
 * line's width. Only when all answers have been late for so long do too many bytes wait on the line.
 */
const PATIENCE_MS = 3000;
/**
 * With more bytes under way the fastest lines gain nothing. The limit also bounds the memory of all transfers
 * of a session.
 */
const MOST_BYTES = 16 * 1024 * 1024;
/**
 * So many bytes are under way at first. A line of 100 KB/s takes less than a second for them. The width of a
 * faster one is known after some answers.
 */
const FIRST_BYTES = 64 * 1024;
/** The file system takes little more time for so many bytes in one call than for a tenth of them. */
const LARGEST_PIECE = 1024 * 1024;
const SMALLEST_PIECE = 4 * 1024;
/**
 * The bytes under way are divided into so many pieces, so that the first answer comes soon, and the disk
 * works while the line does.
 */
const PIECES_AT_ONCE = 4;

/**
 * The bytes that all transfers of a session together may have on its line. They take turns, piece by piece,
 * and the amount grows and shrinks with the time that the answers take.
 */
export class SharedBandwidth {
  private room = FIRST_BYTES;
  /** All answers since this time have been late. */
  private lateSince = 0;
  private lastAnswer = { at: Number.NEGATIVE_INFINITY, afterMs: Number.POSITIVE_INFINITY };
  private restedUntil = Number.NEGATIVE_INFINITY;
  private taken = 0;
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly client: Pick<ServerClient, 'wayMs'>) {}

  /** Waits for a turn. Gives how many of the wanted bytes may go now, for `carry` or `giveBack`. */
  async take(wanted: number): Promise<number> {
    if (this.waiting.length > 0 || !this.hasRoom()) await new Promise<void>((go) => this.waiting.push(go));
    const bytes = Math.min(wanted, this.pieceBytes());
    // Before this nothing was asked, so nothing was late.
    if (this.taken === 0) this.lateSince = performance.now();
    this.taken += bytes;
    this.callNext();
    return bytes;
  }

  giveBack(bytes: number): void {
    this.taken -= bytes;
    this.callNext();
  }

  /** Moves a piece that has had its turn, and gives its room back. */
  async carry(bytes: number, move: () => Promise<void>): Promise<void> {
    const together = this.taken;
    const start = performance.now();
    try {
      await move();
      this.learn(bytes, together, start);
    } finally {
      this.giveBack(bytes);
    }
  }

  private learn(bytes: number, together: number, start: number): void {
    const now = performance.now();
    this.noteAnswer(start, now);
    // Pieces that were on their way while the line rested, as in a tunnel, tell nothing of its width.
    if (start < this.restedUntil) return;
    const tookMs = now - start;
    const wayMs = Math.min(this.client.wayMs, tookMs);
    const longestMs = wayMs + LONGEST_WAIT_MS;
    if (tookMs <= longestMs) this.lateSince = now;
    if (tookMs > longestMs && now - this.lateSince > PATIENCE_MS) {
      this.room = Math.max(SMALLEST_PIECE, Math.min(this.room, (together * longestMs) / tookMs));
    } else if (tookMs < wayMs + LONGEST_WAIT_MS / 2 && together > this.room / 2) {
      this.room = Math.min(MOST_BYTES, this.room + bytes);
    }
  }

  /**
   * Notices that the line has rested: on a line that is only slow, the answers are as far apart all the time.
   */
  private noteAnswer(start: number, now: number): void {
    const afterMs = now - Math.max(start, this.lastAnswer.at);
    if (afterMs > PATIENCE_MS && this.lastAnswer.afterMs < PATIENCE_MS) {
      this.restedUntil = now;
      this.lateSince = now;
    }
    this.lastAnswer = { at: now, afterMs };
  }

  /** The size of the next piece, in whole pages of memory and disk. */
  private pieceBytes(): number {
    const pages = Math.floor(this.room / PIECES_AT_ONCE / SMALLEST_PIECE);
    return Math.min(LARGEST_PIECE, Math.max(1, pages) * SMALLEST_PIECE);
  }

  private hasRoom(): boolean {
    return this.taken === 0 || this.taken + this.pieceBytes() <= this.room;
  }

  private callNext(): void {
    if (this.hasRoom()) this.waiting.shift()?.();
  }
}

const bandwidths = new WeakMap<ServerClient, SharedBandwidth>();

export function bandwidthOf(client: ServerClient): SharedBandwidth {
  const bandwidth = bandwidths.get(client) ?? new SharedBandwidth(client);
  bandwidths.set(client, bandwidth);
  return bandwidth;
}
