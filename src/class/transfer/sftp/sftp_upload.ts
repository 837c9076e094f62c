import { lstat, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, posix } from 'node:path';
import pLimit from 'p-limit';
import { newBesideName } from '../../../common/beside_name';
import { systemPath } from '../../../common/byte_names';
import { eachAtOnce } from '../../../common/each_at_once';
import { ORDINARY_RIGHTS, OWNER_FILLS } from '../../../common/file_rights';
import { nullWhenMissing, TransferError, transferErrorCode } from '../../../common/transfer_error';
import { localMetadata } from '../../../local/tree_stamp';
import { THIS_MACHINE } from '../../place';
import { NO_SILENCE_LIMIT_MS, nativeHelper } from '../../process/native_helper';
import { escapePath } from '../../remote_path';
import { isNotRun } from '../../server/command';
import { isRefused } from '../../server/remote_files';
import type { RemoteStats } from '../../server/remote_stats';
import type { OpenLocalFile } from '../../server/thread/thread_client';
import { mergeFolder } from '../../sftp/merge_folder';
import { type Content, contentOf, findPutTarget, type PutTarget, putAt, sendNew } from '../../sftp/put_file';
import { besidePath } from '../../sftp/take_place';
import { removeBeside, removeTree } from '../../sftp/trees';
import { withCopyBeside } from '../../storage/files_beside';
import type { KeptPart } from '../../storage/kept_part';
import { localPieces, type ReadPiece, type RequireUnchanged, watchLocal } from '../../storage/watch_source';
import { leftToMove } from '../left_out';
import { kindOf } from '../node_kind';
import { remotePieces } from './remote_pieces';
import { remoteMetadata } from './remote_tree';
import { giveName, SentTree } from './send_tree';
import {
  ARCHIVE,
  type Arrival,
  type MovedFile,
  type MovePiece,
  PACKED_AT_ONCE,
  type PackageWay,
  PIECE_BYTES,
  REMOVED_AT_ONCE,
  SftpTransfer,
} from './sftp_transfer';
import {
  asChanged,
  bytesOf,
  FILES_AT_ONCE,
  nodesHere,
  nodesThere,
  ofKind,
  packagesOf,
  REQUESTS_AT_ONCE,
  sortOut,
  type TreeNode,
} from './tree_nodes';

interface ContentOptions extends MovedFile {
  modified?: number;
}

/** Sends a file, or a folder: the small files in it as archives that the server unpacks. */
export class SftpUpload extends SftpTransfer {
  protected readonly to: Arrival = {
    place: this.session.place,
    find: (path) => this.files.findItself(path),
    remove: (path) => removeTree(this.files, this.session, path),
    removeBeside: (path) => removeBeside(this.files, this.session, path),
    piecesOf: (path) => remotePieces(this.files, path),
    nodesIn: (folder) => nodesThere(this.files, folder, () => this.checkCanceled(), this.memory),
  };

  protected piecesFrom(path: string): ReadPiece {
    return localPieces(path);
  }

  protected async transfer(): Promise<void> {
    const { sourcePath, targetPath } = this.task;
    const source = await lstat(systemPath(sourcePath));
    // A far server is asked for all of it at once.
    const looks = [
      this.files.stat(targetPath).catch(nullWhenMissing),
      this.checkTarget(),
      findPutTarget(this.files, targetPath),
    ] as const;
    for (const look of looks) look.catch(() => {});
    const [found, checked, putTarget] = looks;
    const isFolder = await this.isFolder(source, await found);
    const changed = await checked;
    if (isFolder) await this.sendFolder(sourcePath, targetPath, changed);
    else await this.sendFile(sourcePath, await putTarget, source.mode & ORDINARY_RIGHTS);
  }

