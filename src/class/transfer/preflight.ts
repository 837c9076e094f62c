/** Looks at what a transfer would read and write, before it is queued and again before it writes. */
import { constants } from 'node:fs';
import { join, posix } from 'node:path';
import pLimit from 'p-limit';
import type { TransferErrorCode } from '../../common/transfer_error';
import { TransferError, transferErrorCode, withTransferCode } from '../../common/transfer_error';
import { isLocalFilePathWithin } from '../../local/path';
import { getSftpArchiveSource, isSftpRemoteRootPath } from '../remote_path';
import type { TransferConnection } from './connection';
import type { AssertCurrent, PreparedTransferBatch, TransferInspection, TransferItem } from './execution';
import { choiceOf, isOfOneFile } from './left_out';
import { transferText } from './requests';
import { LocalSide, type RemoteSide, type Side } from './side';
import { StandingFiles } from './standing_files';
import {
  localPaths,
  normalizeLocalTransferClaimTarget,
  requireLeaf,
  resolveSftpDownloadTarget,
  resolveSftpUploadTarget,
} from './targets';
import type { RefusedPath, TransferDirection, TransferTask } from './types';

/** All paths of a request together may be so long, in bytes. */
const MOST_PATH_BYTES = 8 * 1024 * 1024;
/** So many items of a request are looked at side by side, since a far server's answers take their time. */
const INSPECTED_AT_ONCE = 64;
/** So many folders are looked through side by side, since each keeps some open on the server. */
const treesInTurn = pLimit(8);

const refuse = (code: TransferErrorCode): never => {
  throw new TransferError(code);
};

/** Checks what the paths alone tell, and looks at no file. */
export function validateSftpTransferPaths(
  direction: TransferDirection,
  directory: string,
  paths: unknown,
): TransferItem[] {
  const isUpload = direction === 'upload';
  const local = localPaths(process.platform);
  transferText(directory);
  if (!Array.isArray(paths) || paths.length === 0) return refuse('SFTP_TRANSFER_LIMIT');
  if (!(isUpload ? posix : local).isAbsolute(directory)) refuse('SFTP_TRANSFER_INVALID');

  let bytes = Buffer.byteLength(directory);
  const targets = new Set<string>();
  return paths.map((path) => {
    const sourcePath = transferText(path);
    const source = isUpload ? local : posix;
    if (!source.isAbsolute(sourcePath)) refuse('SFTP_TRANSFER_INVALID');
    if (!isUpload && isSftpRemoteRootPath(sourcePath)) refuse('SFTP_TRANSFER_INVALID');
    const filename = requireLeaf(sourcePath, source);
    const targetPath = isUpload
      ? resolveSftpUploadTarget(directory, sourcePath)
      : resolveSftpDownloadTarget(directory, getSftpArchiveSource(sourcePath).basename);
    bytes += Buffer.byteLength(sourcePath) + Buffer.byteLength(targetPath);
    if (bytes > MOST_PATH_BYTES) refuse('SFTP_TRANSFER_LIMIT');
    transferText(targetPath);
    const key = isUpload ? targetPath : normalizeLocalTransferClaimTarget(targetPath);
    if (targets.has(key)) refuse('SFTP_TRANSFER_CONFLICT');
    targets.add(key);
    return { sourcePath, targetPath, filename };
  });
}

/**
 * Looks at many items side by side. For each item the server is asked several things in turn, which alone
 * would leave a long line idle.
 */
export async function severalAtOnce<T, R>(items: T[], inspect: (item: T) => Promise<R>): Promise<R[]> {
  const inTurn = pLimit(INSPECTED_AT_ONCE);
  try {
    return await Promise.all(items.map((item) => inTurn(() => inspect(item))));
  } finally {
    inTurn.clearQueue();
  }
}

/**
 * Looks at all items. Those that can't go keep none of the others from it; where nothing is left, this fails.
 */
