import { type BigIntStats, constants } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { LocalError } from '../../local/local_error';

/** Linux's O_PATH, which Node doesn't name: it asks for no right to read what is opened. */
export const PATH_ONLY = 0x200000;
/** Linux's O_TMPFILE. */
const NAMELESS = 0x400000 | constants.O_DIRECTORY;

/**
 * The folder that a change is made in. Linux holds it until the block ends, so that no other one can take its
 * place on the way; elsewhere the helper compares it at the last moment.
 */
export class TargetFolder implements Disposable {
  private constructor(
    /** Without links. */
    readonly path: string,
    readonly info: BigIntStats,
    private readonly handle: FileHandle | null,
  ) {}

  /** Refuses another folder than the one that was looked at. */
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

  /** For the helper, which then reaches the same folder. */
  get descriptor(): { parentDescriptor?: number } {
    return this.handle ? { parentDescriptor: this.handle.fd } : {};
  }

  /** The path of a name in it, whatever has become of its own. */
  reach(name: string): string | Buffer {
    return systemPath(join(this.handle ? descriptorPath(this.handle) : this.path, name));
  }

  /**
   * A new file in it, for nobody else so far. It has no name, so that a crash leaves nothing of it. Null where
   * that can't be had: not every system and not every disk knows such files.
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

/** Leads to what is open on Linux, wherever that is now. */
export const descriptorPath = ({ fd }: FileHandle) => `/proc/${process.pid}/fd/${fd}`;

export const isSameNode = (one: BigIntStats, other: BigIntStats) =>
  one.dev === other.dev && one.ino === other.ino;
