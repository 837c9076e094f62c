interface Receipt {
  sequence: number;
  bytes: number;
}

/** What a page has been sent and not yet drawn. Keeps numbers only, never the text. */
export class OutputReceipts {
  /** Of all that is not acknowledged. */
  pendingBytes = 0;
  private pending: Receipt[] = [];
  private lastAcknowledged = 0;
  /** Runs of consecutive events that were output, so that a late repetition is told from a mistake. */
  private readonly ranges: { first: number; last: number }[] = [];

  add(sequence: number, bytes: number): void {
    this.pending.push({ sequence, bytes });
    this.pendingBytes += bytes;
    const range = this.ranges.at(-1);
    if (range?.last === sequence - 1) range.last = sequence;
    else this.ranges.push({ first: sequence, last: sequence });
  }

  /** True when something was released by it. Null when no such output was sent. */
  acknowledge(sequence: number): boolean | null {
    if (sequence <= this.lastAcknowledged)
      return this.ranges.some(({ first, last }) => first <= sequence && sequence <= last) ? false : null;
    const index = this.pending.findIndex((receipt) => receipt.sequence === sequence);
    if (index < 0) return null;
    this.lastAcknowledged = sequence;
    for (const { bytes } of this.pending.splice(0, index + 1)) this.pendingBytes -= bytes;
    return true;
  }

  /** Nothing is waited for any more; acknowledgements that are under way stay valid. */
  close(): void {
    this.lastAcknowledged = this.pending.at(-1)?.sequence ?? this.lastAcknowledged;
    this.pending = [];
    this.pendingBytes = 0;
  }
}
