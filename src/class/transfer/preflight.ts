/** Looks at what a transfer would read and write, before it is queued and again before it writes. */
import { constants } from 'node:fs';
import { access, lstat, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { posix } from 'node:path';
import pLimit from 'p-limit';
import { systemPath } from '../../common/byte_names';
import { isLocalFilePathWithin } from '../local/path';
import { realPathOf } from '../local/real_path';
import { nativeHelper } from '../process/native_helper';
import type { RemoteFiles } from '../server/remote_files';
import { getSftpArchiveSource, isSftpRemoteRootPath } from '../sftp/remote_path';
import type { SftpSession } from '../sftp/session';
import { transferStat, transferTimeout } from './bounded_wait';
import { nullWhenMissing, SftpTransferError, withTransferCode } from './errors';
import type { AssertCurrent, PreparedTransferBatch, TransferInspection, TransferItem } from './execution';
import { kindOf, type NodeKind } from './node_kind';
import {
  createSftpTransferScanBudget,
  remoteMetadata,
  type ScanBudget,
  stampRemoteTree,
} from './remote_tree';
import { transferText } from './requests';
import {
  localPaths,
  normalizeLocalTransferClaimTarget,
  requireLeaf,
  resolveSftpDownloadTarget,
  resolveSftpUploadTarget,
} from './targets';
import { localMetadata, type NodeMetadata, type TreeUse } from './tree_stamp';
import type { TransferDirection, TransferErrorCode } from './types';

/** All paths of a request together. */
const MOST_PATH_BYTES = 8 * 1024 * 1024;
/** Each waits for a far server's answers, which takes its time. */
const INSPECTED_AT_ONCE = 64;
/** Each holds folders open. */
const treesInTurn = pLimit(8);
const REMOTE_TEMPORARY_FOLDER = '/tmp';

const refuse = (code: TransferErrorCode): never => {
  throw new SftpTransferError(code);
};

/** Looks at no file system. */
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

/** For one item a server is asked several things in turn, which alone would leave a long line idle. */
export async function severalAtOnce<T, R>(items: T[], inspect: (item: T) => Promise<R>): Promise<R[]> {
  const inTurn = pLimit(INSPECTED_AT_ONCE);
  try {
    return await Promise.all(items.map((item) => inTurn(() => inspect(item))));
  } finally {
    inTurn.clearQueue();
  }
}

/** The first item that fails fails them all. */
export function prepareSftpTransferBatch(
  direction: TransferDirection,
  directory: string,
  paths: unknown,
  session: SftpSession,
  assertCurrent: AssertCurrent = () => {},
): Promise<PreparedTransferBatch> {
  return withTransferCode(async () => {
    validateSftpTransferPaths(direction, directory, paths);
    const normal = await (direction === 'upload' ? remotePathOf(session, directory) : realPathOf(directory));
    const items = await severalAtOnce(validateSftpTransferPaths(direction, normal, paths), async (item) => ({
      ...item,
      ...(await inspectSftpTransferTarget(direction, item, session, assertCurrent)),
    }));
    return { directory: normal, items };
  });
}

/** Should a link on the way be turned elsewhere meanwhile, everything goes where the person has looked. */
function remotePathOf({ files }: SftpSession, path: string): Promise<string> {
  if (!files) return refuse('SFTP_TRANSFER_DISCONNECTED');
  return transferTimeout(files.realPath(path), createSftpTransferScanBudget().ioTimeoutMs);
}

interface InspectionOptions {
  budget?: ScanBudget;
  /** What can't be sent in a folder is named before anything else happens; later on, the folder may be in use. */
  looksIntoSource?: boolean;
}

/** Takes a link as a source for what it is, which is refused. At the target it stands for what it leads to. */
export function inspectSftpTransferTarget(
  direction: TransferDirection,
  { sourcePath, targetPath }: Pick<TransferItem, 'sourcePath' | 'targetPath'>,
  session: SftpSession,
  assertCurrent: AssertCurrent = () => {},
  { budget = createSftpTransferScanBudget(), looksIntoSource = true }: InspectionOptions = {},
): Promise<TransferInspection> {
  return withTransferCode(async () => {
    const { files } = session;
    if (!files) return refuse('SFTP_TRANSFER_DISCONNECTED');
    const remote = new RemoteSide(files, assertCurrent, budget);
    const local = new LocalSide(assertCurrent);
    const [from, to] = direction === 'upload' ? [local, remote] : [remote, local];

    const parentPath = to.paths.dirname(targetPath);
    // A far server is asked for all of it at once. Of several reasons against a transfer the first one here counts.
    const [sourceFound, parentFound, realParent, targetFound] = [
      from.find(sourcePath),
      to.find(parentPath, 'through links'),
      to.realPath(parentPath),
      to.find(targetPath),
    ];
    for (const look of [parentFound, realParent, targetFound]) look.catch(() => {});

    const source = (await sourceFound) ?? refuse('SFTP_TRANSFER_PATH_MISSING');
    if (source.kind === 'other') refuse('SFTP_TRANSFER_TYPE_MISMATCH');
    const isDirectory = source.kind === 'directory';
    if (isDirectory) await requireArchiveOutside(from, sourcePath);

    const parent = (await parentFound) ?? refuse('SFTP_TRANSFER_PATH_MISSING');
    if (parent.kind !== 'directory') refuse('SFTP_TRANSFER_TYPE_MISMATCH');
    const { R_OK, W_OK, X_OK } = constants;
    if (direction === 'upload') await local.requireAccess(sourcePath, isDirectory ? R_OK | X_OK : R_OK);
    else await local.requireAccess(parentPath, W_OK | X_OK);

    const itself = await targetFound;
    const isLink = itself?.kind === 'other';
    const target = isLink ? await to.find(targetPath, 'through links') : itself;
    if (itself && target?.kind !== source.kind) refuse('SFTP_TRANSFER_TYPE_MISMATCH');
    if (target && direction === 'download') await local.requireAccess(targetPath, W_OK);
    if (isDirectory && looksIntoSource) await treesInTurn(() => from.stampTree(sourcePath, 'source'));

    const stamp = JSON.stringify([
      source.kind,
      target?.metadata ?? null,
      // Its size and times change with the other items of a request, and with a transfer's own archive.
      [...parent.identity, await realParent, isLink && (await to.realPath(targetPath))],
      isDirectory && target ? await treesInTurn(() => to.stampTree(targetPath, 'target')) : null,
    ]);
    return { stamp, source: isDirectory ? null : source.metadata, conflict: target !== null, isDirectory };
  });
}

/** A folder's archive is written there, and must not become part of itself. */
async function requireArchiveOutside(side: Side, sourcePath: string): Promise<void> {
  const source = await side.realPath(sourcePath);
  const temporary = await side.realPath(side.temporaryFolder);
  if (isLocalFilePathWithin(source, temporary, side.platform)) refuse('SFTP_TRANSFER_UNSUPPORTED');
}

type Look = 'itself' | 'through links';

interface Node {
  kind: NodeKind;
  metadata: NodeMetadata;
  /** By which a directory is known again, whatever happens in it. */
  identity: (number | null)[];
}

/** The file system that a transfer reads, or the one that it writes. */
abstract class Side {
  abstract readonly platform: string;
  abstract readonly temporaryFolder: string;

  constructor(protected readonly assertCurrent: AssertCurrent) {}

  get paths() {
    return localPaths(this.platform);
  }

  /** What is at the path itself, or where it leads; null only when nothing is. */
  find(path: string, how: Look = 'itself'): Promise<Node | null> {
    return this.step(() => this.look(path, how)).catch(nullWhenMissing);
  }

  abstract realPath(path: string): Promise<string>;
  abstract stampTree(root: string, use: TreeUse): Promise<string>;
  protected abstract look(path: string, how: Look): Promise<Node>;

  protected async step<T>(work: () => Promise<T>): Promise<T> {
    this.assertCurrent();
    try {
      return await work();
    } finally {
      // A session that has gone is the reason of whatever else went wrong.
      this.assertCurrent();
    }
  }
}

class LocalSide extends Side {
  readonly platform = process.platform;
  readonly temporaryFolder = tmpdir();

  realPath(path: string): Promise<string> {
    return this.step(() => realPathOf(path));
  }

  async requireAccess(path: string, mode: number): Promise<void> {
    await this.step(() => access(systemPath(path), mode));
  }

  /** In the helper program, where thousands of files keep nobody waiting. */
  async stampTree(root: string, use: TreeUse): Promise<string> {
    const stop = new AbortController();
    const onNews = () => {
      try {
        this.assertCurrent();
      } catch (error) {
        stop.abort(error);
      }
    };
    try {
      return await this.step(() =>
        nativeHelper.read('stampTree', { root, use }, { signal: stop.signal, onNews }),
      );
    } catch (error) {
      throw stop.signal.aborted ? stop.signal.reason : error;
    }
  }

  protected async look(path: string, how: Look): Promise<Node> {
    const found = await (how === 'itself' ? lstat : stat)(systemPath(path));
    return {
      kind: kindOf(found),
      metadata: localMetadata(found),
      identity: [found.mode, found.ino, found.dev],
    };
  }
}

class RemoteSide extends Side {
  readonly platform = 'linux';
  readonly temporaryFolder = REMOTE_TEMPORARY_FOLDER;

  constructor(
    private readonly files: RemoteFiles,
    assertCurrent: AssertCurrent,
    private readonly budget: ScanBudget,
  ) {
    super(assertCurrent);
  }

  realPath(path: string): Promise<string> {
    return this.step(() => transferTimeout(this.files.realPath(path), this.budget.ioTimeoutMs));
  }

  stampTree(root: string, use: TreeUse): Promise<string> {
    return stampRemoteTree(this.files, root, use, this.assertCurrent, this.budget);
  }

  protected async look(path: string, how: Look): Promise<Node> {
    const found = await (how === 'itself'
      ? transferStat(this.files, path)
      : transferTimeout(this.files.stat(path), this.budget.ioTimeoutMs));
    return { kind: kindOf(found), metadata: remoteMetadata(found), identity: [found.mode, null, null] };
  }
}
