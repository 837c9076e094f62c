import { posix } from 'node:path';
import { type Readable, Writable } from 'node:stream';
import { setImmediate } from 'node:timers/promises';
import { Client, FileInfo, FileType, FTPError, type FTPResponse } from 'basic-ftp';
import { downloadTo } from 'basic-ftp/dist/transfer.js';
import { bytesOfText, textOfPath } from '../../common/byte_names';
import { messageOf, Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { isShortLine } from '../../common/short_line';
import type { ControlConnection } from './control_connection';
import { store, type TransferOptions, transfer } from './data_transfer';
import type { NewFile } from './new_file';

/** The longest listing that is read: a server that lists without end must not fill the memory. */
const MAX_LISTING_BYTES = 40 * 1024 * 1024;
const LINES_AT_ONCE = 500;
/** The replies of old servers to a command that they don't know. */
const UNKNOWN_COMMAND = [500, 502, 504];
/** The reply to a path that leads to nothing. Servers use it for much else as well. */
const NOT_AVAILABLE = 550;
/** The reply to a name that the server's disk could never hold. */
const INVALID_NAME = 501;
const MISSING = /no such file|not exist|cannot find|not found/i;
const DENIED = /denied|permi|not allowed|prohibited|forbidden/i;

/** How servers say that a folder has more names than they list. */
const LISTED_IN_PART = /\btruncated\b/i;

interface Listing {
  entries: FileInfo[];
  /** False where the server has left out names, as some do beyond some thousand. */
  isWhole: boolean;
}

interface MoveOptions extends TransferOptions {
  /** The position in the file at which to begin. */
  offset?: number;
}

interface ReadOptions extends TransferOptions {
  /** The size of the whole file, if the server has told it by now. */
  size?: number | undefined;
}

/** An upload has failed after the server took it on, so that a part of the file may be there. */
export class CutUpload extends Error {
  constructor(readonly reason: unknown) {
    super(messageOf(reason));
  }
}

/**
 * The requests to a server. Nothing here waits for its turn: `FtpClient.inTurn` hands this out to one at a
 * time. All paths are absolute.
 */
export class FtpCommands {
  /** False once the server has refused to rename a file over another one. */
  replacesByRename = true;
  /** So many minutes the server's listings run ahead of its exact times; unknown until a file has told. */
  listingOffset: number | undefined;
  /**
   * What this server makes of a new file, by directories. An empty file is made to find out; null where that
   * told nothing.
   */
  newFiles = new Map<string, NewFile | null>();
  private readonly client: ConnectedClient;
  private isRenamingAllowed: boolean | undefined;
  private tellsAtOnce = true;

  constructor(
    private readonly control: ControlConnection,
    /** Names this server and login, so that what a transfer has left beside files there is found again. */
    readonly place: string,
  ) {
    this.client = new ConnectedClient(control);
  }

  learnFrom(other: FtpCommands): void {
    const { replacesByRename, listingOffset, newFiles, isRenamingAllowed, tellsAtOnce } = other;
    Object.assign(this, { replacesByRename, listingOffset, newFiles, isRenamingAllowed, tellsAtOnce });
    this.client.availableListCommands = [...other.client.availableListCommands];
  }

  /** Sends a command and gives the reply. Fails when the server refuses. */
  send(command: string): Promise<FTPResponse> {
    return this.client.send(command);
  }

  /** Fails unless the server says that the login is complete. */
  async logIn(user: string, password: string): Promise<void> {
    // A login name may hold more than ASCII, so this is sent before the login. Not every server takes it so
    // early.
    await this.client.sendIgnoringError('OPTS UTF8 ON');
    const reply: FTPResponse = await this.client.login(user, password);
    if (reply.code !== 230) throw new FTPError(reply);
    await this.client.useDefaultSettings();
  }

  /**
   * Lists a directory; without a path, the working directory. For a link to a directory, that directory is
   * listed.
   */
  async list(path = ''): Promise<FileInfo[]> {
    return (await this.listing(path)).entries;
  }

  /** Like `list`, and tells whether these are all entries. */
  async listing(path = ''): Promise<Listing> {
    const listing = await this.readListing(path);
    const { entries } = listing;
    const [first] = entries;
    // Where there is no directory, some servers list nothing, or what there is, and call that a success.
    const mayBeItself = entries.length === 1 && first && posix.basename(first.name) === posix.basename(path);
    if (path && (!first || mayBeItself)) return this.within(path, () => this.listHere(listing));
    return listing;
  }

  /**
   * Lists the working directory if the first answer was only a link: servers that run `ls` list the link
   * itself, unless they are in the directory that it leads to.
   */
  private async listHere(listing: Listing): Promise<Listing> {
    return listing.entries[0]?.isSymbolicLink ? this.readListing('') : listing;
  }

  /** Finds what has a path in the listing of its directory. */
  async find(path: string): Promise<FileInfo | undefined> {
    const name = posix.basename(path);
    return (await this.list(posix.dirname(path))).find((entry) => entry.name === name);
  }

  /**
   * Like `find`, but over the control connection, which takes one way there and back, where a listing takes
   * three. Gives undefined where the server doesn't tell it in a form that can be read.
   */
  async look(path: string): Promise<FileInfo | undefined> {
    if (!this.tellsAtOnce) return undefined;
    try {
      const { message } = await this.send(`STAT ${path}`);
      const [, ...lines] = bytesOfText(message).toString('latin1').split('\n');
      const entries = await this.parse(lines.slice(0, -1).join('\n').replace(/^ /gm, ''));
      const [found] = entries;
      const name = posix.basename(path);
      if (!found || entries.length > 1 || posix.basename(found.name) !== name) return undefined;
      found.name = name;
      return found;
    } catch (error) {
      // Some servers answer in words for people, which can't be read here.
      if (error instanceof FTPError && UNKNOWN_COMMAND.includes(error.code)) this.tellsAtOnce = false;
      else if (this.control.hasEnded) throw error;
      return undefined;
    }
  }

  /**
   * Tells whether anything has this path, also what listings leave out: hidden names, and names that differ
   * only in their case on a server to which they are the same. Fails where the server gives no clear answer.
   */
  async exists(path: string): Promise<boolean> {
    // Some servers that accept `RNFR` take no other command until the new name has come.
    const last = this.tellsFacts ? 'MLST' : 'RNFR';
    for (const question of ['SIZE', last]) {
      try {
        await this.send(`${question} ${path}`);
        return true;
      } catch (error) {
        if (!(error instanceof FTPError)) throw error;
        if (MISSING.test(error.message)) return false;
        // `SIZE` is refused for a folder, too.
        if (question !== last) continue;
        if (error.code === NOT_AVAILABLE && !DENIED.test(error.message)) return false;
        if (error.code === INVALID_NAME) throw error;
      }
    }
    throw new Refusal(say('FTP_EXISTENCE_UNKNOWN', { path }));
  }

  /**
   * Finds what an upload would meet that no listing shows. Only its name is known, and whether it is a
   * directory. Where the server gives no clear answer, something is taken to be there, so that the person is
   * asked.
   */
  async findUnlisted(path: string): Promise<FileInfo | undefined> {
    try {
      if (!(await this.exists(path))) return undefined;
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
    }
    const found = new FileInfo(posix.basename(path));
    if (await this.isDirectory(path)) found.type = FileType.Directory;
    return found;
  }

  async size(path: string): Promise<number> {
    try {
      return await this.client.size(path);
    } catch (error) {
      const isUnknown = error instanceof FTPError && UNKNOWN_COMMAND.includes(error.code);
      if (!isUnknown) throw error;
      return (await this.find(path))?.size ?? 0;
    }
  }

  /**
   * Tells when a file was changed last, as "YYYYMMDDHHmmss" in UTC or in the server's own zone, see `server_zone`.
   * Undefined where the server doesn't tell.
   */
  async modifiedAt(path: string): Promise<string | undefined> {
    try {
      return (await this.send(`MDTM ${path}`)).message.slice('213 '.length);
    } catch (error) {
      if (error instanceof FTPError) return undefined;
      throw error;
    }
  }

  /** Gives a file from the offset to its end. Fails with `refusal` when that is more than `maxBytes`. */
  async read(
    path: string,
    maxBytes: number,
    refusal: string,
    offset = 0,
    { size: told, ...options }: ReadOptions = {},
  ): Promise<Buffer> {
    const size = told ?? (await this.size(path));
    if (size - offset > maxBytes) throw new Refusal(refusal);
    const memory = new Memory(maxBytes, refusal);
    // Many servers refuse to begin at the end of a file.
    if (offset > 0 && offset >= size) return memory.content();
    await this.download(path, memory, { ...options, offset });
    await this.requireWhole(path, offset + memory.size, size);
    return memory.content();
  }

  async download(path: string, destination: Writable, options: MoveOptions = {}): Promise<void> {
    // The library asks for the file once the server knows where to begin.
    const command = options.offset ? `REST ${options.offset}` : `RETR ${path}`;
    await transfer(this.control, options, (way) =>
      downloadTo(destination, { ...way, command, remotePath: path, type: 'download' }),
    );
  }

  /**
   * Fails unless all of a file has been received. A connection that breaks looks to both sides like the end
   * of the file. `size` is the file's size from before; the file may have become shorter meanwhile.
   */
  async requireWhole(path: string, received: number, size: number): Promise<void> {
    if (received >= size || received >= (await this.size(path))) return;
    throw new Refusal(say('FTP_DOWNLOAD_CUT', { path }));
  }

  /**
   * Replaces the content of an existing file, from the offset on. Throws a `CutUpload` unless the server
   * still has the old content.
   */
  async upload(content: Readable | Buffer, path: string, options: MoveOptions = {}): Promise<void> {
    let isAsked = false;
    let hasBegun = false;
    try {
      await transfer(this.control, options, (way) => {
        isAsked = true;
        return store(way, path, content, options.offset ?? 0, () => {
          hasBegun = true;
        });
      });
    } catch (error) {
      const isRefused = error instanceof FTPError && !hasBegun;
      throw isAsked && !isRefused ? new CutUpload(error) : error;
    } finally {
      // When the server refuses an upload, nobody has read the stream, and its file would stay open.
      if (!Buffer.isBuffer(content)) content.destroy();
    }
  }

  /** Gives the directory where relative paths begin; the root where the server tells none. */
  async workingDirectory(): Promise<string> {
    const { message } = await this.send('PWD');
    // A quotation mark in the path is doubled.
    const path = /"((?:[^"]|"")*)"/.exec(message)?.[1]?.replaceAll('""', '"') ?? '';
    return path.startsWith('/') ? path : '/';
  }

  /**
   * Makes a directory, and those above it unless `makesAbove` is false. Gives false when the directory was
   * there already.
   */
  async makeDirectory(path: string, makesAbove = true): Promise<boolean> {
    try {
      await this.send(`MKD ${path}`);
      return true;
    } catch (error) {
      if (!(error instanceof FTPError)) throw error;
      if (await this.isDirectory(path)) return false;
      const parent = posix.dirname(path);
      if (!makesAbove || parent === path || !(await this.makeDirectory(parent))) throw error;
      await this.send(`MKD ${path}`);
      return true;
    }
  }

  /** Tells whether a path leads to a directory, itself or through a link. */
  async isDirectory(path: string): Promise<boolean> {
    return isAccepted(this.within(path, async () => {}));
  }

  /**
   * Does some work with the path as the working directory. Fails where there is no directory, or none that we may
   * enter.
   */
  private async within<T>(path: string, work: () => Promise<T>): Promise<T> {
    await this.send(`CWD ${path}`);
    try {
      return await work();
    } finally {
      if (!this.control.hasEnded) await this.send('CWD /');
    }
  }

  /**
   * Gives the path of a directory when all links are followed, as far as the server tells; undefined where
   * there is no directory.
   */
  async realDirectory(path: string): Promise<string | undefined> {
    try {
      const { message } = await this.within(path, () => this.send('PWD'));
      const [, told] = /"((?:[^"]|"")+)"/.exec(message) ?? [];
      // Some servers answer with the letter of a drive, or with nothing.
      if (!told?.startsWith('/')) return path;
      return told.replaceAll('""', '"').replace(/(?<=.)\/+$/, '');
    } catch (error) {
      if (error instanceof FTPError) return undefined;
      throw error;
    }
  }

  private get tellsFacts(): boolean {
    return this.client.availableListCommands[0]?.startsWith('MLSD') ?? false;
  }

  /**
   * Tells whether files may be renamed, as far as the server says when it is asked to rename a file that
   * doesn't exist.
   */
  async mayRename(unused: string): Promise<boolean> {
    this.isRenamingAllowed ??= await this.send(`RNFR ${unused}`).then(
      () => true,
      (error) =>
        error instanceof FTPError && !DENIED.test(error.message) && !UNKNOWN_COMMAND.includes(error.code),
    );
    return this.isRenamingAllowed;
  }

  async rename(from: string, to: string): Promise<void> {
    await this.send(`RNFR ${from}`);
    await this.send(`RNTO ${to}`);
  }

  /**
   * Reads a listing in pieces, so that terminals get their turn in between. Each character of it stands for a byte. The
   * library finds out from the last line of a piece in which form it is written, and that line may be an odd one.
   */
  private async parse(listing: string): Promise<FileInfo[]> {
    const lines = listing.split(listing.endsWith('\r\n') ? '\r\n' : /\r?\n/).filter(isShortLine);
    const textOf = (line: string) =>
      exchange(textOfPath(Buffer.from(line, 'latin1')), BREAKS, STAND_INS).replace(
        INDENTED,
        (_, facts: string, spaces: string) => facts + SPACE_STAND_IN.repeat(spaces.length),
      );
    const read = (some: string[]) =>
      this.client.parseList(some.map(textOf).join('\n')).map((entry) => {
        const name = entry.name.replace(LEADING_STAND_INS, (some) => ' '.repeat(some.length));
        entry.name = exchange(name, STAND_INS, BREAKS);
        return entry;
      });
    const entries: FileInfo[] = [];
    try {
      for (let start = 0; start < lines.length; start += LINES_AT_ONCE) {
        entries.push(...read(lines.slice(start, start + LINES_AT_ONCE)));
        await setImmediate();
      }
      return entries;
    } catch {
      return read(lines);
    }
  }

  /**
   * Asks for a listing with the first command that the server knows, and from then on with the same one.
   */
  private async readListing(path: string): Promise<Listing> {
    let refusal: unknown;
    for (const command of this.client.availableListCommands) {
      const memory = new Memory(MAX_LISTING_BYTES, say('FTP_FOLDER_TOO_LARGE'));
      const way = { command: path ? `${command} ${path}` : command, remotePath: '', type: 'list' } as const;
      try {
        const reply = await transfer(this.control, {}, (line) => downloadTo(memory, { ...line, ...way }));
        this.client.availableListCommands = [command];
        // Some servers send an empty list in place of a refusal, and say so only here.
        if (/failed to open directory/i.test(reply.message))
          throw new FTPError({ code: NOT_AVAILABLE, message: reply.message });
        const entries = await this.parse(memory.content().toString('latin1'));
        return { entries, isWhole: !LISTED_IN_PART.test(reply.message) };
      } catch (error) {
        if (!(error instanceof FTPError)) throw error;
        refusal = error;
      }
    }
    throw refusal;
  }
}

