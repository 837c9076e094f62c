import { dirname, posix } from 'node:path';
import type { Readable } from 'node:stream';
import { FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { type NewFiles, noteBeside } from '../storage/files_beside';
import { CopyBeside, type KeptPart, type PartRules } from '../storage/kept_part';
import { endsAlike, localPieces } from '../storage/watch_source';
import { CutUpload, type FtpCommands, isAccepted } from './commands';
import type { TransferOptions } from './data_transfer';
import {
  besidePath,
  findListed,
  limitRights,
  newFileBeside,
  ownersOf,
  removeBeside,
  removeFile,
  rightsOf,
  setRights,
} from './new_file';
import { whileSending } from './on_their_way';
import { swapText } from './swap_text';

/** A file of this machine that is open. */
export type OpenFile = Readable & {
  /** How many bytes of the file have been read. */
  readonly bytesRead: number;
  /** Fails when the file was changed while it was read, so that the content belongs to no version of it. */
  requireUnchanged(): Promise<void>;
};

/** The content of a file that is to be sent. It may be read several times. */
export interface Content {
  size: number;
  /** The path of the file on this machine. A text that was typed has none. */
  file?: string | undefined;
  /** The source's rights as the bits of a mode. A new file on the server never has more. */
  rights?: number | undefined;
  /** For a large file: a text that differs as soon as the file does. */
  version?: string;
  read(offset: number): Buffer | Promise<OpenFile>;
}

const NOTE_EVERY_MS = 1000;

/**
 * The size up to which a file is held in memory, sent twice or compared as a whole. For a larger one that
 * would take too long.
 */
export const COPIED_BYTES = 4 * 1024 * 1024;

/** Gives the kept part of a large file, which comes from the path `from`. */
export type KeepPart = (from: string, part: Omit<PartRules, 'task' | 'maySurvive'>) => KeptPart;

export interface StoreOptions extends TransferOptions {
  /** The file is one of many small ones, whose sizes the caller compares together in the end. */
  isComparedLater?: boolean;
  /** The caller has noted that the file is on its way. */
  isNoted?: boolean;
  /** Keeps what has arrived of a large file after a cut, for the next attempt. */
  keepPart?: KeepPart | undefined;
  /**
   * Called for a new file that more people may read than `rights` say, since the server gives it no other
   * rights.
   */
  onOpenToOthers?(): void;
  /**
   * Called when the new content has arrived, to look at the old file once more. A failure leaves the old file
   * as it is. `meanwhile` asks the server for something else, which costs no time while a data connection is
   * being opened.
   */
  beforeChange?(meanwhile?: () => Promise<void>): Promise<void>;
  /**
   * The content of a text, if the server has described the old file to `look`. It then does the same for the
   * new one.
   */
  text?: Buffer;
}

interface NewFileOptions extends StoreOptions {
  /** The new file never has more of these bits. */
  rights?: number | undefined;
}

/**
 * Writes a file whole or not at all. `existing` is what has the name on the server; without it the name must
 * be free. A new file that is cut off is deleted. Where the server lets nothing take the place of the old
 * file, the old file is written over, and if only a part of the new content gets there, the failure says so.
 * A source that can't be read costs nothing on the server.
 */
export async function storeFile(
  commands: FtpCommands,
  path: string,
  content: Content,
  existing: FileInfo | undefined,
  options: StoreOptions = {},
): Promise<void> {
  await whileSending(path, () => store(commands, path, content, existing, options));
}

async function store(
  commands: FtpCommands,
  path: string,
  content: Content,
  existing: FileInfo | undefined,
  options: StoreOptions,
): Promise<void> {
  const { rights } = content;
  if (!existing) return createFile(commands, path, content, { ...options, rights });
  const beside = { ...options, rights: rightsOf(existing) ?? rights };
  if (existing.isFile && (await swapFile(commands, path, content, existing, beside))) return;
  if (await writeOver(commands, path, content, beside)) return;
  await options.beforeChange?.();
  await sendInto(commands, path, content, options);
}

/**
 * Puts a file in the place of a link. Writing through the link would change something else than the person
 * has agreed to.
 */
export async function replaceLink(
  commands: FtpCommands,
  path: string,
  content: Content,
  options: StoreOptions,
): Promise<void> {
  const takePlace = (beside: string) => isAccepted(commands.rename(beside, path));
  const { rights } = content;
  if (await putBeside(commands, path, content, takePlace, { ...options, rights })) return;
  throw new Refusal(say('FTP_PATH_IS_LINK', { path }));
}

/**
 * Writes a file's content under its own name. If only a part of it gets there, the failure says so, and
 * `wayOn` adds what becomes of that part.
 */
async function sendInto(
  commands: FtpCommands,
  path: string,
  content: Content,
  options: StoreOptions,
  wayOn = '',
): Promise<void> {
  try {
    await send(commands, content, path, options);
  } catch (error) {
    throw error instanceof CutUpload ? partRemains(path, error, wayOn) : error;
  }
}

export const inMemory = (bytes: Buffer, file?: string, rights?: number): Content => ({
  ...{ size: bytes.length, file, rights },
  read: () => bytes,
});

interface SendOptions extends NewFileOptions {
  /** The position at which to go on: the server has all bytes before it. */
  offset?: number;
  part?: KeptPart;
}

/**
 * Sends content to a path. Throws a `CutUpload` when the server has got less than was sent, or when the source was
 * changed meanwhile.
 */
export async function send(
  commands: FtpCommands,
  content: Content,
  path: string,
  options: SendOptions,
  ifCut = say('FTP_UPLOAD_CUT'),
): Promise<void> {
  const { offset = 0, part, rights } = options;
  const source = await content.read(offset);
  const limit = await limitRights(commands, path, rights, offset > 0, options.meanwhile).catch((error) => {
    if (!Buffer.isBuffer(source)) source.destroy();
    throw error;
  });
  const bytesSent = () => offset + (Buffer.isBuffer(source) ? source.length : source.bytesRead);
  const noting = part && setInterval(() => part.confirm(bytesSent()), NOTE_EVERY_MS).unref();
  try {
    await commands.upload(source, path, limit.hasBegun ? { ...options, meanwhile: undefined } : options);
  } catch (error) {
    throw limit.hasBegun && !(error instanceof CutUpload) ? new CutUpload(error) : error;
  } finally {
    clearInterval(noting);
    part?.confirm(bytesSent());
  }
  const sent = bytesSent();
  const isWhole = options.isComparedLater || (await isStored(commands, path, sent));
  if (!isWhole) throw new CutUpload(new Refusal(ifCut));
  if (!Buffer.isBuffer(source)) {
    await source.requireUnchanged().catch((error) => {
      throw new CutUpload(error);
    });
  }
  if (!(await limit.settle())) options.onOpenToOthers?.();
}

/**
 * Makes a new file, which gets its name when it is whole. Where nothing may be renamed, the file is sent
 * under its own name. So is one of many small files, since a second name for each would take too long.
 */
async function createFile(
  commands: FtpCommands,
  path: string,
  content: Content,
  options: NewFileOptions,
): Promise<void> {
  const nameIt = async (beside: string) => {
    // Many servers would replace what somebody has put there meanwhile.
    if (await commands.exists(path)) throw new NameTaken(path);
    return isAccepted(commands.rename(beside, path));
  };
  const mayRename = !options.isComparedLater && (await commands.mayRename(besidePath(path)));
  if (mayRename && (await putBeside(commands, path, content, nameIt, options))) return;
  const sendIt = async () => {
    try {
      await send(commands, content, path, options);
    } catch (error) {
      if (!(error instanceof CutUpload)) throw error;
      throw (await isRemoved(commands, path)) ? error.reason : partRemains(path, error);
    }
  };
  if (options.isNoted) return sendIt();
  const source = content.file && dirname(content.file);
  const files = [{ name: posix.basename(path), size: content.size }];
  await whileNoted(commands.place, { kind: 'new files', path: posix.dirname(path), source, files }, sendIt);
}

/**
 * Notes new files that are sent under their own names, so that after a cut the next connection removes the
 * parts of them. After a failure that leaves some parts, `remaining` holds their paths.
 */
export async function whileNoted(
  place: string,
  sent: NewFiles,
  sendThem: () => Promise<void>,
  remaining = new Set<string>(),
): Promise<void> {
  using noted = noteBeside(place, sent);
  try {
    await sendThem();
  } catch (error) {
    if (error instanceof PartRemains) remaining.add(error.path);
    const [part, ...others] = sent.files.filter(({ name }) => remaining.has(posix.join(sent.path, name)));
    for (const other of others) noteBeside(place, { ...sent, files: [other] })[Symbol.dispose]();
    if (part) noted.turnInto({ ...sent, files: [part] });
    else noted.forget();
    throw error;
  }
  noted.forget();
}

/**
 * Puts a new file in the place of the old one. Gives false where the server refuses a step of that, or where
 * the new file would belong to somebody else; the old one is then as it was.
 */
async function swapFile(
  commands: FtpCommands,
  path: string,
  content: Content,
  existing: FileInfo,
  options: NewFileOptions,
): Promise<boolean> {
  const { permissions, hardLinkCount = 1 } = existing;
  const rights = rightsOf(existing);
  // If the old file has several names, the others would keep the old content.
  if (hardLinkCount > 1) return false;
  const isLarge = content.size > COPIED_BYTES;
  if (!commands.replacesByRename && !isLarge) return false;
  // The server refuses to write over a protected file, but would let another one take its place.
  if (permissions && !(permissions.user & FileInfo.UnixPermission.Write)) return false;
  const isSwapped = options.text && (await swapText(commands, path, options.text, existing, options));
  if (isSwapped !== undefined) return isSwapped;
  const setMode = async (file: string) => rights === undefined || setRights(commands, file, rights);
  // If this login may not set the mode that the old file has, it doesn't own the file, or could not give the
  // mode to the new one.
  if (!(await setMode(path)) || !(await keepsOwner(commands, path, existing))) return false;
  const takePlace = async (beside: string) => {
    if (!(await setMode(beside))) return false;
    commands.replacesByRename &&= await isAccepted(commands.rename(beside, path));
    return commands.replacesByRename || (isLarge && (await swapNames(commands, beside, path)));
  };
  return putBeside(commands, path, content, takePlace, options);
}

/**
 * Puts a new file in the place of the old one on a server that gives no name that is taken. The old file has another
 * name meanwhile, and after a cut the next connection gives it its own again.
 */
async function swapNames(commands: FtpCommands, arrived: string, path: string): Promise<boolean> {
  const aside = besidePath(path);
  using old = noteBeside(commands.place, { kind: 'original', path: aside, name: path });
  const isAside = await isAccepted(commands.rename(path, aside));
  const isReplaced = isAside && (await isAccepted(commands.rename(arrived, path)));
  if (isReplaced) {
    old.turnInto({ kind: 'copy', path: aside });
    if (!(await isRemoved(commands, aside))) return true;
  } else if (isAside) await commands.rename(aside, path);
  old.forget();
  return isReplaced;
}

/**
 * Writes new content over a file. The content also lies beside the file meanwhile, so that the next
 * connection can finish what was cut off. Gives false where a step of this is refused, or would take long.
 */
async function writeOver(
  commands: FtpCommands,
  path: string,
  content: Content,
  options: NewFileOptions,
): Promise<boolean> {
  const { size } = content;
  if (size > COPIED_BYTES || !(await commands.mayRename(besidePath(path)))) return false;
  const copyIn = async (arrived: string) => {
    // Under its first name, the copy is noted as one to be removed after a cut, so it gets another name.
    const beside = besidePath(path);
    using noted = noteBeside(commands.place, { kind: 'content', path: beside, into: path, size });
    const isKept = await isAccepted(commands.rename(arrived, beside));
    // From here on a cancel is ignored: the file would be left half old and half new.
    const isWritten =
      isKept && (await isAccepted(sendInto(commands, path, content, {}, say('FTP_COMPLETED_NEXT_TIME'))));
    if (!isKept || (await isRemoved(commands, beside))) noted.forget();
    return isWritten;
  };
  return putBeside(commands, path, content, copyIn, options);
}

/**
 * Sends a file under a name that nothing has; `install` then gives it the name that was meant. Gives false
 * where the server refuses a step of that.
 */
async function putBeside(
  commands: FtpCommands,
  path: string,
  content: Content,
  install: (beside: string) => Promise<boolean>,
  options: NewFileOptions,
): Promise<boolean> {
  let isInstalled = false;
  const remove = async (beside: string) => isInstalled || removeBeside(commands, beside);
  const { part, findArrived } = partOf(commands, content, remove, options);
  const copy = part ?? new CopyBeside({ place: commands.place, remove });
  try {
    await copy.hold(besidePath(path), async (beside, done) => {
      const itself = { ...options, isComparedLater: false, ...(part && { part }) };
      const sendFrom = (offset: number) =>
        send(commands, content, beside, { ...itself, offset }, say('FTP_UPLOAD_CUT_KEPT'));
      const arrived = done > 0 ? findArrived() : 0;
      options.progress?.skip(arrived);
      await sendFrom(arrived).catch((error) => {
        // Some servers can't go on in the middle of a file.
        if (arrived === 0 || !(error instanceof FTPError)) throw error;
        options.progress?.skip(-arrived);
        return sendFrom(0);
      });
      await options.beforeChange?.();
      isInstalled = await install(beside);
    });
    return isInstalled;
  } catch (error) {
    if (error instanceof FTPError) return false;
    throw error instanceof CutUpload ? error.reason : error;
  }
}

/**
 * Keeps what has arrived of a file after a cut, if the file is too large to be sent once more from its
 * beginning. The server itself tells how much has arrived.
 */
function partOf(
  commands: FtpCommands,
  { file, version, size }: Content,
  remove: (path: string) => Promise<unknown>,
  { keepPart }: StoreOptions,
): { part?: KeptPart; findArrived(): number } {
  let arrived = 0;
  const findArrived = () => arrived;
  if (!keepPart || file === undefined || version === undefined) return { findArrived };
  const holds = async (beside: string) => {
    arrived = await commands.size(beside);
    const readThere = (position: number, length: number) => commands.read(beside, length, '', position);
    return arrived > 0 && arrived <= size && endsAlike(localPieces(file), readThere, arrived);
  };
  return { part: keepPart(file, { place: commands.place, source: version, remove, holds }), findArrived };
}

/**
 * Tells whether a new file belongs to the same people as the one that it is to replace: a web server may read
 * it only as a member of its group. An empty file is made once for each directory to find out.
 */
async function keepsOwner(commands: FtpCommands, path: string, existing: FileInfo): Promise<boolean> {
  if (!existing.user && !existing.group) return true;
  return (await newFileBeside(commands, path))?.owners === ownersOf(existing);
}

/**
 * Tells whether the server has got all that was sent. The server takes a file whose connection has broken for
 * a complete one.
 */
export async function isStored(commands: FtpCommands, path: string, sent: number): Promise<boolean> {
  try {
    const reply = await commands.send(`SIZE ${path}`);
    return Number(/^213 (\d+)/.exec(reply.message)?.[1] ?? sent) >= sent;
  } catch (error) {
    if (!(error instanceof FTPError)) throw error;
    return ((await findListed(commands, path))?.size ?? sent) >= sent;
  }
}

/** Something has the name at the target, and nobody has agreed to replace it. */
export class NameTaken extends Refusal {
  constructor(path: string) {
    super(say('NAME_TAKEN', { name: posix.basename(path) }));
  }
}

/** Only a part of a file has arrived, and stays under the name of the whole one. The person has to know of it. */
export class PartRemains extends Refusal {
  constructor(
    readonly path: string,
    message: string,
  ) {
    super(message);
  }
}

const partRemains = (path: string, { message }: CutUpload, wayOn = '') =>
  new PartRemains(path, say('FTP_PARTLY_WRITTEN_BECAUSE', { path, wayOn, reason: message }));

/**
 * Deletes a file after a failure. Gives false where the file stays: the connection is gone, or nothing may be
 * deleted there.
 */
async function isRemoved(commands: FtpCommands, path: string): Promise<boolean> {
  try {
    await removeFile(commands, path);
    return true;
  } catch {
    // The caller reports the failure that came before.
    return false;
  }
}
