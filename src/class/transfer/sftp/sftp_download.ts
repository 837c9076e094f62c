import { constants } from 'node:fs';
import { access, chmod, lstat, mkdir, readdir, rename, rm, symlink, utimes } from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
import pLimit from 'p-limit';
import { newBesideName } from '../../../common/beside_name';
import { systemPath } from '../../../common/byte_names';
import { eachAtOnce } from '../../../common/each_at_once';
import { FETCHED_RIGHTS, OWNER_FILLS, OWNER_FILLS_FOLDER } from '../../../common/file_rights';
import type { TransferErrorCode } from '../../../common/transfer_error';
import { nullWhenMissing, TransferError, transferErrorCode } from '../../../common/transfer_error';
import { isLocalName } from '../../../local/path';
import { realPathOf } from '../../../local/real_path';
import type { NodeMetadata } from '../../../local/tree_stamp';
import type { UnpackRequest } from '../../../native/archives';
import type { Unfit } from '../../../native/unfit';
import { THIS_MACHINE } from '../../place';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../../process/native_helper';
import { escapePath } from '../../remote_path';
import { isNotRun } from '../../server/command';
import { isRefused } from '../../server/remote_files';
import type { OpenLocalFile } from '../../server/thread/thread_client';
import { besidePath } from '../../sftp/take_place';
import { withCopyBeside } from '../../storage/files_beside';
import { CopyBeside, type KeptPart } from '../../storage/kept_part';
import { putHere } from '../../storage/put_here';
import { removeBesideHere } from '../../storage/remove_beside_here';
import { localPieces, type ReadPiece, watchSource } from '../../storage/watch_source';
import { leftToMove } from '../left_out';
import { remotePieces } from './remote_pieces';
import { remoteMetadata } from './remote_tree';
import {
  ARCHIVE,
  type Arrival,
  type MovedFile,
  type MovePiece,
  PACKED_AT_ONCE,
  type PackageWay,
  SftpTransfer,
} from './sftp_transfer';
import { changedWhilePacked } from './tar_warnings';
import {
  asChanged,
  bytesOf,
  FILES_AT_ONCE,
  folderOf,
  hasSameSize,
  isSameFile,
  nodesHere,
  nodesThere,
  ofKind,
  packagesOf,
  REQUESTS_AT_ONCE,
  sortOut,
  type TreeNode,
} from './tree_nodes';

/** For a file whose size a server doesn't tell, it gives no more than this at once. */
const PART_BYTES = 32 * 1024;

const CODES: Record<Unfit, TransferErrorCode> = {
  'name refused': 'SFTP_TRANSFER_NAME_REFUSED',
  'names alike': 'SFTP_TRANSFER_NAMES_ALIKE',
  'links refused': 'SFTP_TRANSFER_LINK_REFUSED',
  'too large': 'SFTP_TRANSFER_FILE_TOO_LARGE',
};

interface FetchOptions extends MovedFile {
  rights?: number;
}

/** Fetches a file, or a folder: the small files in it as archives that the server packs. */
export class SftpDownload extends SftpTransfer {
  protected readonly to: Arrival = {
    place: THIS_MACHINE,
    find: (path) => lstat(systemPath(path)).catch(nullWhenMissing),
    remove: removeHere,
    removeBeside: removeBesideHere,
    piecesOf: localPieces,
    nodesIn: (folder) => nodesHere(folder, this.signal),
  };

