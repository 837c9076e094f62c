import { dirname, posix } from 'node:path';
import type { Readable } from 'node:stream';
import { FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { type NewFiles, noteBeside } from '../storage/files_beside';
import { CopyBeside, type KeptPart, type PartRules } from '../storage/kept_part';
import { endsAlike, localPieces } from '../transfer/watch_source';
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
  /** How much of it has been read. */
  readonly bytesRead: number;
  /** Fails when what has been read belongs to two versions of it. */
  requireUnchanged(): Promise<void>;
};

/** What is to be sent. It may be read several times. */
export interface Content {
  size: number;
  /** The file of this machine that it comes from; a text comes from none. */
  file?: string | undefined;
  /** Like the bits of a mode: a new file never has more of them. */
  rights?: number | undefined;
  /** Of a large one: differs as soon as the file does. */
  version?: string;
  read(offset: number): Buffer | Promise<OpenFile>;
}

const NOTE_EVERY_MS = 1000;

/** A second copy of a larger file would take too long, and fill the memory. */
export const COPIED_BYTES = 4 * 1024 * 1024;

/** `from` is the file that it comes from. */
export type KeepPart = (from: string, part: Omit<PartRules, 'task' | 'maySurvive'>) => KeptPart;

export interface StoreOptions extends TransferOptions {
  /** It is one of many small files, whose sizes somebody compares together. */
  isComparedLater?: boolean;
  /** Somebody has written down that it is on its way. */
  isNoted?: boolean;
  /** Keeps what has arrived of a large file after a cut, for the next attempt. */
  keepPart?: KeepPart | undefined;
  /** Hears of a new file that more people may read than `rights` say, since the server gives it no others. */
  onOpenToOthers?(): void;
  /**
   * Looks at the old file once more when the new content has arrived. A failure leaves it as it is. What is to be asked
   * `meanwhile` costs nothing while a data connection is being opened.
   */
  beforeChange?(meanwhile?: () => Promise<void>): Promise<void>;
  /** Of a text whose old file the server has told of by `look`, and so tells of a new one. */
  text?: Buffer;
}

interface NewFileOptions extends StoreOptions {
  /** It never has more of them. */
  rights?: number | undefined;
}

/**
 * Writes a file whole or not at all. `existing` is what stands under its name, which must be free without it: what has
 * arrived of a new file is deleted when it is cut. Where the server lets nothing be put in its place, it is written
 * over, and a part that remains is called so. What can't be read costs nothing that is there.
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

/** Puts a file in the place of a link, which leads out of what somebody has agreed to change. */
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

/** `wayOn` says what becomes of a part that remains. */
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
  /** The server has all before it. */
  offset?: number;
  part?: KeptPart;
}

/** Throws a `CutUpload` when the server has less than was sent, or something that was never a file. */
export async function send(
  commands: FtpCommands,
  content: Content,
  path: string,
  options: SendOptions,
  ifCut = say('FTP_UPLOAD_CUT'),
): Promise<void> {
  const { offset = 0, part, rights } = options;
  const source = await content.read(offset);
  const limit = await limitRights(commands, path, rights, offset > 0).catch((error) => {
    if (!Buffer.isBuffer(source)) source.destroy();
    throw error;
  });
  const bytesSent = () => offset + (Buffer.isBuffer(source) ? source.length : source.bytesRead);
  const noting = part && setInterval(() => part.confirm(bytesSent()), NOTE_EVERY_MS).unref();
  try {
    await commands.upload(source, path, options);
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

/** Under its name at once where nothing may be renamed, and for one of many small files, which it would hold up. */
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
 * For new files that are sent under their own names: the next connection removes the parts that remain of some, whose
 * paths `remaining` has in the end.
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

/** False where the server refuses a step of it, or would change whose the file is; it is then as it was. */
async function swapFile(
  commands: FtpCommands,
  path: string,
  content: Content,
  existing: FileInfo,
  options: NewFileOptions,
): Promise<boolean> {
  const { permissions, hardLinkCount = 1 } = existing;
  const rights = rightsOf(existing);
  // Its other names would keep the old content.
  if (hardLinkCount > 1) return false;
  const isLarge = content.size > COPIED_BYTES;
  if (!commands.replacesByRename && !isLarge) return false;
  // A file that is protected from its owner is refused by the server only where it would be written over.
  if (permissions && !(permissions.user & FileInfo.UnixPermission.Write)) return false;
  const isSwapped = options.text && (await swapText(commands, path, options.text, existing, options));
  if (isSwapped !== undefined) return isSwapped;
  const setMode = async (file: string) => rights === undefined || setRights(commands, file, rights);
  // Whoever may not set the mode that a file has doesn't own it, or could not give it to the new one.
  if (!(await setMode(path)) || !(await keepsOwner(commands, path, existing))) return false;
  const takePlace = async (beside: string) => {
    if (!(await setMode(beside))) return false;
    commands.replacesByRename &&= await isAccepted(commands.rename(beside, path));
    return commands.replacesByRename || (isLarge && (await swapNames(commands, beside, path)));
  };
  return putBeside(commands, path, content, takePlace, options);
}

/**
 * Where no name that is taken can be had, the old file has another one meanwhile, which the next connection takes back
 * from it after a cut.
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
 * Gives a file new content that lies beside it meanwhile, so that the next connection can finish what was cut off.
 * False where a step of it is refused, or would take long.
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
    // Under its first name it would be removed.
    const beside = besidePath(path);
    using noted = noteBeside(commands.place, { kind: 'content', path: beside, into: path, size });
    const isKept = await isAccepted(commands.rename(arrived, beside));
    // What has begun to change is not given up.
    const isWritten =
      isKept && (await isAccepted(sendInto(commands, path, content, {}, say('FTP_COMPLETED_NEXT_TIME'))));
    if (!isKept || (await isRemoved(commands, beside))) noted.forget();
    return isWritten;
  };
  return putBeside(commands, path, content, copyIn, options);
}

/**
 * Sends a file to where nothing has its name yet; `install` gives it the one that was meant. False where the server
 * refuses a step of it.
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
        // Some servers begin every file at its beginning.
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

/** For a file that is so large that a cut may not cost all of it. The server itself tells how much it has. */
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
 * Whether a new file belongs to the same people as the one that it is to replace: a web server may read it only as a
 * member of its group. An empty file tells, once for each directory.
 */
async function keepsOwner(commands: FtpCommands, path: string, existing: FileInfo): Promise<boolean> {
  if (!existing.user && !existing.group) return true;
  return (await newFileBeside(commands, path))?.owners === ownersOf(existing);
}

/** A server takes a file whose line has broken for a complete one. */
export async function isStored(commands: FtpCommands, path: string, sent: number): Promise<boolean> {
  try {
    const reply = await commands.send(`SIZE ${path}`);
    return Number(/^213 (\d+)/.exec(reply.message)?.[1] ?? sent) >= sent;
  } catch (error) {
    if (!(error instanceof FTPError)) throw error;
    return ((await findListed(commands, path))?.size ?? sent) >= sent;
  }
}

/** Something stands there, and nobody has agreed to replace it. */
export class NameTaken extends Refusal {
  constructor(path: string) {
    super(say('NAME_TAKEN', { name: posix.basename(path) }));
  }
}

/** What is left under the name that was meant must not be taken for the whole file. */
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

/** False where something stays on the server: the line is gone, or nothing may be deleted there. */
async function isRemoved(commands: FtpCommands, path: string): Promise<boolean> {
  try {
    await removeFile(commands, path);
    return true;
  } catch {
    // The first failure is the one to tell.
    return false;
  }
}
