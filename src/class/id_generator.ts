/**
 * Makes ids for rows and sessions: 64-bit numbers of time, worker and sequence, so that later ids are
 * greater.
 */
const EPOCH = 1_577_836_800_000n;
const WORKER_BITS = 6n;
const SEQUENCE_BITS = 10n;
const LAST_SEQUENCE = (1n << SEQUENCE_BITS) - 1n;

export class IdGenerator {
  private time = 0n;
  private sequence = 0n;

  constructor(private readonly worker: number) {}

  /**
   * If the clock goes back, or a millisecond has no numbers left, the next millisecond's numbers are used
   * early.
   */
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
