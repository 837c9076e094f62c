/**
 * Finds out what a server makes of a new file: who owns it, and who else may read it. An empty file is made
 * for that.
 */
import { posix } from 'node:path';
import { type FileInfo, FTPError } from 'basic-ftp';
import { newBesideName } from '../../common/beside_name';
import { OWNER_FILLS, OWNER_FILLS_FOLDER, READ_RIGHTS } from '../../common/file_rights';
import { withCopyBeside } from '../storage/files_beside';
import { findWithItsFolder } from '../storage/with_its_folder';
import { CutUpload, type FtpCommands, isAccepted } from './commands';
import type { TransferOptions } from './data_transfer';
import { changedAt, timeOf } from './listing';
import { learnZone } from './server_zone';

export interface NewFile {
  owners: string;
  /** The file's rights as the bits of a mode. Undefined where the server tells none, as on Windows. */
  rights: number | undefined;
  /** Whether this login may change these rights. */
  mayChange: boolean;
  /** Whether the file may be filled later. Some servers take no content for a file that exists. */
  mayFill: boolean;
  /** So many milliseconds the server's clock runs ahead of this machine's. */
  clockAhead: number;
}

/** Servers tell times in whole seconds. */
const CLOCK_STEP_MS = 1000;
/** The rights that most servers give a new file. */
const USUAL_RIGHTS = 0o644;
/** Stands for an owner that isn't known, and differs from every one that a listing tells. */
const NOBODY_KNOWN = '';

export const besidePath = (path: string) => posix.join(posix.dirname(path), newBesideName());

/** The rights as the bits of a mode; undefined where the listing tells none. */
export const rightsOf = ({ permissions }: FileInfo): number | undefined =>
  permissions && permissions.user * 0o100 + permissions.group * 0o10 + permissions.world;

/** Sets the rights of a file. Gives false where the server refuses it. */
export async function setRights(commands: FtpCommands, path: string, rights: number): Promise<boolean> {
  const mode = rights.toString(8).padStart(3, '0');
  const isSet = await isAccepted(commands.send(`SITE CHMOD ${mode} ${path}`));
  return isSet || isAccepted(commands.send(`MFF UNIX.mode=0${mode}; ${path}`));
}

export const ownersOf = ({ user, group }: FileInfo) => `${user}:${group}`;

/**
 * Tells what the server makes of a new file in the folder of this path. It is found out once for each folder;
 * null where that isn't possible.
 */
export async function newFileBeside(commands: FtpCommands, path: string): Promise<NewFile | null> {
  const { newFiles } = commands;
  const folder = posix.dirname(path);
  const known = newFiles.get(folder);
  if (known !== undefined) return known;
  const made = await makeOne(commands, besidePath(path));
  newFiles.set(folder, made);
  return made;
}

async function makeOne(commands: FtpCommands, beside: string): Promise<NewFile | null> {
  const fill = () => commands.upload(Buffer.alloc(0), beside);
  const look = async () => {
    const now = Date.now();
    await fill();
    const madeAt = timeOf((await commands.modifiedAt(beside)) ?? '');
    const clockAhead = Number.isNaN(madeAt) ? 0 : learnZone(commands.place, madeAt - now);
    const made = await findListed(commands, beside);
    // Many servers list no name that begins with a dot.
    const rights = made ? rightsOf(made) : USUAL_RIGHTS;
    const mayChange = rights !== undefined && (await setRights(commands, beside, rights));
    if (!made && !mayChange) return null;
    const owners = made ? ownersOf(made) : NOBODY_KNOWN;
    return { owners, rights, mayChange, mayFill: await isAccepted(fill()), clockAhead };
  };
  try {
    return await withCopyBeside(commands.place, beside, () => removeBeside(commands, beside), look);
  } catch (error) {
    if (error instanceof FTPError) return null;
    throw error instanceof CutUpload ? error.reason : error;
  }
}

interface RightsLimit {
  /** The file has been made, and has no content yet. */
  hasBegun: boolean;
  /**
   * Call this when the content has arrived. Gives false if people may read the file who may not read its
   * source.
   */
  settle(): Promise<boolean>;
}

