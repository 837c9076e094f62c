import { readFile } from 'node:fs/promises';
import { systemPath } from '../../../common/byte_names';
import { startThread } from '../../../common/thread';
import type { FoundFile } from './folder_tree';

export interface ReadFile extends FoundFile {
  /**
   * The content of a small file. Undefined for a larger one, and for one that can't be read, which is
   * reported when it is sent.
   */
  bytes?: Buffer | undefined;
}

/** So many small files are read together, which is less work than one by one. */
const FILES_AHEAD = 32;
const SMALL_BYTES = 256 * 1024;
/** For fewer files a thread isn't worth its start. */
const FILES_FOR_THREAD = 200;

export const isSmall = ({ size }: { size: number }) => size <= SMALL_BYTES;

/**
 * Gives files one by one, the small ones with their content. The content is read while the files before are
 * on their way, since a disk takes longer than a line.
 */
export async function* readAhead(files: FoundFile[]): AsyncGenerator<ReadFile> {
  using thread = files.length < FILES_FOR_THREAD ? undefined : new ReadingThread();
  const readFrom = (start: number) => {
    const some = files.slice(start, start + FILES_AHEAD);
    // The first files are read before a thread has started.
    return thread && start > 0 ? thread.read(some) : Promise.all(some.map(readSmall));
  };
  let ahead = readFrom(0);
  for (let start = 0; start < files.length; start += FILES_AHEAD) {
    const read = await ahead;
    ahead = readFrom(start + FILES_AHEAD);
    yield* read;
  }
}

async function readSmall(file: FoundFile): Promise<ReadFile> {
  const bytes = isSmall(file) ? await readFile(systemPath(file.path)).catch(() => undefined) : undefined;
  return { ...file, bytes };
}

/** Reads files in a thread, one batch after the other. */
class ReadingThread implements Disposable {
  private readonly thread = startThread('small_files_thread');
  private readonly ended = new Promise<never[]>((resolve) => {
    this.thread.on('error', (error) => console.error(error)).once('exit', () => resolve([]));
  });

  async read(files: FoundFile[]): Promise<ReadFile[]> {
    const answer = new Promise<(Uint8Array | undefined)[]>((resolve) => this.thread.once('message', resolve));
    this.thread.postMessage(files.map((file) => (isSmall(file) ? file.path : undefined)));
    const contents = await Promise.race([answer, this.ended]);
    return files.map((file, at) => {
      const bytes = contents[at];
      return { ...file, bytes: bytes && Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length) };
    });
  }

  [Symbol.dispose](): void {
    void this.thread.terminate();
  }
}