  private async sendFile(sourcePath: string, putTarget: PutTarget, rights: number): Promise<void> {
    const { session } = this;
    const { allowOverwrite, mayRiskOld } = this.order;
    await this.withLocalFile(sourcePath, 'r', async (file) => {
      const requireUnchanged = await this.watch(sourcePath, file.size);
      const source = await lstat(systemPath(sourcePath));
      const part = this.partFrom(sourcePath, localMetadata(source));
      const modified = Math.floor(source.mtimeMs / 1000);
      const small = await this.smallContentOf(file, sourcePath);
      const content = small ? { ...small, modified } : this.contentOf(file, { part, modified });
      const beforeChange = async (arrived: string) => {
        await requireUnchanged(arrived);
        await this.checkTarget();
      };
      const options = { overwrite: allowOverwrite, rights, mayRiskOld, beforeChange };
      const isReplaced = await putAt(this.files, session, putTarget, content, options);
      // A new file was compared before it got its name.
      if (!isReplaced) return;
      // A small file was copied into the old one, which then has the time of the copy.
      await this.files.setTime(putTarget.path, modified);
      // Some servers take everything and keep less. A longer file is no failure: somebody has added to it
      // since.
      const { size, hasSize } = await this.files.stat(putTarget.path);
      if (hasSize && size < content.size) throw new TransferError('SFTP_TRANSFER_INCOMPLETE');
    });
  }

  private watch(path: string, size: number): Promise<RequireUnchanged> {
    return watchLocal(path, size, (arrived, bytes) => this.isSameStart(path, arrived, bytes));
  }

  /**
   * Reads a small file before it is sent: a far server then gets the bytes together with all that is asked about the
   * file.
   */
  private async smallContentOf({ isFile, size }: OpenLocalFile, path: string): Promise<Content | undefined> {
    if (!isFile || size > PIECE_BYTES) return undefined;
    const bytes = await localPieces(path)(0, size);
    if (bytes.length < size) return undefined;
    const content = contentOf(this.files, bytes);
    const send: Content['send'] = (to, start, end) => {
      if (end === size) this.startMoving(size);
      return this.count(content.send(to, start, end), end - start);
    };
    return { ...content, send };
  }

  private contentOf(file: OpenLocalFile, { modified, ...counting }: ContentOptions = {}): Content {
    if (!file.isFile) throw new TransferError('SFTP_TRANSFER_TYPE_MISMATCH');
    const { id, size } = file;
    return {
      ...{ size, part: counting.part, modified },
      send: async (to, start, end) => {
        const move: MovePiece = (offset, length) => this.client.call('upload', [id, to, offset, length]);
        await this.moveFile({ size, start, end }, move, counting);
      },
    };
  }

  /** The folder arrives beside its target, on the same disk, and stays there after a cut for the next attempt. */
  private async sendFolder(sourcePath: string, targetPath: string, changed: string[]): Promise<void> {
    const { files, session, task } = this;
    const { allowOverwrite } = this.order;
    const target = allowOverwrite ? await files.realPath(targetPath) : targetPath;
    const mayUnpack = await this.mayRunTar(allowOverwrite ? `test -w ${escapePath(target)}` : undefined);
    const { nodes, standing } = await this.nodesFor(sourcePath, allowOverwrite ? target : null, changed);
    // Where only the folders below may be changed, nothing can be put beside what is replaced, so the files
    // go straight into the folder.
    if (allowOverwrite && !mayUnpack) {
      const tree = await this.fill(nodes, { path: target, overwrite: true });
      return tree.closeFolders();
    }
    const part = this.folderPart();
    const newPath = besidePath(allowOverwrite ? target : posix.dirname(target));
    await part.hold(newPath, async (beside, done) => {
      const arrived = posix.join(beside, task.filename);
      if (done === 0) await files.makeDirectory(beside, 0o700);
      else await this.unpackPart(beside, done);
      const left = done === 0 ? new Set<string>() : await this.findWhole(nodes, arrived);
      const tree = await this.fill(nodes, { path: arrived, overwrite: false }, { part, left, mayUnpack });
      await this.leaveChanged(arrived);
      if (!allowOverwrite) await giveName(files, arrived, target);
      else
        await mergeFolder(files, session, arrived, target, {
          assertCurrent: () => this.checkCanceled(),
          leaveOut: (file, error) => this.leftOut.add(file, transferErrorCode(error)),
        });
      await tree.closeFolders(target, standing);
    });
  }

