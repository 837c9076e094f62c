import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { systemPath } from '../../common/byte_names';
import { LocalError } from '../../local/local_error';
import { realPathOf } from '../../local/real_path';

const isWindows = process.platform === 'win32';
/** Follows no link any more, and waits for no other end of a pipe. */
export const READ = isWindows
  ? constants.O_RDONLY
  : constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Between two of them a cancel is heard. */
const CHUNK_BYTES = 64 * 1024;

/** A file that is open for reading, and is watched for being another one than when it was opened. */
export class OpenFile {
  private constructor(
    readonly path: string,
    /** Without links. */
    readonly realPath: string,
    /** As it was found. */
    readonly info: BigIntStats,
    readonly handle: FileHandle,
  ) {}

  /** Only what is an ordinary file, by whatever links the path leads there. */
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

  /** Fewer bytes than asked for are there only when the file has become shorter. */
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

  /** The path still leads to this file, and nobody has written to it. */
  async requireUnchanged(): Promise<void> {
    const realPath = await realPathOf(this.path);
    if (
      realPath !== this.realPath ||
      !isUnchanged(this.info, await stat(systemPath(realPath), { bigint: true }))
    )
      throw changed();
    await this.requireUnwritten();
  }

  /** Waits for a read that is under way. */
  close(): Promise<void> {
    return this.handle.close();
  }

  async requireUnwritten(): Promise<void> {
    if (!isUnchanged(this.info, await this.handle.stat({ bigint: true }))) throw changed();
  }
}

/** Owner and rights can't change without the time of the last change. */
export function isUnchanged(before: BigIntStats, now: BigIntStats): boolean {
  return (
    // Windows tells the volume of an open file only.
    (isWindows || before.dev === now.dev) &&
    before.ino === now.ino &&
    before.mode === now.mode &&
    before.size === now.size &&
    before.mtimeNs === now.mtimeNs &&
    before.ctimeNs === now.ctimeNs
  );
}

const changed = () => new LocalError('LOCAL_FILE_CHANGED');