  protected piecesFrom(path: string): ReadPiece {
    return remotePieces(this.files, path);
  }

  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const { allowOverwrite } = this.order;
    // A far server is asked for all of it at once.
    const checked = this.checkTarget();
    checked.catch(() => {});
    const source = await this.files.lstat(sourcePath);
    const old = await lstat(systemPath(targetPath)).catch(nullWhenMissing);
    // A file takes the place of a link itself: the server may not write to what the link leads to.
    const replaced = old?.isSymbolicLink() && source.isFile() ? null : old;
    const isFolder = await this.isFolder(source, replaced);
    const changed = await checked;
    // Links on the way are followed once, so that none which changes meanwhile leads anywhere else.
    const target = allowOverwrite
      ? join(await realPathOf(dirname(targetPath)), basename(targetPath))
      : targetPath;
    if (isFolder) await this.fetchFolder(sourcePath, target, changed);
    else {
      // A file that replaces another one gets the old one's rights in the end.
      const rights = replaced ? OWNER_FILLS : source.mode & FETCHED_RIGHTS;
      await this.fetchOne(sourcePath, remoteMetadata(source), target, rights);
    }
  }

  private async fetchOne(
    sourcePath: string,
    source: NodeMetadata,
    target: string,
    rights: number,
  ): Promise<void> {
    const part = this.partFrom(sourcePath, source);
    const beside = part ?? new CopyBeside({ place: THIS_MACHINE, remove: removeBesideHere });
    await beside.hold(join(dirname(target), newBesideName()), async (path) => {
      await this.fetchFile(sourcePath, path, { part, rights: rights | OWNER_FILLS });
      if ((rights & OWNER_FILLS) !== OWNER_FILLS) await chmod(systemPath(path), rights);
      await this.checkTarget();
      await this.putInPlace(path, target);
      // Comes last, since the content may have been written into the old file. Only that file's owner may set its time.
      const { modified } = source;
      if (modified !== null) await utimes(systemPath(target), modified, modified).catch(() => {});
    });
  }

  private putInPlace(arrived: string, target: string): Promise<void> {
    return putHere({ arrived, target, overwrite: this.order.allowOverwrite });
  }

  /** The folder arrives beside its target, on the same disk, and stays there after a cut for the next attempt. */
  private async fetchFolder(sourcePath: string, target: string, changed: string[]): Promise<void> {
    const { filename } = this.task;
    const { allowOverwrite } = this.order;
    const found = await nodesThere(this.files, sourcePath, () => this.checkCanceled(), this.memory);
    const there = allowOverwrite ? await nodesHere(target, this.signal) : [];
    const standing = new Map(there.map(({ inTree, kind }) => [inTree, kind === 'directory']));
    this.placed = findPlaced(found, there, changed);
    const missing = found.filter(({ inTree }) => !this.placed.has(inTree));
    const theirs = asChanged(changed.filter((inTree) => !this.placed.has(inTree)));
    const part = this.folderPart();
    const newPath = join(allowOverwrite ? target : dirname(target), newBesideName());
    await part.hold(newPath, async (into, done) => {
      const arrived = join(into, filename);
      await mkdir(systemPath(arrived), { mode: OWNER_FILLS_FOLDER, recursive: true });
      const unfit = new Map([...(await this.findUnfit(found, into, there)), ...theirs]);
      const nodes = sortOut(missing, this.leftOut, { only: leftToMove(this.task), standing, unfit });
      if (done > 0) await this.unpackParts(nodes, arrived, done);
      await this.fill(nodes, arrived, part, done > 0);
      await this.leaveChanged(arrived);
      await this.putInPlace(arrived, target);
      // Folders become read-only after they have their names, since such a folder doesn't move.
      const isClosed = ({ inTree, mode }: TreeNode) => !isOpen(mode) && !standing.has(inTree);
      for (const { inTree, mode } of ofKind(nodes, 'directory').filter(isClosed).toReversed())
        await chmod(systemPath(join(target, inTree)), mode & FETCHED_RIGHTS);
    });
  }

  /**
   * Finds the nodes that this machine can't take: names and sizes that the disk of `folder` refuses, and
   * files that would replace something protected `there`.
   */
  private async findUnfit(
    nodes: TreeNode[],
    folder: string,
    there: TreeNode[],
  ): Promise<Map<string, TransferErrorCode>> {
    const request = { folder, nodes: nodes.map(({ inTree, kind, size }) => ({ inTree, kind, size })) };
    const found = await nativeHelper.change('findUnfit', request, { signal: this.signal });
    const unfit = new Map(found.map(([inTree, reason]) => [inTree, CODES[reason]]));
    for (const { inTree } of nodes)
      if (inTree && !isLocalName(posix.basename(inTree), process.platform))
        unfit.set(inTree, 'SFTP_TRANSFER_NAME_REFUSED');
    const { W_OK, X_OK } = constants;
    const closed = new Set<string>();
    await eachAtOnce(there, REQUESTS_AT_ONCE, ({ inTree, kind, path }) =>
      kind === 'link' || kind === 'other'
        ? Promise.resolve()
        : access(systemPath(path), kind === 'directory' ? W_OK | X_OK : W_OK).catch(() => closed.add(inTree)),
    );
    for (const { inTree, kind } of closed.size > 0 ? nodes : []) {
      const isHeld = kind !== 'directory' && closed.has(inTree);
      if (inTree && (isHeld || closed.has(folderOf(inTree)))) unfit.set(inTree, 'SFTP_TRANSFER_PERMISSION');
    }
    return unfit;
  }

  private async fill(nodes: TreeNode[], arrived: string, part: KeptPart, hasLeft: boolean): Promise<void> {
    const pathOf = ({ inTree }: TreeNode) => systemPath(join(arrived, inTree));
    const left = hasLeft ? await this.findWhole(nodes, arrived) : new Set(['']);
    let whole = left;
    const missing = (kind: TreeNode['kind']) =>
      ofKind(nodes, kind).filter(({ inTree }) => !whole.has(inTree));
    const folders = ofKind(nodes, 'directory');
    for (const folder of missing('directory')) await mkdir(pathOf(folder), { mode: OWNER_FILLS_FOLDER });

    const bytes = bytesOf(nodes);
    const begin = () => this.beginFolder(bytes, bytes - bytesOf(missing('file')));
    const packages = packagesOf(missing('file'));
    if (packages.length > 0 && (await this.mayRunTar())) {
      this.enter('compressing');
      await this.fetchPackages(packages, { arrived, part, begin });
      whole = await this.findWhole(nodes, arrived, hasSameSize);
    }
    begin();
    const findSource = (inTree: string) => this.files.findItself(posix.join(this.task.sourcePath, inTree));
    const fetch = (node: TreeNode) =>
      this.unlessLeftOut(node.inTree, () => this.fetchInTree(node, arrived, part), findSource);
    await eachAtOnce(missing('file'), FILES_AT_ONCE, fetch);
    // Links come last, so that nothing is written through one.
    const makeLink = async (node: TreeNode) =>
      symlink(systemPath(await this.files.readLink(node.path)), pathOf(node));
    await eachAtOnce(missing('link'), REQUESTS_AT_ONCE, (node) =>
      this.unlessLeftOut(node.inTree, () => makeLink(node), findSource),
    );
    for (const folder of folders)
      await chmod(pathOf(folder), (folder.mode & FETCHED_RIGHTS) | OWNER_FILLS_FOLDER);
  }

  private async fetchInTree(node: TreeNode, arrived: string, part: KeptPart): Promise<void> {
    const { inTree, path, mode, size, modified } = node;
    const localPath = join(arrived, inTree);
    const own = this.partFrom(path, { mode, size, modified }, inTree);
    if (own) {
      await own.hold(join(dirname(arrived), newBesideName()), async (beside) => {
        await this.fetchFile(path, beside, { part: own, isAll: false });
        await rename(systemPath(beside), systemPath(localPath));
      });
    } else {
      await this.fetchFile(path, localPath, { isAll: false }).catch(async (error) => {
        // To some disks two names are one: then the file there belongs to the other name, and stays.
        if (transferErrorCode(error) !== 'SFTP_TRANSFER_TARGET_CHANGED') await removeHere(localPath);
        throw error;
      });
    }
    await chmod(systemPath(localPath), mode & FETCHED_RIGHTS);
    await utimes(systemPath(localPath), modified / 1000, modified / 1000);
    part.confirm(part.done || 1);
  }

  /**
   * Fetches small files as archives. Files that the server can't pack are missing afterwards, and are fetched
   * one by one.
   */
  private async fetchPackages(packages: TreeNode[][], way: PackageWay): Promise<void> {
    const inTurn = pLimit(1);
    await eachAtOnce(packages, PACKED_AT_ONCE, (some) =>
      this.packThere(some, (packed, changed) => inTurn(() => this.unpackHere(some, packed, changed, way))),
    );
  }

  private async unpackHere(
    nodes: TreeNode[],
    packed: string,
    changed: string[],
    { arrived, part, begin }: PackageWay,
  ): Promise<void> {
    const archive = join(dirname(arrived), newBesideName(ARCHIVE));
    begin();
    part.confirm(1);
    const onArrived = (bytes: number) => part.confirm(bytes || 1);
    await this.fetchFile(packed, archive, { isAll: false, onArrived, worth: bytesOf(nodes) });
    await this.unpack({ archive, into: arrived, files: nodes.map(({ inTree }) => inTree) });
    for (const file of changed) await removeHere(join(arrived, file));
  }

  private async unpack(request: UnpackRequest): Promise<void> {
    const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
    await nativeHelper.change('unpackFiles', request, call).catch(() => this.checkCanceled());
  }

  /**
   * Unpacks the archives that an earlier attempt has left. Where one was cut off after so many bytes, it
   * still gives its first files.
   */
  private async unpackParts(nodes: TreeNode[], arrived: string, bytes: number): Promise<void> {
    const into = dirname(arrived);
    const files = ofKind(nodes, 'file').map(({ inTree }) => inTree);
    for (const name of await readdir(systemPath(into)))
      if (name.startsWith(`.kv-${ARCHIVE}`))
        await this.unpack({ archive: join(into, name), into: arrived, files, bytes });
  }

  /** Packs files on the server. `use` gets the archive, and the files that changed meanwhile. */
  private async packThere(
    nodes: TreeNode[],
    use: (packed: string, changed: string[]) => Promise<void>,
  ): Promise<void> {
    const { files } = this;
    const packed = besidePath('/tmp');
    const remove = () => files.removeIfThere(packed);
    await withCopyBeside(this.session.place, packed, remove, async () => {
      // The archive is made beforehand, since packing keeps the rights of an existing file. A new one could
      // be read by every user of the server.
      await files.close(await files.open(packed, 'create', 0o600));
      const names = nodes.map(({ inTree }) => `./${inTree}\n`).join('');
      const pack = `tar -zcf ${escapePath(packed)} -C ${escapePath(this.task.sourcePath)} -T /dev/stdin`;
      const { stderr } = await this.runThere(`LC_ALL=C ${pack}`, names);
      if (!/No space left on device|quota exceeded/i.test(stderr))
        await use(packed, changedWhilePacked(stderr));
    }).catch((error) => {
      if (!isNotRun(error) && !isRefused(error)) throw error;
    });
  }

  private async fetchFile(
    remotePath: string,
    localPath: string,
    { rights, ...counting }: FetchOptions = {},
  ): Promise<void> {
    const { files } = this;
    await files.withFile(remotePath, 'read', async (from) => {
      const found = await files.statsOf(from);
      if (!found.isFile()) throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
      const size = found.size || (await this.measure(from));
      const look = async () => remoteMetadata(await files.lstat(remotePath));
      const read = (position: number, length: number) => files.read(from, position, length);
      const isSame = (arrived: string, bytes: number) => this.isSameStart(arrived, remotePath, bytes);
      const watching = watchSource(look, read, found.size, isSame);
      // A failure is reported at the end, where the result is waited for.
      watching.catch(() => {});
      const done = counting.part?.done ?? 0;
      const fill = async ({ id }: OpenLocalFile) => {
        const move: MovePiece = (offset, length) => this.client.call('download', [from, id, offset, length]);
        await this.moveFile({ size, start: done, end: size }, move, counting);
        await this.client.call('syncLocalFile', [id]);
      };
      await this.withLocalFile(localPath, done > 0 ? 'r+' : 'wx', fill, rights);
      const requireUnchanged = await watching;
      await requireUnchanged(localPath);
    });
    await this.checkpoint();
  }

  /**
   * Reads a file to its end, and gives its length: files of the system, such as those in /proc, say that they
   * are empty and hold something.
   */
  private async measure(file: Buffer): Promise<number> {
    for (let size = 0; ; ) {
      const part = await this.files.read(file, size, PART_BYTES);
      this.checkCanceled();
      if (part.length === 0) return size;
      size += part.length;
    }
  }
}

/** Finds those of the `changed` files that are just as they are on the server: an earlier attempt has put them there. */
function findPlaced(nodes: TreeNode[], there: TreeNode[], changed: string[]): Set<string> {
  const isChanged = new Set(changed);
  const old = new Map(there.map((node) => [node.inTree, node]));
  const isPlaced = (node: TreeNode) => {
    const present = isChanged.has(node.inTree) ? old.get(node.inTree) : undefined;
    return present !== undefined && isSameFile(node, present);
  };
  return new Set(nodes.filter(isPlaced).map(({ inTree }) => inTree));
}

const isOpen = (mode: number) => (mode & OWNER_FILLS_FOLDER) === OWNER_FILLS_FOLDER;

const removeHere = (path: string) => rm(systemPath(path), { recursive: true, force: true });