export function prepareSftpTransferBatch(
  direction: TransferDirection,
  directory: string,
  paths: unknown,
  connection: TransferConnection,
  assertCurrent: AssertCurrent = () => {},
): Promise<PreparedTransferBatch> {
  return withTransferCode(async () => {
    const [here, there] = [new LocalSide(assertCurrent), connection.side(assertCurrent)];
    const [from, to] = direction === 'upload' ? [here, there] : [there, here];
    /** Tells whether a failure says something about this item alone, and nothing about the others. */
    const isOfOneItem = async (code: TransferErrorCode, { sourcePath }: TransferItem) =>
      isOfOneFile(code) ||
      code === 'SFTP_TRANSFER_UNSUPPORTED' ||
      (code === 'SFTP_TRANSFER_PATH_MISSING' && !(await from.find(sourcePath)));
    const inspect = (items: TransferItem[]) =>
      severalAtOnce(items, async (item) => {
        try {
          const inspection = await inspectSftpTransferTarget(direction, item, connection, assertCurrent);
          return { item: { ...item, ...inspection } };
        } catch (error) {
          const errorCode = transferErrorCode(error);
          if (!(await isOfOneItem(errorCode, item))) throw error;
          return { refusal: { path: item.sourcePath, errorCode } };
        }
      });
    // This begins before the directory's real path is known, which is mostly the same: a far server answers
    // all of it at once.
    const inspected = inspect(validateSftpTransferPaths(direction, directory, paths));
    inspected.catch(() => {});
    // With the real path everything goes where the person has looked, also when a link on the way is turned
    // elsewhere meanwhile.
    const normal = await to.realPath(directory);
    const isNormal = normal === directory;
    const found = await (isNormal ? inspected : inspect(validateSftpTransferPaths(direction, normal, paths)));
    const items = found.flatMap(({ item }) => item ?? []);
    const refused = found.flatMap(({ refusal }) => refusal ?? []);
    if (items.length === 0) requireNoneRefused(refused);
    return { directory: normal, items, refused };
  });
}

/** Fails for the first item that can't go. */
export function requireNoneRefused([first]: RefusedPath[]): void {
  if (first) throw new TransferError(first.errorCode, {}, lastStep(first.path));
}

/** The name at the end of a path, on a server or on this machine. */
const lastStep = (path: string) =>
  (path.startsWith('/') ? posix : localPaths(process.platform)).basename(path);

/**
 * Looks at the source and the target of a transfer. A link as a source is refused. At the target, a link on a
 * server counts as what it leads to. On this machine a file takes the link's place, and a folder never gets
 * into it, since a server may have sent the link before.
 */