/**
 * Gives a new file no more rights than its source has, from its first byte on, where the server allows that.
 * The right to run a script stays.
 */
export async function limitRights(
  commands: FtpCommands,
  path: string,
  source: number | undefined,
  /** An earlier attempt has made the file. */
  isKnown: boolean,
  meanwhile: TransferOptions['meanwhile'],
): Promise<RightsLimit> {
  const made = source === undefined ? null : await whatIsMade(commands, path);
  if (source === undefined || made?.rights === undefined)
    return { hasBegun: false, settle: async () => true };
  const { rights: given, mayChange, mayFill } = made;
  const rights = source & withExecution(given);
  if (!mayChange) return { hasBegun: false, settle: async () => (given & ~rights) === 0 };
  const first = rights | OWNER_FILLS;
  const hasBegun = !isKnown && mayFill && (given & ~first) !== 0;
  let current = isKnown ? undefined : given;
  if (hasBegun) {
    await commands.upload(Buffer.alloc(0), path, { meanwhile });
    if (await setRights(commands, path, first)) current = first;
  }
  return { hasBegun, settle: async () => current === rights || setRights(commands, path, rights) };
}

/** Gives a new folder no more rights than its source has. Its owner may fill it in any case. */
export async function limitFolder(commands: FtpCommands, path: string, source: number): Promise<void> {
  const made = await whatIsMade(commands, posix.join(path, 'file'));
  if (!made?.mayChange || made.rights === undefined) return;
  const usual = withExecution(made.rights) | OWNER_FILLS_FOLDER;
  const rights = (source & usual) | OWNER_FILLS_FOLDER;
  if (rights !== usual) await setRights(commands, path, rights);
}

const knownNewFile = (commands: FtpCommands) => [...commands.newFiles.values()].find((made) => made !== null);

/**
 * Tells whether a file was changed or put there after a time of this machine. False where the server doesn't
 * tell, and for a file that claims to be from the future.
 */
export async function isChangedSince(commands: FtpCommands, path: string, time: number): Promise<boolean> {
  const { clockAhead = 0 } = knownNewFile(commands) ?? {};
  const changed = (await changedAt(commands, path)) - clockAhead;
  return changed > time + CLOCK_STEP_MS && changed <= Date.now() + CLOCK_STEP_MS;
}

/**
 * Tells what the server makes of a new file, which is the same in all its folders. Where files can't be
 * renamed, as in a folder that only takes them in, they can't be deleted either, so none is made to find out.
 */
export async function whatIsMade(commands: FtpCommands, path: string): Promise<NewFile | null> {
  const known = knownNewFile(commands);
  if (known) return known;
  return (await commands.mayRename(besidePath(path))) ? newFileBeside(commands, path) : null;
}

/**
 * Adds the right to run wherever there is the right to read. A server gives no new file that right, but a
 * script or a folder may keep it.
 */
const withExecution = (rights: number) => rights | ((rights & READ_RIGHTS) >> 2);

/**
 * Describes a file as its directory lists it. Undefined also where the directory can't be listed: its files
 * may be open to this login all the same.
 */
export async function findListed(commands: FtpCommands, path: string): Promise<FileInfo | undefined> {
  try {
    return await commands.find(path);
  } catch (error) {
    if (error instanceof FTPError) return undefined;
    throw error;
  }
}

/** Deletes a file. After an upload that was cut, some servers have already done that by themselves. */
export async function removeFile(commands: FtpCommands, path: string): Promise<void> {
  try {
    await commands.send(`DELE ${path}`);
  } catch (error) {
    if (!(error instanceof FTPError) || (await commands.exists(path))) throw error;
  }
}

/** Deletes a copy that was to lie on the server for a time only, also where its folder has another name by now. */
export async function removeBeside(commands: FtpCommands, path: string): Promise<void> {
  await removeFile(commands, path);
  const moved = await findWithItsFolder(path, {
    exists: (each) => commands.exists(each),
    foldersIn: async (folder) =>
      (await commands.list(folder)).filter(({ isDirectory }) => isDirectory).map(({ name }) => name),
    atOnce: 1,
  });
  if (moved !== undefined) await removeFile(commands, moved);
}
