import { getHeapStatistics } from 'node:v8';
import { TransferError } from '../../common/transfer_error';

/** The memory that an entry takes beside its path, as measured with a million of them. */
const ENTRY_BYTES = 700;
/** Half of the memory stays for all else that the program does. */
const MOST_BYTES = getHeapStatistics().heap_size_limit / 2;

/** The bytes of all folders together that are being looked through or moved. */
let held = 0;

/**
 * Counts what is remembered of a folder's content, from the first entry to the end of the work with it. A listing without
 * end, from a broken or hostile server, fails there, and not the whole program.
 */
export class TreeMemory implements Disposable {
  private bytes = 0;

  add(path: string): void {
    const more = ENTRY_BYTES + path.length;
    this.bytes += more;
    held += more;
    if (held > MOST_BYTES) throw new TransferError('SFTP_TRANSFER_LIMIT');
  }

  [Symbol.dispose](): void {
    held -= this.bytes;
    this.bytes = 0;
  }
}
