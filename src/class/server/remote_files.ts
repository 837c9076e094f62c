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

/** The server has refused a request, or didn't live to answer it. */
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

/** The server has said no to a request. */
export const isRefused = (error: unknown, code?: number): boolean => {
  const told = (error as { code?: unknown }).code;
  return code === undefined ? typeof told === 'number' : told === code;
};

const nullFor = (code: number) => (error: unknown) => {
  if (error instanceof RemoteFileError && error.code === code) return null;
  throw error;
};
/** A path that may not be looked at is no missing one. */
const nullWhenMissing = nullFor(STATUS_CODE.NO_SUCH_FILE);
const nullAtEnd = nullFor(STATUS_CODE.EOF);

/** The file requests of one session, with promises for their answers. */
export class RemoteFiles {
  constructor(private readonly client: Pick<ServerClient, 'call'>) {}

  /** The same for work that may end before the session does: then it gets no further, but lets go of what it opened. */
  until(signal: AbortSignal): RemoteFiles {
    const { client } = this;
    return new RemoteFiles({
      call: (method, args, limits) =>
        signal.aborted && args[0] !== 'close'
          ? Promise.reject(signal.reason)
          : untilAborted(signal, client.call(method, args, limits)),
    });
  }

  /** Of what a link leads to. */
  stat(path: string): Promise<RemoteStats> {
    return this.askStats('stat', path);
  }

  /** Of the path itself. */
  lstat(path: string): Promise<RemoteStats> {
    return this.askStats('lstat', path);
  }

  /** What is at the path, links followed; null when there is nothing. */
  find(path: string): Promise<RemoteStats | null> {
    return this.stat(path).catch(nullWhenMissing);
  }

  /** The same of the path itself, so that a link to nowhere is something. */
  findItself(path: string): Promise<RemoteStats | null> {
    return this.lstat(path).catch(nullWhenMissing);
  }

  realPath(path: string): Promise<string> {
    return this.ask('realpath', path);
  }

  /** What the page is told of a directory's files, `without` those of some names. */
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

  /** What a link says, whether or not there is something. */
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

  /** Some more entries of an open directory; null at its end. */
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

  /** The same in the place of what has the new name. False on servers that can't. */
  async renameOver(path: string, newPath: string): Promise<boolean> {
    return (await this.askExtension('ext_openssh_rename', path, newPath)) !== null;
  }

  /** Of the disk that the path is on; null where the server doesn't tell. */
  async freeBytes(path: string): Promise<number | null> {
    type Disk = Record<'f_frsize' | 'f_blocks' | 'f_bfree', number>;
    const disk = await this.askExtension<Disk>('ext_openssh_statvfs', path);
    // Some have no size, and take files all the same.
    return disk?.f_blocks ? disk.f_frsize * disk.f_bfree : null;
  }

  /** A file, or a link itself. */
  remove(path: string): Promise<void> {
    return this.ask('unlink', path);
  }

  /** Only an empty one. */
  removeDirectory(path: string): Promise<void> {
    return this.ask('rmdir', path);
  }

  async removeIfThere(path: string): Promise<void> {
    await this.remove(path).catch(nullWhenMissing);
  }

  /** A new file gets the rights, or those that the server gives. */
  open(path: string, mode: FileMode, rights?: number): Promise<Buffer> {
    return this.ask('open', path, MODES[mode], rightsOf(rights));
  }

  /** A file or a directory. */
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
    // All that was to be read has come by then, and a far server takes its time to say that it has closed the file.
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

  /** In seconds since 1970. Some servers keep their own, which costs nothing but that. */
  async setTime(file: Buffer, seconds: number): Promise<void> {
    await this.ask('fsetstat', file, { atime: seconds, mtime: seconds }).catch((error) => {
      if (!isRefused(error)) throw error;
    });
  }

  /** May give less than was asked for; nothing at the file's end. */
  read(file: Buffer, position: number, length: number): Promise<Buffer> {
    return this.client.call('read', [file, position, length]).catch((error) => refuse(error));
  }

  write(file: Buffer, position: number, block: Buffer): Promise<void> {
    return this.client.call('write', [file, position, block]).catch((error) => refuse(error));
  }

  /** Null where the server has no such request. */
  private async askExtension<T>(request: PlainRequest, ...args: unknown[]): Promise<T | null> {
    try {
      return await this.ask<T>(request, ...args);
    } catch (error) {
      const { code, message } = error as RemoteFileError;
      // The library's own words for it.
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

/** What a server says without words of its own. */
const ANSWERS = new Map<unknown, [usual: RegExp, text: PlainTextCode]>([
  // The library's word for a connection that ended before the answer.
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
  /** Leaves what is there until it is written over. */
  write: OPEN_MODE.WRITE,
  /** Fails when there is something. */
  create: OPEN_MODE.WRITE | OPEN_MODE.CREAT | OPEN_MODE.EXCL,
  /** Begins anew, whatever is there. */
  replace: OPEN_MODE.WRITE | OPEN_MODE.CREAT | OPEN_MODE.TRUNC,
};

export type FileMode = keyof typeof MODES;

const rightsOf = (rights?: number) => (rights === undefined ? {} : { mode: rights });