export function inspectSftpTransferTarget(
  direction: TransferDirection,
  item: Pick<TransferTask, 'sourcePath' | 'targetPath' | 'leftOut'>,
  connection: TransferConnection,
  assertCurrent: AssertCurrent = () => {},
): Promise<TransferInspection> {
  return withTransferCode(async () => {
    const { sourcePath, targetPath } = item;
    const remote = connection.side(assertCurrent);
    const local = new LocalSide(assertCurrent);
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];

    const parentPath = to.paths.dirname(targetPath);
    // A far server is asked for all of it at once. If several things speak against the transfer, the first
    // one here counts.
    const [sourceFound, parentFound, realParent, targetFound] = [
      from.find(sourcePath),
      to.find(parentPath, 'through links'),
      to.realPath(parentPath),
      to.find(targetPath),
    ];
    for (const look of [parentFound, realParent, targetFound]) look.catch(() => {});

    const source = (await sourceFound) ?? refuse('SFTP_TRANSFER_PATH_MISSING');
    if (source.isLink) refuse('SFTP_TRANSFER_LINK_ALONE');
    if (source.kind === 'other') refuse('SFTP_TRANSFER_NO_FILE');
    const isDirectory = source.kind === 'directory';
    if (isDirectory) await requireArchiveOutside(from, sourcePath);

    const parent = (await parentFound) ?? refuse('SFTP_TRANSFER_PATH_MISSING');
    if (parent.kind !== 'directory') refuse('SFTP_TRANSFER_TYPE_MISMATCH');
    const { R_OK, W_OK, X_OK } = constants;
    if (direction === 'upload') await local.requireAccess(sourcePath, isDirectory ? R_OK | X_OK : R_OK);
    else await local.requireAccess(parentPath, W_OK | X_OK);

    const itself = await targetFound;
    const isReplaced = direction === 'download' && itself?.isLink === true && !isDirectory;
    const isFollowed = direction === 'upload' && itself?.isLink === true;
    const target = isFollowed ? await to.find(targetPath, 'through links') : itself;
    if (itself && !isReplaced && target?.kind !== source.kind) refuse('SFTP_TRANSFER_TYPE_MISMATCH');
    if (target && direction === 'download' && !isReplaced) await local.requireAccess(targetPath, W_OK);
    const replaced =
      isDirectory && target ? await treesInTurn(() => findStanding(direction, item, remote, local)) : null;
    const stamp = JSON.stringify([
      source.kind,
      target?.metadata ?? null,
      // The parent's size and times are left out: they change with the other items of a request, and with a
      // transfer's own archive.
      [...parent.identity, await realParent, isFollowed && (await to.realPath(targetPath))],
    ]);
    const conflict = target !== null;
    // A retry of what was left out doesn't ask about the folder again, but about files that have come there since.
    const replaces = item.leftOut && replaced ? replaced.holdsFiles : conflict;
    const newest = isDirectory ? (replaced?.newest ?? 0) : (target?.changed ?? 0);
    const { listed } = target ?? {};
    return {
      ...{ stamp, standing: replaced?.standing ?? null, source: isDirectory ? null : source.metadata },
      ...{ conflict, replaces, newest, listed, isDirectory },
    };
  });
}

/**
 * Finds the files in a target folder that are in the way of the source's. Others that merely lie there, such
 * as a log that grows, don't count.
 */
async function findStanding(
  direction: TransferDirection,
  { sourcePath, targetPath, leftOut }: Pick<TransferTask, 'sourcePath' | 'targetPath' | 'leftOut'>,
  remote: RemoteSide,
  local: LocalSide,
): Promise<{ standing: StandingFiles; holdsFiles: boolean; newest: number }> {
  const isUpload = direction === 'upload';
  const [here, there] = isUpload ? [sourcePath, targetPath] : [targetPath, sourcePath];
  const standing = new StandingFiles();
  const isMoved = choiceOf(leftOut);
  let holdsFiles = false;
  let newest = 0;
  await remote.walk(there, async (theirs) => {
    if (!isMoved(theirs.inTree)) return false;
    const path = join(here, theirs.inTree);
    const ours = await local.find(path);
    if (!ours) return false;
    const folders = [ours, theirs].filter(({ kind }) => kind === 'directory').length;
    if (folders === 2) return true;
    const [side, old] = isUpload ? [remote, theirs] : [local, { ...ours, path }];
    const { kind, metadata, isLink, changed } = old;
    const link = isLink ? await side.readLink(old.path) : null;
    standing.add(theirs.inTree, { kind, metadata, link }, changed);
    // Only a file is replaced by a file: a file and a folder never take each other's place.
    if (folders === 0) {
      holdsFiles = true;
      newest = Math.max(newest, changed);
    }
    return false;
  });
  return { standing, holdsFiles, newest };
}

/**
 * Refuses the temporary folder and those around it: archives of a folder are written there, and would become
 * part of themselves.
 */
async function requireArchiveOutside(side: Side, sourcePath: string): Promise<void> {
  const source = await side.realPath(sourcePath);
  const temporary = await side.realPath(side.temporaryFolder);
  if (isLocalFilePathWithin(source, temporary, side.platform)) refuse('SFTP_TRANSFER_UNSUPPORTED');
}
