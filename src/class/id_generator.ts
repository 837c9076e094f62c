/** Ids of rows and sessions: time, worker and sequence in one 64-bit number, so later ids compare greater. */
const EPOCH = 1_577_836_800_000n;
const WORKER_BITS = 6n;
const SEQUENCE_BITS = 10n;
const LAST_SEQUENCE = (1n << SEQUENCE_BITS) - 1n;

export class IdGenerator {
  private time = 0n;
  private sequence = 0n;

  constructor(private readonly worker: number) {}

  /** When the clock goes back or a millisecond's sequence is used up, it borrows from the time to come. */
  NextId(): bigint {
    const now = BigInt(Date.now()) - EPOCH;
    if (now > this.time) {
      this.time = now;
      this.sequence = 0n;
    } else if (this.sequence === LAST_SEQUENCE) {
      this.time += 1n;
      this.sequence = 0n;
    } else {
      this.sequence += 1n;
    }
    return (((this.time << WORKER_BITS) | BigInt(this.worker)) << SEQUENCE_BITS) | this.sequence;
  }
}