  private async nodesFor(sourcePath: string, standingPath: string | null, changed: string[]) {
    const found = await nodesHere(sourcePath, this.signal);
    const standing = new Map<string, boolean>();
    // Where a folder would replace a file of its name, all that is in it would be sent for nothing.
    const look = async ({ inTree }: TreeNode) => {
      const there = await this.files.findItself(posix.join(standingPath ?? '', inTree)).catch((error) => {
        if (!isRefused(error)) throw error;
      });
      if (there) standing.set(inTree, there.isDirectory());
    };
    if (standingPath) await eachAtOnce(ofKind(found, 'directory'), REQUESTS_AT_ONCE, look);
    const isChanged = new Set(changed);
    const changedFiles = ofKind(found, 'file').filter(({ inTree }) => isChanged.has(inTree));
    this.placed = await this.findPlaced(changedFiles, standingPath ?? '');
    const isOurs = (inTree: string) => this.placed.has(inTree);
    const unfit = asChanged(changed.filter((inTree) => !isOurs(inTree)));
    const rules = { only: leftToMove(this.task), standing, unfit };
    const missing = found.filter(({ inTree }) => !isOurs(inTree));
    return { nodes: sortOut(missing, this.leftOut, rules), standing };
  }

  /** Finds the files that are in the target folder just as they are here. */
  private async findPlaced(nodes: TreeNode[], folder: string): Promise<Set<string>> {
    const placed = new Set<string>();
    await eachAtOnce(nodes, FILES_AT_ONCE, async ({ inTree, path, size, modified }) => {
      const there = posix.join(folder, inTree);
      const found = await this.files.findItself(there);
      if (!found?.isFile() || found.size !== size) return;
      // A file that was copied into an old one hasn't got the source's time, so the content is compared.
      const isSame =
        found.mtime === Math.floor(modified / 1000) || (await this.isSameStart(path, there, size));
      if (isSame) placed.add(inTree);
    });
    return placed;
  }

  /**
   * Fails for a file that somebody has put into the folder, or changed there, since the person agreed to
   * replace what was there.
   */
  private async requireAgreed({ inTree }: TreeNode, old: RemoteStats): Promise<void> {
    const link = old.isSymbolicLink()
      ? await this.files.readLink(posix.join(this.task.targetPath, inTree))
      : null;
    const facts = { kind: kindOf(old), metadata: remoteMetadata(old), link };
    if (!this.order.standing?.has(inTree, facts)) throw new TransferError('SFTP_TRANSFER_TARGET_CHANGED');
  }

  private async fill(
    nodes: TreeNode[],
    target: { path: string; overwrite: boolean },
    earlier?: { part: KeptPart; left: Set<string>; mayUnpack: boolean },
  ): Promise<SentTree> {
    const { files, session: server } = this;
    const { part, left = new Set<string>(), mayUnpack = false } = earlier ?? {};
    const tree = new SentTree({
      ...target,
      ...{ files, server },
      requireAgreed: (node, old) => this.requireAgreed(node, old),
      withContent: ({ path, inTree, mode, size, modified }, put) =>
        this.withLocalFile(path, 'r', async (file) => {
          const own = part && {
            part: this.partFrom(path, { mode, size, modified }, inTree),
            modified: Math.floor(modified / 1000),
          };
          await put(this.contentOf(file, { ...own, isAll: false }), await this.watch(path, file.size));
          part?.confirm(part.done || 1);
        }),
      unlessLeftOut: ({ inTree }, work) =>
        this.unlessLeftOut(inTree, work, (one) =>
          lstat(systemPath(join(this.task.sourcePath, one))).catch(nullWhenMissing),
        ),
    });
    await tree.makeFolders(nodes, left);
    const missing = () => ofKind(nodes, 'file').filter(({ inTree }) => !whole.has(inTree));
    let whole = left;
    const bytes = bytesOf(nodes);
    if (part && mayUnpack) {
      const begin = () => this.beginFolder(bytes, bytes - bytesOf(missing()));
      whole = await this.sendPackages(nodes, left, { arrived: target.path, part, begin });
      begin();
    } else this.startMoving(bytes, bytes - bytesOf(missing()));
    await tree.sendFiles(missing());
    await tree.makeLinks(ofKind(nodes, 'link').filter(({ inTree }) => !left.has(inTree)));
    return tree;
  }

