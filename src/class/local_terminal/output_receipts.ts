interface Receipt {
  sequence: number;
  bytes: number;
}

/** The output that a page has been sent and hasn't drawn yet. Only numbers are kept, never the text. */
export class OutputReceipts {
  /** The size of all output that isn't acknowledged. */
  pendingBytes = 0;
  private pending: Receipt[] = [];
  private lastAcknowledged = 0;
  /**
   * Runs of consecutive event numbers that were output, so that a repeated acknowledgement can be told from a
   * mistake.
   */
  private readonly ranges: { first: number; last: number }[] = [];

  add(sequence: number, bytes: number): void {
    this.pending.push({ sequence, bytes });
    this.pendingBytes += bytes;
    const range = this.ranges.at(-1);
    if (range?.last === sequence - 1) range.last = sequence;
    else this.ranges.push({ first: sequence, last: sequence });
  }

  /**
   * True if the acknowledgement released output, false if it was a repetition, null if no such output was
   * sent.
   */
  acknowledge(sequence: number): boolean | null {
    if (sequence <= this.lastAcknowledged)
      return this.ranges.some(({ first, last }) => first <= sequence && sequence <= last) ? false : null;
    const index = this.pending.findIndex((receipt) => receipt.sequence === sequence);
    if (index < 0) return null;
    this.lastAcknowledged = sequence;
    for (const { bytes } of this.pending.splice(0, index + 1)) this.pendingBytes -= bytes;
    return true;
  }

  /** Stops waiting for acknowledgements. Those that are still on their way stay valid. */
  close(): void {
    this.lastAcknowledged = this.pending.at(-1)?.sequence ?? this.lastAcknowledged;
    this.pending = [];
    this.pendingBytes = 0;
  }
}
