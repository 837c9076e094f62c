import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { LocalError } from '../../local/local_error';
import { realPathOf } from '../../local/real_path';

const isWindows = process.platform === 'win32';
/**
 * The path is free of links already, so none is followed; and opening a pipe doesn't wait for its other end.
 */
export const READ = isWindows
  ? constants.O_RDONLY
  : constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Files are read in pieces of this size, so that a cancel is noticed between two of them. */
const CHUNK_BYTES = 64 * 1024;

/**
 * A file that is open for reading. It can check that the file hasn't been changed or replaced since it was
 * opened.
 */
export class OpenFile {
  private constructor(
    readonly path: string,
    /** The path after following all links. */
    readonly realPath: string,
    /** The state of the file when it was opened. */
    readonly info: BigIntStats,
    readonly handle: FileHandle,
  ) {}

  /** Opens an ordinary file, also through links; anything else is refused. */
  static async open(path: string, signal: AbortSignal): Promise<OpenFile> {
    const realPath = await realPathOf(path);
    const info = await stat(systemPath(realPath), { bigint: true });
    if (!info.isFile()) throw new LocalError('LOCAL_FILE_UNSUPPORTED');
    signal.throwIfAborted();
    const file = new OpenFile(path, realPath, info, await open(systemPath(realPath), READ));
    try {
      if (!isUnchanged(info, await file.handle.stat({ bigint: true }))) throw changed();
      signal.throwIfAborted();
      return file;
    } catch (error) {
      await file.handle.close();
      throw error;
    }
  }

  /** Reads exactly this many bytes, and throws if the file has become shorter. */
  async read(position: number, length: number, signal: AbortSignal): Promise<Buffer> {
    const bytes = Buffer.allocUnsafe(length);
    for (let done = 0; done < length; ) {
      signal.throwIfAborted();
      const most = Math.min(CHUNK_BYTES, length - done);
      const { bytesRead } = await this.handle.read(bytes, done, most, position + done);
      if (bytesRead === 0) throw changed();
      done += bytesRead;
    }
    return bytes;
  }

  /** Throws if the path leads to another file by now, or the file has been written to. */
  async requireUnchanged(): Promise<void> {
    const realPath = await realPathOf(this.path);
    if (
      realPath !== this.realPath ||
      !isUnchanged(this.info, await stat(systemPath(realPath), { bigint: true }))
    )
      throw changed();
    await this.requireUnwritten();
  }

  /** Waits for a read that is running. */
  close(): Promise<void> {
    return this.handle.close();
  }

  async requireUnwritten(): Promise<void> {
    if (!isUnchanged(this.info, await this.handle.stat({ bigint: true }))) throw changed();
  }
}

/** Compares two states of a file. A change of its owner or rights also changes `ctimeNs`. */
export function isUnchanged(before: BigIntStats, now: BigIntStats): boolean {
  return (
    // On Windows only an open file has its volume's number.
    (isWindows || before.dev === now.dev) &&
    before.ino === now.ino &&
    before.mode === now.mode &&
    before.size === now.size &&
    before.mtimeNs === now.mtimeNs &&
    before.ctimeNs === now.ctimeNs
  );
}

const changed = () => new LocalError('LOCAL_FILE_CHANGED');