/** Gives false where the server refuses a step. */
export async function isAccepted(step: Promise<unknown>): Promise<boolean> {
  try {
    await step;
    return true;
  } catch (error) {
    if (error instanceof FTPError) return false;
    throw error;
  }
}

/**
 * The end of a line within a name would cut the name off there, so that it is taken for another file's. While a listing
 * is read, characters that belong to no text stand in for such ends.
 */
const BREAKS = '\r\n\u2028\u2029';
const STAND_INS = '\ufdd0\ufdd1\ufdd2\ufdd3';

/**
 * Servers on Windows begin all names in one column. If a name begins with spaces, the library would take them
 * for a part of the gap before it, and the file for another one.
 */
const INDENTED = /^(\d\d-\d\d-(?:\d\d){1,2} {2}\d\d:\d\d[AP]M(?: {7}<DIR> {10}|[ \d]{20}\d ))( +)(?=\S)/;
const SPACE_STAND_IN = '\ufdd4';
const LEADING_STAND_INS = /^\ufdd4+/;

const exchange = (text: string, these: string, those: string) =>
  text.replace(/[\r\n\u2028\u2029\ufdd0-\ufdd3]/g, (found) => those[these.indexOf(found)] ?? found);

/** The path of an entry of a directory. The name comes from the server, and must not lead elsewhere. */
export function childPath(directory: string, name: string): string {
  if (name === '' || name === '.' || name === '..' || name.includes('/')) {
    throw new Refusal(say('FTP_NAME_INVALID', { name }));
  }
  return posix.join(directory, name);
}

/** The library's client over a connection that this program has opened itself. */
class ConnectedClient extends Client {
  constructor(override readonly ftp: ControlConnection) {
    super(ftp.timeout);
  }
}

class Memory extends Writable {
  size = 0;
  private readonly pieces: Buffer[] = [];

  constructor(
    private readonly maxBytes: number,
    private readonly refusal: string,
  ) {
    super();
  }

  override _write(piece: Buffer, _: BufferEncoding, done: (error?: Error) => void): void {
    this.size += piece.length;
    this.pieces.push(piece);
    done(this.size > this.maxBytes ? new Refusal(this.refusal) : undefined);
  }

  content(): Buffer {
    return Buffer.concat(this.pieces);
  }
}
