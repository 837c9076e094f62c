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
 * Up to this size the server copies what has arrived into the old file, so that a container which mounts that file sees
 * the new content. A larger one takes the old one's name, which takes no time.
 */
const COPIED_BYTES = 4 * 1024 * 1024;
/** Many servers take no more at once; with all pieces on their way the distance doesn't count. */
const PIECE_BYTES = 32 * 1024;
const TEMPORARY_FOLDER = '/tmp';

export interface Content {
  size: number;
  /** Writes the bytes from `start` to `end` to the same place in an open file of the server. */
  send(file: Buffer, start: number, end: number): Promise<void>;
  /** Seconds since 1970, for a file that keeps its time. */
  modified?: number | undefined;
  /** Of a large one that may be cut off and go on later. */
  part?: KeptPart | undefined;
  /** `send` asks for everything at once, so that what comes after it needn't wait for the answers. */
  leavesAtOnce?: boolean;
}

export interface PutOptions {
  /** Without it, a file that exists stays as it is. */
  overwrite?: boolean;
  /** A new file never has more than these, and less where the server says so; without them it decides alone. */
  rights?: number;
  /** The person has agreed to risk the old content where there is no room for both. */
  mayRiskOld?: boolean;
  /** Called when all has arrived beside, for a last look at that and at what is about to be replaced. */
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

/** Tells whether something was replaced. */
export async function putFile(
  files: RemoteFiles,
  server: OpenServer,
  path: string,
  content: Content,
  options: PutOptions = {},
): Promise<boolean> {
  return putAt(files, server, await findPutTarget(files, path), content, options);
}

/** The same for whoever looks at the old file first. */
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

/** Links are followed once, so that none which changes meanwhile leads anywhere else. */
export async function findPutTarget(files: RemoteFiles, path: string): Promise<PutTarget> {
  const [found, folder] = await Promise.all([files.findItself(path), files.realPath(posix.dirname(path))]);
  if (!found?.isSymbolicLink()) return { path: posix.join(folder, posix.basename(path)), old: found };
  const target = await files.realPath(path);
  return { path: target, old: await files.lstat(target) };
}

/** What lies beside, whole. */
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
      // There are servers that give a new file whatever they like.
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
    // There are folders in which nothing may be renamed.
    try {
      await sendNew(files, target, this.content, rights);
    } catch (error) {
      await files.remove(target).catch(() => nameHalfFile(error));
      throw error;
    }
  }

  async replace(old: RemoteStats): Promise<void> {
    const { options } = this;
    // Before all that is sent, where that takes long.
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

  /** A file that is protected keeps its content, also where its folder would let it be replaced. */
  private async requireWritable(): Promise<void> {
    try {
      await this.files.withFile(this.target, 'write', async () => {});
    } catch (error) {
      // Into a program that runs nobody can write, and yet it can be replaced.
      if (!isRefused(error, STATUS_CODE.FAILURE)) throw error;
    }
  }

  /** Null when there is no place for it but the old file's own. */
  private async sendBeside(): Promise<Arrived | null> {
    const { files, folder, content, isSmall, options } = this;
    try {
      const free = isSmall ? null : await files.freeBytes(folder);
      if (free !== null && free < content.size - (content.part?.arrivedEarlier ?? 0))
        throw new PutError('FILE_NO_SPACE');
      // Nobody else's to read before it has the old one's rights.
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

  /** False when the old file stands as it was. */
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

  /** Removes it afterwards, unless `use` says that it lies there no more. */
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

  /** Begins with what needs new room, so that a full disk costs nothing of the old content. */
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
  /** So many bytes are there from an earlier attempt. */
  done = 0,
): Promise<RemoteStats> {
  const file = await files.open(path, done > 0 ? 'write' : 'create', rights);
  let lastRequests: [facts: Promise<RemoteStats>, ...others: Promise<unknown>[]] | undefined;
  try {
    const sent = content.send(file, done, content.size).catch(nameFullDisk);
    if (!content.leavesAtOnce) await sent;
    // No power cut on the server may find the old content replaced by what isn't on the disk yet. The close follows at
    // once, and is done after them.
    const durable = files.sync(file);
    const timed = content.modified === undefined ? [] : [files.setTime(file, content.modified)];
    lastRequests = [files.statsOf(file), sent, durable, ...timed];
  } finally {
    await Promise.all([...(lastRequests ?? []), files.close(file)]);
  }
  const isWhole = ({ hasSize, size }: RemoteStats) => !hasSize || size === content.size;
  const facts = await lastRequests[0];
  // Some servers answer one request while they are still at the one before.
  if (!isWhole(facts) && !(content.leavesAtOnce && isWhole(await files.lstat(path))))
    throw new PutError('FILE_NOT_STORED');
  return facts;
}

const isNoSpace = (error: unknown) => error instanceof PutError && error.code === 'FILE_NO_SPACE';

/** The protocol has no word for it, and hardly anything else keeps a server from writing into an open file. */
function nameFullDisk(error: unknown): never {
  throw isRefused(error) ? new PutError('FILE_NO_SPACE', { cause: error }) : error;
}

function nameHalfFile(cause: unknown): never {
  throw new PutError('FILE_INCOMPLETE', { cause });
}
