import { type FileHandle, open } from 'node:fs/promises';
import { systemPath } from '../../../common/byte_names';
import { CodedError } from '../../../common/errors';

/** Requests that are larger than 250 KB take two trips on most servers. */
const REQUEST_BYTES = 128 * 1024;

/** A piece of a file is incomplete, though neither the system nor the server has reported a failure. */
export class PieceError extends CodedError<'PIECE_MISSING' | 'PIECE_NOT_WRITTEN'> {
  constructor(code: PieceError['code']) {
    super(code, code);
  }
}

/** Asks the server to read or to take the bytes of one request. */
type AskServer = (part: Buffer, position: number) => Promise<void>;

/** A file of this machine that is moved to a server or comes from one, piece by piece. */
export class LocalFile {
  private readonly blocks: Buffer[] = [];

  private constructor(
    private readonly file: FileHandle,
    readonly size: number,
    readonly isFile: boolean,
  ) {}

  static async open(path: string, flags: string, rights?: number): Promise<LocalFile> {
    const file = await open(systemPath(path), flags, rights);
    try {
      const found = await file.stat();
      return new LocalFile(file, found.size, found.isFile());
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  sync(): Promise<void> {
    return this.file.sync();
  }

  close(): Promise<void> {
    return this.file.close();
  }

  /** Fetches a piece from the server and writes it to the file. */
  async fill(offset: number, length: number, read: AskServer): Promise<void> {
    const block = this.takeBlock(length);
    await inRequests(block, offset, read);
    for (let done = 0; done < length; ) {
      const { bytesWritten } = await this.file.write(block, done, length - done, offset + done);
      if (bytesWritten === 0) throw new PieceError('PIECE_NOT_WRITTEN');
      done += bytesWritten;
    }
    this.blocks.push(block);
  }

  /** Reads a piece of the file and sends it to the server. */
  async empty(offset: number, length: number, write: AskServer): Promise<void> {
    const block = this.takeBlock(length);
    for (let done = 0; done < length; ) {
      const { bytesRead } = await this.file.read(block, done, length - done, offset + done);
      if (bytesRead === 0) throw new PieceError('PIECE_MISSING');
      done += bytesRead;
    }
    await inRequests(block, offset, write);
    this.blocks.push(block);
  }

  /** The block of a piece that has failed isn't used again, since something may still arrive in it. */
  private takeBlock(length: number): Buffer {
    const block = this.blocks.pop();
    return block?.length === length ? block : Buffer.allocUnsafeSlow(length);
  }
}

async function inRequests(block: Buffer, offset: number, ask: AskServer): Promise<void> {
  const requests: Promise<void>[] = [];
  for (let start = 0; start < block.length; start += REQUEST_BYTES) {
    requests.push(ask(block.subarray(start, start + REQUEST_BYTES), offset + start));
  }
  await Promise.all(requests);
}
