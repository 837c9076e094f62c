/**
 * The one way to put a file on a server. At every moment its name holds the whole old content or the whole new one: the
 * new one arrives beside it, is compared with what was sent, and then takes its place. The old file keeps its owner, its
 * rights, its other names and its access list.
 *
 *     const overwritten = await putFile(files, server, path, contentOf(files, bytes), { overwrite: true });
 *
 * Fails with a `PutError`, with what the server refuses, or with what `send` throws. A line that is lost on the way costs
 * nothing: the next connection with the server tidies up, or copies to its end what had begun.
 */
import { posix } from 'node:path';
import { ORDINARY_RIGHTS, OWNER_FILLS } from '../../common/file_rights';
import type { OpenServer } from '../server/open_server';
import { isRefused, type RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { STATUS_CODE } from '../server/sftp_numbers';
import { CopyBeside, type KeptPart } from '../storage/kept_part';
import { PutError } from './put_error';
import { besidePath, copyInto, hasMoreThanRights, takeName } from './take_place';
import { removeBeside } from './trees';

/**
 * Up to this size the server copies the new content into the old file, so that a container which mounts that
 * file sees it. A larger file takes the old one's name, which takes no time.
 */
const COPIED_BYTES = 4 * 1024 * 1024;
/**
 * Many servers take no more in one request. All requests leave together, so that the distance doesn't count.
 */
const PIECE_BYTES = 32 * 1024;
const TEMPORARY_FOLDER = '/tmp';

export interface Content {
  size: number;
  /** Writes the bytes from `start` to `end` to the same place in an open file of the server. */
  send(file: Buffer, start: number, end: number): Promise<void>;
  /** The file's time in seconds since 1970, for one that keeps its time. */
  modified?: number | undefined;
  /** Set for a large file whose transfer may be cut off and go on later. */
  part?: KeptPart | undefined;
  /** `send` asks for everything at once, so that later requests needn't wait for the answers. */
  leavesAtOnce?: boolean;
}

export interface PutOptions {
  /** Replaces a file that exists. Otherwise `putFile` fails. */
  overwrite?: boolean;
  /**
   * The most rights that a new file gets; it has fewer where the server says so. Without them the server
   * decides alone.
   */
  rights?: number;
  /** The person has agreed to risk the old content where there is no room for both. */
  mayRiskOld?: boolean;
  /**
   * Called when the new content has arrived whole under a temporary name, for a last look at it and at what
   * it is about to replace.
   */
  beforeChange?(arrived: string): Promise<void>;
  /** Called right before the old file changes, in whatever way. */
  requireOld?(): Promise<void>;
}

/** Where a path leads, and what is there. */
export interface PutTarget {
  path: string;
  old: RemoteStats | null;
}

export function contentOf(files: RemoteFiles, bytes: Buffer): Content {
  return {
    size: bytes.length,
    leavesAtOnce: true,
    async send(file, start, end) {
      const count = Math.ceil((end - start) / PIECE_BYTES);
      const starts = Array.from({ length: count }, (_, at) => start + at * PIECE_BYTES);
      const write = (at: number) =>
        files.write(file, at, bytes.subarray(at, Math.min(at + PIECE_BYTES, end)));
      await Promise.all(starts.map(write));
    },
  };
}

/** Puts a file on a server, and tells whether it has replaced another one. */
export async function putFile(
  files: RemoteFiles,
  server: OpenServer,
  path: string,
  content: Content,
  options: PutOptions = {},
): Promise<boolean> {
  return putAt(files, server, await findPutTarget(files, path), content, options);
}

/** Like `putFile`, for callers that look at the old file first. */
export async function putAt(
  files: RemoteFiles,
  server: OpenServer,
  { path, old }: PutTarget,
  content: Content,
  options: PutOptions,
): Promise<boolean> {
  if (old && !options.overwrite) throw new PutError('FILE_EXISTS');
  if (old && !old.isFile()) throw new PutError('NO_FILE');
  const putting = new Putting(files, server, path, content, options);
  await (old ? putting.replace(old) : putting.create());
  return old !== null;
}

/**
 * Finds out where a path leads. Links are followed once, so that none which changes meanwhile leads anywhere
 * else.
 */
export async function findPutTarget(files: RemoteFiles, path: string): Promise<PutTarget> {
  const [found, folder] = await Promise.all([files.findItself(path), files.realPath(posix.dirname(path))]);
  if (!found?.isSymbolicLink()) return { path: posix.join(folder, posix.basename(path)), old: found };
  const target = await files.realPath(path);
  return { path: target, old: await files.lstat(target) };
}

/** New content that has arrived whole under a temporary name. */
interface Arrived {
  path: string;
  beside: CopyBeside;
  facts: RemoteStats;
}

class Putting {
  private readonly folder: string;
  private readonly isSmall: boolean;

  constructor(
    private readonly files: RemoteFiles,
    private readonly server: OpenServer,
    private readonly target: string,
    private readonly content: Content,
    private readonly options: PutOptions,
  ) {
    this.folder = posix.dirname(target);
    this.isSmall = content.size <= COPIED_BYTES;
  }

  async create(): Promise<void> {
    const { files, target, options } = this;
    const { rights } = options;
    const arrived = await this.sendTo(this.folder, rights === undefined ? undefined : rights | OWNER_FILLS);
    const isCreated = await this.withArrived(arrived, async ({ path, facts }) => {
      const own = facts.mode & ORDINARY_RIGHTS;
      // Some servers give a new file whatever rights they like.
      if (rights !== undefined && (own & ~rights) !== 0) await files.setRights(path, own & rights);
      await options.beforeChange?.(path);
      try {
        await files.rename(path, target);
        return true;
      } catch (error) {
        // The folder has gone, or has another name by now.
        if (!isRefused(error) || isRefused(error, STATUS_CODE.NO_SUCH_FILE)) throw error;
        if (await files.findItself(target)) throw new PutError('FILE_EXISTS');
        return false;
      }
    });
    if (isCreated) return;
    // In some folders nothing may be renamed, so the content is sent anew under the file's own name.
    try {
      await sendNew(files, target, this.content, rights);
    } catch (error) {
      await files.remove(target).catch(() => nameHalfFile(error));
      throw error;
    }
  }

  async replace(old: RemoteStats): Promise<void> {
    const { options } = this;
    // Checked before a large file is sent, since that takes long.
    if (!this.isSmall) await this.requireWritable();
    const arrived = await this.sendBeside();
    const isReplaced =
      arrived &&
      (await this.withArrived(arrived, async () => {
        await options.beforeChange?.(arrived.path);
        await options.requireOld?.();
        return this.install(arrived, old);
      }));
    if (!arrived) await options.requireOld?.();
    if (!isReplaced) await this.sendInto();
  }

  /** Fails for a protected file, which keeps its content even where its folder would let it be replaced. */
  private async requireWritable(): Promise<void> {
    try {
      await this.files.withFile(this.target, 'write', async () => {});
    } catch (error) {
      // Nobody can write into a program that runs, and yet it can be replaced.
      if (!isRefused(error, STATUS_CODE.FAILURE)) throw error;
    }
  }

  /**
   * Sends the new content to a temporary name. Gives null when there is no place for it but the old file's
   * own.
   */
  private async sendBeside(): Promise<Arrived | null> {
    const { files, folder, content, isSmall, options } = this;
    try {
      const free = isSmall ? null : await files.freeBytes(folder);
      if (free !== null && free < content.size - (content.part?.arrivedEarlier ?? 0))
        throw new PutError('FILE_NO_SPACE');
      // Nobody else may read the new content before it has the old file's rights.
      return await this.sendTo(folder, OWNER_FILLS);
    } catch (error) {
      if (isSmall && (isRefused(error) || isNoSpace(error))) return this.sendToTemporaryFolder();
      if (isNoSpace(error) && !options.mayRiskOld) throw new PutError('FILE_NO_ROOM_BESIDE');
      if (isNoSpace(error) || isRefused(error)) return null;
      throw error;
    }
  }

  private async sendToTemporaryFolder(): Promise<Arrived | null> {
    try {
      return await this.sendTo(TEMPORARY_FOLDER, OWNER_FILLS);
    } catch (error) {
      if (isRefused(error) || isNoSpace(error)) return null;
      throw error;
    }
  }

  private async sendTo(folder: string, newRights?: number): Promise<Arrived> {
    const { files, content, server } = this;
    const remove = (path: string) => removeBeside(files, server, path);
    const beside = content.part ?? new CopyBeside({ place: server.place, remove });
    const { path, done } = await beside.begin(besidePath(folder));
    try {
      return { path, beside, facts: await sendNew(files, path, content, newRights, done) };
    } catch (error) {
      await beside.end(error);
      throw error;
    }
  }

  /** Puts the new content in the old file's place. Gives false when the old file stands as it was. */
  private async install({ path, facts }: Arrived, old: RemoteStats): Promise<boolean> {
    const { files, server, target, content, isSmall, options } = this;
    const mayRename = posix.dirname(path) === this.folder;
    const rename = async () => {
      if (!mayRename || (await hasMoreThanRights(server, target))) return false;
      return takeName(files, server, { ...facts, path }, target, old);
    };
    if (!isSmall && (await rename())) return true;
    const copied = await copyInto(files, server, { path, size: content.size }, target, old);
    if (copied === 'done') return true;
    if (isSmall) {
      await this.requireWritable();
      return rename();
    }
    if (copied === 'refused' && !options.mayRiskOld) throw new PutError('FILE_NO_ROOM_BESIDE');
    return false;
  }

  /** Removes the new content after `use`, unless `use` says that it is no longer there. */
  private async withArrived(arrived: Arrived, use: (arrived: Arrived) => Promise<boolean>): Promise<boolean> {
    const { beside } = arrived;
    try {
      const isTaken = await use(arrived);
      if (isTaken) beside.forget();
      else await beside.discard();
      return isTaken;
    } catch (error) {
      await beside.end(error);
      throw error;
    }
  }

  /**
   * Writes over the old content. Begins with what needs new room, so that a full disk costs nothing of the
   * old content.
   */
  private async sendInto(): Promise<void> {
    const { files, target, content } = this;
    const { size } = content;
    await files.withFile(target, 'write', async (file) => {
      const { size: oldSize, hasSize } = await files.statsOf(file);
      try {
        if (size > oldSize) await content.send(file, oldSize, size).catch(nameFullDisk);
      } catch (error) {
        if (!hasSize) nameHalfFile(error);
        await files.setSize(file, oldSize).catch(nameHalfFile);
        throw error;
      }
      try {
        await content.send(file, 0, Math.min(oldSize, size));
        if (oldSize > size || !hasSize) await files.setSize(file, size);
      } catch (error) {
        nameHalfFile(error);
      }
    });
  }
}

/** Sends a file under a name that nothing has, and compares what is stored with what was sent. */
export async function sendNew(
  files: RemoteFiles,
  path: string,
  content: Content,
  rights?: number,
  /** So many bytes of the file are there from an earlier attempt. */
  done = 0,
): Promise<RemoteStats> {
  const file = await files.open(path, done > 0 ? 'write' : 'create', rights);
  let lastRequests: [facts: Promise<RemoteStats>, ...others: Promise<unknown>[]] | undefined;
  try {
    const sent = content.send(file, done, content.size).catch(nameFullDisk);
    if (!content.leavesAtOnce) await sent;
    // The new content must be on the server's disk before it replaces the old one, so that a power cut can't
    // lose both. The close follows these requests at once, and is done after them.
    const durable = files.sync(file);
    const timed = content.modified === undefined ? [] : [files.setTime(file, content.modified)];
    lastRequests = [files.statsOf(file), sent, durable, ...timed];
  } finally {
    await Promise.all([...(lastRequests ?? []), files.close(file)]);
  }
  const isWhole = ({ hasSize, size }: RemoteStats) => !hasSize || size === content.size;
  const facts = await lastRequests[0];
  // Some servers answer a request while they are still at the one before, so the size is looked at again.
  if (!isWhole(facts) && !(content.leavesAtOnce && isWhole(await files.lstat(path))))
    throw new PutError('FILE_NOT_STORED');
  return facts;
}

const isNoSpace = (error: unknown) => error instanceof PutError && error.code === 'FILE_NO_SPACE';

/**
 * The protocol has no code for a full disk, and hardly anything else keeps a server from writing into an open
 * file.
 */
function nameFullDisk(error: unknown): never {
  throw isRefused(error) ? new PutError('FILE_NO_SPACE', { cause: error }) : error;
}

function nameHalfFile(cause: unknown): never {
  throw new PutError('FILE_INCOMPLETE', { cause });
}