  /**
   * Sends small files as archives, and gives all files that are whole on the server then. The others have to
   * be sent one by one.
   */
  private async sendPackages(nodes: TreeNode[], left: Set<string>, way: PackageWay): Promise<Set<string>> {
    const { files } = this;
    const { arrived } = way;
    const packages = packagesOf(ofKind(nodes, 'file').filter(({ inTree }) => !left.has(inTree)));
    if (packages.length === 0) return left;
    this.enter('compressing');
    const whole = new Set(left);
    const changed: string[] = [];
    let isUsable = true;
    const inTurn = pLimit(1);
    await eachAtOnce(packages, PACKED_AT_ONCE, async (some) => {
      if (!isUsable) return;
      const send = async (archive: string, rewritten: string[]) => {
        changed.push(...rewritten);
        if (isUsable) isUsable = await this.unpackThere(archive, bytesOf(some), way);
        for (const { inTree } of some) whole.add(inTree);
      };
      const isPacked = await this.packHere(some, (...packed) => inTurn(() => send(...packed)));
      isUsable &&= isPacked;
    });
    const removeThere = (file: string) => files.removeIfThere(posix.join(arrived, file));
    await eachAtOnce(changed, REMOVED_AT_ONCE, removeThere);
    for (const file of changed) whole.delete(file);
    // The files are counted, since to some servers two names are one, and the second file has taken the place
    // of the first.
    const { stdout } = await this.runThere(`cd ${escapePath(arrived)} && find . | wc -l`);
    const expected = nodes.filter(({ inTree, kind }) => kind === 'directory' || whole.has(inTree));
    const lines = expected.reduce((sum, { inTree }) => sum + inTree.split('\n').length, 0);
    return isUsable && Number(stdout) === lines ? whole : this.findWhole(nodes, arrived);
  }

  /**
   * Packs files on this machine for `use`. Gives false where there is no room for the archive, or a file has
   * gone meanwhile.
   */
  private async packHere(
    nodes: TreeNode[],
    use: (archive: string, changed: string[]) => Promise<unknown>,
  ): Promise<boolean> {
    const archive = join(tmpdir(), newBesideName());
    const remove = () => rm(systemPath(archive), { force: true });
    return withCopyBeside(THIS_MACHINE, archive, remove, async () => {
      const request = { folder: this.task.sourcePath, files: nodes.map(({ inTree }) => inTree), archive };
      const call = { signal: this.signal, silenceMs: NO_SILENCE_LIMIT_MS };
      const changed = await nativeHelper.change('packFiles', request, call).catch(() => null);
      this.checkCanceled();
      if (changed) await use(archive, changed);
      return changed !== null;
    });
  }

  /**
   * Sends an archive and has the server unpack it. Gives false where the server has no room for it, or can't
   * unpack all of it.
   */
  private async unpackThere(
    archive: string,
    bytes: number,
    { arrived, part, begin }: PackageWay,
  ): Promise<boolean> {
    const { files } = this;
    const packed = posix.join(posix.dirname(arrived), newBesideName(ARCHIVE));
    begin();
    part.confirm(1);
    const options = { isAll: false, onArrived: (done: number) => part.confirm(done || 1), worth: bytes };
    try {
      await this.withLocalFile(archive, 'r', (file) =>
        sendNew(files, packed, this.contentOf(file, options), OWNER_FILLS),
      );
    } catch (error) {
      if (transferErrorCode(error) !== 'SFTP_TRANSFER_NO_SPACE') throw error;
      await files.removeIfThere(packed);
      return false;
    }
    await this.checkpoint();
    const [from, into] = [escapePath(packed), escapePath(arrived)];
    const { exitCode } = await this.runThere(
      `tar -zxf ${from} -C ${into}; code=$?; rm -f ${from}; exit $code`,
    );
    return exitCode === 0;
  }

  /**
   * Unpacks the archives that an earlier attempt has left, and removes them. Where one was cut off after so
   * many bytes, it still gives its first files.
   */
  private async unpackPart(beside: string, bytes: number): Promise<void> {
    const into = escapePath(`./${this.task.filename}`);
    const unpack = `head -c ${bytes} "$archive" | gzip -dc | tar -xf - -C ${into}; rm "$archive"`;
    const each = `for archive in .kv-${ARCHIVE}*; do [ ! -f "$archive" ] || { ${unpack}; }; done`;
    // An archive may have made a folder read-only, which still has to be filled.
    const open = 'find . -type d -exec chmod u+rwx {} +';
    const script = `cd ${escapePath(beside)} && { ${open}; ${each}; } >/dev/null 2>&1`;
    await this.runThere(script).catch((error) => {
      // A login that may run no commands has no archives either.
      if (!isNotRun(error)) throw error;
    });
  }
}
