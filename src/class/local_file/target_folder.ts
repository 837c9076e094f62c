import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { LocalError } from '../../local/local_error';

/** Linux's O_PATH, which Node doesn't define. It opens a folder without needing the right to read it. */
export const PATH_ONLY = 0x200000;
/** Linux's O_TMPFILE, which Node doesn't define. */
const NAMELESS = 0x400000 | constants.O_DIRECTORY;

/**
 * The folder that a change is made in. On Linux it is held open until the block ends, so that no other folder
 * can take its place meanwhile; elsewhere the helper compares it at the last moment.
 */
export class TargetFolder implements Disposable {
  private constructor(
    /** The path after following all links. */
    readonly path: string,
    readonly info: BigIntStats,
    private readonly handle: FileHandle | null,
  ) {}

  /** Throws if the path leads to another folder than the one that was looked at. */
  static async open(path: string, info: BigIntStats): Promise<TargetFolder> {
    const flags = PATH_ONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW;
    const handle = process.platform === 'linux' ? await open(systemPath(path), flags) : null;
    const folder = new TargetFolder(path, info, handle);
    try {
      await folder.requireInPlace();
      return folder;
    } catch (error) {
      folder[Symbol.dispose]();
      throw error;
    }
  }

  /** Handed to the helper, so that it reaches the same folder. */
  get descriptor(): { parentDescriptor?: number } {
    return this.handle ? { parentDescriptor: this.handle.fd } : {};
  }

  /** The path of a name in the folder, which works even if the folder has been moved. */
  reach(name: string): string | Buffer {
    return systemPath(join(this.handle ? descriptorPath(this.handle) : this.path, name));
  }

  /**
   * Creates a file without a name in the folder, which only this user can read. After a crash nothing of it
   * is left. Null where the system or the disk doesn't support such files.
   */
  async createNameless(): Promise<FileHandle | null> {
    if (!this.handle) return null;
    const flags = NAMELESS | constants.O_RDWR;
    return open(descriptorPath(this.handle), flags, 0o600).catch(() => null);
  }

  async requireInPlace(): Promise<void> {
    const now = await stat(systemPath(this.path), { bigint: true });
    const held = (await this.handle?.stat({ bigint: true })) ?? now;
    if (!isSameNode(now, this.info) || !isSameNode(held, this.info))
      throw new LocalError('LOCAL_FILE_CHANGED');
  }

  [Symbol.dispose](): void {
    void this.handle?.close();
  }
}

/** On Linux, a path that leads to an open file or folder, wherever it is now. */
export const descriptorPath = ({ fd }: FileHandle) => `/proc/${process.pid}/fd/${fd}`;

export const isSameNode = (one: BigIntStats, other: BigIntStats) =>
  one.dev === other.dev && one.ino === other.ino;
