import { CodedError, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { reasonOf } from '../../common/tell_failure';
import { untilAborted } from '../../common/until_aborted';
import type { PlainTextCode } from '../../rules/texts';
import { PackedList } from '../../types/packed_list';
import type { RemoteEntry } from '../../types/remote_file';
import { NO_ANSWER } from '../../types/service_result';
import type { ServerClient } from './connection';
import { type RemoteFacts, type RemoteFileEntry, RemoteStats } from './remote_stats';
import { OPEN_MODE, STATUS_CODE } from './sftp_numbers';
import type { PlainRequest } from './thread/thread_client';

/** The server has refused a request, or the connection ended before the answer. */
class RemoteFileError extends Refusal {
  constructor(
    readonly reason: string,
    /** The protocol's number for the failure; none when the connection has gone. */
    readonly code: unknown,
    path?: string,
  ) {
    super(path ? say('REASON_ABOUT', { reason, subject: path }) : reason);
  }
}

/** Why something failed at a file, for a list of several: its path comes first, and once. */
export function failureAt(path: string, error: unknown): string {
  const reason = error instanceof RemoteFileError ? error.reason : reasonOf(error);
  return say('REASON_AT', { path, reason });
}

/** Tells whether the server has refused a request, for the reason with this code if one is given. */
export const isRefused = (error: unknown, code?: number): boolean => {
  const told = (error as { code?: unknown }).code;
  return code === undefined ? typeof told === 'number' : told === code;
};

const nullFor = (code: number) => (error: unknown) => {
  if (error instanceof RemoteFileError && error.code === code) return null;
  throw error;
};
/**
 * Gives null only when the server says that there is no such file: one that may not be looked at does exist.
 */
const nullWhenMissing = nullFor(STATUS_CODE.NO_SUCH_FILE);
const nullAtEnd = nullFor(STATUS_CODE.EOF);

/** The file requests of one session, with promises for their answers. */
export class RemoteFiles {
  constructor(private readonly client: Pick<ServerClient, 'call'>) {}

  /**
   * Gives the same requests for work that may end before the session does. After the signal they fail, but
   * what is open can still be closed.
   */
  until(signal: AbortSignal): RemoteFiles {
    const { client } = this;
    return new RemoteFiles({
      call: (method, args, limits) =>
        signal.aborted && args[0] !== 'close'
          ? Promise.reject(signal.reason)
          : untilAborted(signal, client.call(method, args, limits)),
    });
  }

  /** Describes what is at the path. Links are followed. */
  stat(path: string): Promise<RemoteStats> {
    return this.askStats('stat', path);
  }

  /** Describes the path itself, also when it is a link. */
  lstat(path: string): Promise<RemoteStats> {
    return this.askStats('lstat', path);
  }

  /** Like `stat`, but null when there is nothing. */
  find(path: string): Promise<RemoteStats | null> {
    return this.stat(path).catch(nullWhenMissing);
  }

  /** Like `lstat`, but null when there is nothing. A link to nowhere counts as something. */
  findItself(path: string): Promise<RemoteStats | null> {
    return this.lstat(path).catch(nullWhenMissing);
  }

  realPath(path: string): Promise<string> {
    return this.ask('realpath', path);
  }

  /** Lists a directory for the page, `without` the files of some names. */
  async list(directory: string, without: string[] = []): Promise<PackedList<RemoteEntry>> {
    const listing = this.client.call('listDirectory', [directory, without]);
    return new PackedList(await listing.catch((error) => refuse(error, directory)));
  }

  /** Fails when the name is taken. */
  makeDirectory(path: string, rights?: number): Promise<void> {
    return this.ask('mkdir', path, rightsOf(rights));
  }

  setRights(path: string, rights: number): Promise<void> {
    return this.ask('chmod', path, rights);
  }

  setOwner(path: string, uid: number, gid: number): Promise<void> {
    return this.ask('chown', path, uid, gid);
  }

  /** Gives the path that a link holds, whether or not there is something. */
  readLink(path: string): Promise<string> {
    return this.ask('readlink', path);
  }

  /** Fails when the path is taken. */
  makeLink(text: string, path: string): Promise<void> {
    return this.ask('symlink', text, path);
  }

  openDirectory(path: string): Promise<Buffer> {
    return this.ask('opendir', path);
  }

  /** Gives some more entries of an open directory; null at its end. */
  readDirectory(directory: Buffer): Promise<RemoteFileEntry[] | null> {
    const entries = this.ask<RemoteFileEntry[]>('readdir', directory).then((found) =>
      found.map((entry) => ({ ...entry, attrs: new RemoteStats(entry.attrs) })),
    );
    return entries.catch(nullAtEnd);
  }

  /** Fails when the new name exists. */
  rename(path: string, newPath: string): Promise<void> {
    return this.ask('rename', path, newPath);
  }

  /** Like `rename`, but replaces what has the new name. Gives false on servers that can't. */
  async renameOver(path: string, newPath: string): Promise<boolean> {
    return (await this.askExtension('ext_openssh_rename', path, newPath)) !== null;
  }

  /** Tells whether two folders are on different disks; false where the server doesn't say, or one of them is missing. */
  async areOnTwoDisks(one: string, other: string): Promise<boolean> {
    const find = (folder: string) =>
      this.diskOf(folder).catch((error) => {
        if (isRefused(error)) return null;
        throw error;
      });
    const [first, second] = await Promise.all([find(one), find(other)]);
    return first !== null && second !== null && first.f_sid !== second.f_sid;
  }

  private diskOf(path: string) {
    type Disk = Record<'f_frsize' | 'f_blocks' | 'f_bfree' | 'f_sid', number>;
    return this.askExtension<Disk>('ext_openssh_statvfs', path);
  }

  /** The free space of the disk that the path is on; null where the server doesn't tell. */
  async freeBytes(path: string): Promise<number | null> {
    const disk = await this.diskOf(path);
    // Some disks tell no size, and take files all the same.
    return disk?.f_blocks ? disk.f_frsize * disk.f_bfree : null;
  }

  /** Removes a file, or a link itself. */
  remove(path: string): Promise<void> {
    return this.ask('unlink', path);
  }

  /** Removes an empty directory only. */
  removeDirectory(path: string): Promise<void> {
    return this.ask('rmdir', path);
  }

  async removeIfThere(path: string): Promise<void> {
    await this.remove(path).catch(nullWhenMissing);
  }

  /** A new file gets these rights; without them, those that the server gives. */
  open(path: string, mode: FileMode, rights?: number): Promise<Buffer> {
    return this.ask('open', path, MODES[mode], rightsOf(rights));
  }

  /** Closes a file or a directory. */
  close(handle: Buffer): Promise<void> {
    return this.ask('close', handle);
  }

  /** Opens a file for `use`, and closes it however that ends. */
  async withFile<T>(path: string, mode: FileMode, use: (file: Buffer) => Promise<T>): Promise<T> {
    const file = await this.open(path, mode);
    const used = await use(file).catch(async (error) => {
      await this.close(file);
      throw error;
    });
    const closed = this.close(file);
    // After reading, nobody waits for the close: all bytes have arrived by then, and a far server takes its
    // time to answer.
    if (mode === 'read') closed.catch(() => {});
    else await closed;
    return used;
  }

  statsOf(file: Buffer): Promise<RemoteStats> {
    return this.askStats('fstat', file);
  }

  /** Makes what was written durable, where the server can be asked for it. */
  async sync(file: Buffer): Promise<void> {
    await this.askExtension('ext_openssh_fsync', file);
  }

  setSize(file: Buffer, size: number): Promise<void> {
    return this.ask('fsetstat', file, { size });
  }

  /**
   * Sets the times of an open file, or of the one at a path, in seconds since 1970. Some servers refuse that and
   * keep their own, which does no harm.
   */
  async setTime(file: Buffer | string, seconds: number): Promise<void> {
    const times = { atime: seconds, mtime: seconds };
    const set =
      typeof file === 'string' ? this.ask('setstat', file, times) : this.ask('fsetstat', file, times);
    await set.catch((error) => {
      if (!isRefused(error)) throw error;
    });
  }

  /** May give fewer bytes than were asked for, and gives none at the file's end. */
  read(file: Buffer, position: number, length: number): Promise<Buffer> {
    return this.client.call('read', [file, position, length]).catch((error) => refuse(error));
  }

  write(file: Buffer, position: number, block: Buffer): Promise<void> {
    return this.client.call('write', [file, position, block]).catch((error) => refuse(error));
  }

  /** Gives null where the server has no such request. */
  private async askExtension<T>(request: PlainRequest, ...args: unknown[]): Promise<T | null> {
    try {
      return await this.ask<T>(request, ...args);
    } catch (error) {
      const { code, message } = error as RemoteFileError;
      // The library's message for a request that the server doesn't have.
      if (code === STATUS_CODE.OP_UNSUPPORTED || message.includes('not support this extended')) return null;
      throw error;
    }
  }

  private async askStats(request: PlainRequest, target: string | Buffer): Promise<RemoteStats> {
    return new RemoteStats(await this.ask<RemoteFacts>(request, target));
  }

  private ask<T>(request: PlainRequest, ...args: unknown[]): Promise<T> {
    const [target] = args;
    const refuseIt = (error: Error) => refuse(error, typeof target === 'string' ? target : undefined);
    return this.client.call('ask', [request, ...args]).catch(refuseIt) as Promise<T>;
  }
}

/** Texts for the failures that servers report in their usual words, which explain nothing. */
const ANSWERS = new Map<unknown, [usual: RegExp, text: PlainTextCode]>([
  // The library's message when the connection ended before the answer.
  [undefined, [/^No response from server$/, 'CONNECTION_BROKEN']],
  [STATUS_CODE.NO_SUCH_FILE, [/^(No such file.*)?$/i, 'NO_SUCH_FILE']],
  [STATUS_CODE.PERMISSION_DENIED, [/^(Permission denied)?$/i, 'NO_PERMISSION']],
  [STATUS_CODE.FAILURE, [/^(Failure)?$/i, 'SERVER_FAILED']],
  // OpenSSH's answer to a name that the file system doesn't take.
  [STATUS_CODE.BAD_MESSAGE, [/^(Bad message)?$/i, 'SERVER_REFUSES_NAME']],
  [STATUS_CODE.OP_UNSUPPORTED, [/^(Operation unsupported)?$/i, 'SERVER_LACKS_THIS']],
]);

function refuse({ message, code }: Error & { code?: unknown }, path?: string): never {
  if (code === NO_ANSWER) throw new CodedError(message, NO_ANSWER);
  const [usual, text] = ANSWERS.get(code) ?? [];
  if (!text || !usual?.test(message)) throw new RemoteFileError(message, code);
  throw new RemoteFileError(say(text), code, path);
}

const MODES = {
  read: OPEN_MODE.READ,
  /** Keeps the file's content until it is written over. */
  write: OPEN_MODE.WRITE,
  /** Fails when there is something at the path. */
  create: OPEN_MODE.WRITE | OPEN_MODE.CREAT | OPEN_MODE.EXCL,
  /** Makes a new file, or empties the one that is there. */
  replace: OPEN_MODE.WRITE | OPEN_MODE.CREAT | OPEN_MODE.TRUNC,
};

export type FileMode = keyof typeof MODES;

const rightsOf = (rights?: number) => (rights === undefined ? {} : { mode: rights });
