import { randomUUID } from 'node:crypto';
import { TransferError } from '../../common/transfer_error';

export const PREPARED_MS = 300_000;
const MOST = 128;
const MOST_BYTES = 8 * 1024 * 1024;

/** Questions to the person that wait for an answer, each under the token that the answer names. */
export class Preparations<T> {
  private readonly waiting = new Map<string, { prepared: T; expires: number; bytes: number }>();

  add(prepared: T, bytes = 0): string {
    const now = Date.now();
    for (const [token, { expires }] of this.waiting) {
      if (expires < now) this.waiting.delete(token);
    }
    let total = bytes;
    for (const other of this.waiting.values()) total += other.bytes;
    if (this.waiting.size >= MOST || total > MOST_BYTES) throw new TransferError('SFTP_TRANSFER_LIMIT');
    const token = randomUUID();
    this.waiting.set(token, { prepared, expires: now + PREPARED_MS, bytes });
    return token;
  }

  /** Gives undefined once the question has expired. */
  find(token: string): T | undefined {
    const found = this.waiting.get(token);
    return found && found.expires >= Date.now() ? found.prepared : undefined;
  }
}
