import { randomUUID } from 'node:crypto';
import { posix } from 'node:path';
import { Readable } from 'node:stream';
import { FileInfo, FTPError } from 'basic-ftp';
import { Refusal } from '../../common/errors';
import { CutUpload, type FtpCommands, type TransferOptions } from './commands';

/** Knows how much of it has been read. */
export type Source = Readable & { readonly bytesRead: number };

export interface StoreOptions extends TransferOptions {
  /** Somebody compares the sizes of many files together. */
  isComparedLater?: boolean;
}

/**
 * Writes a file whole or not at all. `existing` is what stands under its name, which must be free without it: what
 * has arrived of a new file is deleted when it is cut. Where the server lets nothing be
 * put in its place, it is written over, and a part that remains is called so. `read` may be called twice; what
 * can't be read costs nothing that is there.
 */
export async function storeFile(
  commands: FtpCommands,
  path: string,
  read: () => Source | Promise<Source>,
  existing: FileInfo | undefined,
  options: StoreOptions = {},
): Promise<void> {
  if (!existing) return createFile(commands, path, await read(), options);
  if (existing.isFile && (await swapFile(commands, path, read, existing, options))) return;
  try {
    await send(commands, await read(), path, options);
  } catch (error) {
    throw error instanceof CutUpload ? partOf(path, error) : error;
  }
}

/** What is in memory already. */
export function streamOf(content: Buffer): Source {
  const stream = new Readable({ read() {} });
  stream.push(content);
  stream.push(null);
  return Object.assign(stream, { bytesRead: content.length });
}

/** Throws a `CutUpload` when the server has less than was sent. */
async function send(
  commands: FtpCommands,
  source: Source,
  path: string,
  options: StoreOptions,
): Promise<void> {
  await commands.upload(source, path, options);
  if (options.isComparedLater || (await isStored(commands, path, source.bytesRead))) return;
  throw new CutUpload(new Refusal('服务器没有收到全部内容'));
}

async function createFile(
  commands: FtpCommands,
  path: string,
  source: Source,
  options: StoreOptions,
): Promise<void> {
  try {
    await send(commands, source, path, options);
  } catch (error) {
    if (!(error instanceof CutUpload)) throw error;
    throw (await discard(commands, path)) ? error.reason : partOf(path, error);
  }
}

/** False where the server refuses a step of it, or would change whose the file is; it is then as it was. */
async function swapFile(
  commands: FtpCommands,
  path: string,
  read: () => Source | Promise<Source>,
  existing: FileInfo,
  options: TransferOptions,
): Promise<boolean> {
  const { permissions, hardLinkCount = 1 } = existing;
  // Its other names would keep the old content.
  if (!commands.replacesByRename || hardLinkCount > 1) return false;
  // A file that is protected from its owner is refused by the server only where it would be written over.
  if (permissions && !(permissions.user & FileInfo.UnixPermission.Write)) return false;
  const mode = permissions && `${permissions.user}${permissions.group}${permissions.world}`;
  const setMode = (file: string) =>
    isAccepted(mode ? commands.send(`SITE CHMOD ${mode} ${file}`) : undefined);
  // Whoever may not set the mode that a file has doesn't own it, or could not give it to the new one.
  if (!(await setMode(path))) return false;
  const beside = posix.join(posix.dirname(path), `.kv-ftp-${randomUUID()}`);
  try {
    if (!(await keepsOwner(commands, beside, existing))) return false;
    const source = await read();
    await commands.upload(source, beside, options);
    if (!(await isStored(commands, beside, source.bytesRead))) {
      throw new Refusal('文件只上传了一部分，原文件未更改');
    }
  } catch (error) {
    if (error instanceof FTPError) return false;
    await discard(commands, beside);
    throw error instanceof CutUpload ? error.reason : error;
  }
  if ((await setMode(beside)) && (await isAccepted(commands.rename(beside, path)))) return true;
  commands.replacesByRename = false;
  await discard(commands, beside);
  return false;
}

/**
 * Whether a new file belongs to the same people as the one that it is to replace: a web server may read it only as a
 * member of its group. An empty file tells, once for each directory.
 */
async function keepsOwner(commands: FtpCommands, beside: string, existing: FileInfo): Promise<boolean> {
  if (!existing.user && !existing.group) return true;
  const directory = posix.dirname(beside);
  if (!commands.ownersOfNew.has(directory)) {
    await commands.upload(streamOf(Buffer.alloc(0)), beside);
    const made = await findListed(commands, beside);
    await discard(commands, beside);
    commands.ownersOfNew.set(directory, made ? ownersOf(made) : null);
  }
  return commands.ownersOfNew.get(directory) === ownersOf(existing);
}

const ownersOf = ({ user, group }: FileInfo) => `${user}:${group}`;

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

/** Nothing where the directory can't be listed; its files may be open to us all the same. */
export async function findListed(commands: FtpCommands, path: string): Promise<FileInfo | undefined> {
  try {
    return await commands.find(path);
  } catch (error) {
    if (error instanceof FTPError) return undefined;
    throw error;
  }
}

async function isAccepted(step: Promise<unknown> | undefined): Promise<boolean> {
  try {
    await step;
    return true;
  } catch (error) {
    if (error instanceof FTPError) return false;
    throw error;
  }
}

/** What is left under the name that was meant must not be taken for the whole file. */
const partOf = (path: string, { message }: CutUpload) =>
  new Refusal(`远程文件 ${path} 只写入了一部分: ${message}`);

/** False where something stays on the server: the line is gone, or nothing may be deleted there. */
async function discard(commands: FtpCommands, path: string): Promise<boolean> {
  try {
    if (await isAccepted(commands.send(`DELE ${path}`))) return true;
    // Some servers have done it by themselves.
    return !(await commands.exists(path));
  } catch {
    // The first failure is the one to tell.
    return false;
  }
}
