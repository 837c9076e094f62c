import ssh2, { type FileEntryWithStats, type SFTPWrapper, type Stats } from 'ssh2';
import { Refusal } from '../../common/errors';

const { OPEN_MODE, STATUS_CODE } = ssh2.utils.sftp;

/** The server has refused a request, or didn't live to answer it. */
export class RemoteFileError extends Refusal {
  constructor(
    message: string,
    /** The protocol's number for the failure; none when the connection has gone. */
    readonly code: unknown,
  ) {
    super(message);
  }
}

const nullFor = (code: number) => (error: unknown) => {
  if (error instanceof RemoteFileError && error.code === code) return null;
  throw error;
};
/** A path that may not be looked at is no missing one. */
const nullWhenMissing = nullFor(STATUS_CODE.NO_SUCH_FILE);
const nullAtEnd = nullFor(STATUS_CODE.EOF);

const LISTING_REQUESTS = 8;

type Answer<T> = (error?: Error | null, value?: T) => void;

/** The file requests of one session, with promises for their answers. */
export class RemoteFiles {
  constructor(readonly channel: SFTPWrapper) {}

  /** Of what a link leads to. */
  stat(path: string): Promise<Stats> {
    return this.ask((answer) => this.channel.stat(path, answer));
  }

  /** Of the path itself. */
  lstat(path: string): Promise<Stats> {
    return this.ask((answer) => this.channel.lstat(path, answer));
  }

  /** What is at the path, links followed; null when there is nothing. */
  find(path: string): Promise<Stats | null> {
    return this.stat(path).catch(nullWhenMissing);
  }

  /** The same of the path itself, so that a link to nowhere is something. */
  findItself(path: string): Promise<Stats | null> {
    return this.lstat(path).catch(nullWhenMissing);
  }

  realPath(path: string): Promise<string> {
    return this.ask((answer) => this.channel.realpath(path, answer));
  }

  /** Without "." and "..", in the server's order. */
  async list(directory: string): Promise<FileEntryWithStats[]> {
    const handle = await this.openDirectory(directory);
    const entries: FileEntryWithStats[] = [];
    try {
      // Servers give a hundred entries at a time, which would make a large directory of a far one slow.
      for (let requests = 1; ; requests = LISTING_REQUESTS) {
        const parts = Array.from({ length: requests }, () => this.readDirectory(handle));
        for (const part of await Promise.all(parts)) {
          if (part === null) return entries;
          entries.push(...part);
        }
      }
    } finally {
      await this.close(handle);
    }
  }

  /** Fails when the name is taken. */
  makeDirectory(path: string, rights?: number): Promise<void> {
    return this.ask((answer) => this.channel.mkdir(path, rightsOf(rights), answer));
  }

  setRights(path: string, rights: number): Promise<void> {
    return this.ask((answer) => this.channel.chmod(path, rights, answer));
  }

  /** What a link says, whether or not there is something. */
  readLink(path: string): Promise<string> {
    return this.ask((answer) => this.channel.readlink(path, answer));
  }

  openDirectory(path: string): Promise<Buffer> {
    return this.ask((answer) => this.channel.opendir(path, answer));
  }

  /** Some more entries of an open directory; null at its end. */
  readDirectory(directory: Buffer): Promise<FileEntryWithStats[] | null> {
    const entries = this.ask<FileEntryWithStats[]>((answer) => this.channel.readdir(directory, answer));
    return entries.catch(nullAtEnd);
  }

  /** Fails when the new name exists: the extension that replaces it is never used. */
  rename(path: string, newPath: string): Promise<void> {
    return this.ask((answer) => this.channel.rename(path, newPath, answer));
  }

  /** A file, or a link itself. */
  remove(path: string): Promise<void> {
    return this.ask((answer) => this.channel.unlink(path, answer));
  }

  /** A new file gets the rights, or those that the server gives. */
  open(path: string, mode: FileMode, rights?: number): Promise<Buffer> {
    return this.ask((answer) => this.channel.open(path, MODES[mode], rightsOf(rights), answer));
  }

  /** A file or a directory. */
  close(handle: Buffer): Promise<void> {
    return this.ask((answer) => this.channel.close(handle, answer));
  }

  /** Opens a file for `use`, and closes it however that ends. */
  async withFile<T>(path: string, mode: FileMode, use: (file: Buffer) => Promise<T>): Promise<T> {
    const file = await this.open(path, mode);
    try {
      return await use(file);
    } finally {
      await this.close(file);
    }
  }

  sizeOf(file: Buffer): Promise<number> {
    return this.ask<Stats>((answer) => this.channel.fstat(file, answer)).then(({ size }) => size);
  }

  setSize(file: Buffer, size: number): Promise<void> {
    return this.ask((answer) => this.channel.fsetstat(file, { size } as never, answer));
  }

  /** May give less than was asked for; nothing at the file's end. */
  async read(file: Buffer, position: number, length: number): Promise<Buffer> {
    const block = Buffer.allocUnsafe(length);
    return block.subarray(0, await this.readInto(block, file, position));
  }

  /** Gives how many bytes have come; none at the file's end. */
  async readInto(block: Buffer, file: Buffer, position: number): Promise<number> {
    const read = await this.ask<number>((answer) =>
      this.channel.read(file, block, 0, block.length, position, answer),
    ).catch(nullAtEnd);
    return read ?? 0;
  }

  write(file: Buffer, position: number, block: Buffer): Promise<void> {
    return this.ask((answer) => this.channel.write(file, block, 0, block.length, position, answer));
  }

  private ask<T>(request: (answer: Answer<T>) => void): Promise<T> {
    return new Promise((resolve, reject) => {
      request((error, value) => {
        if (error) reject(new RemoteFileError(error.message, (error as { code?: unknown }).code));
        else resolve(value as T);
      });
    });
  }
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
