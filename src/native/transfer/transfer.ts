import { accessSync, constants, lstatSync, mkdirSync, rmdirSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { requireLocalPlatform } from '../../class/local/checks';
import { realPathSync } from '../../class/local/real_path';
import { areApart, isAmongOrIn } from '../../class/local_transfer/paths';
import {
  endStateOf,
  LocalTransferError,
  localTransferErrorCode,
} from '../../class/local_transfer/transfer_error';
import { systemPath } from '../../common/byte_names';
import { ORDINARY_RIGHTS } from '../../common/file_rights';
import type { LocalTransferDecision, LocalTransferItem } from '../../types/local_transfer';
import type { HoldFolder } from '../held_folder';
import { changed, isIdentity, requireNode } from '../identity';
import type { Progress } from '../operations';
import { CopiesAhead } from './copies_ahead';
import { copyFile, removeOriginal } from './copy_file';
import { chooseDestination, type Destination, requireReplaceable } from './destination';
import { Ledger } from './ledger';
import type { LocalTransferAnswer, TransferEnd, TransferNews, TransferRequest } from './messages';
import { Place, requireInPlace, requireMoved, versionOf } from './place';
import { type FoundNode, flat, Scan, type SourceNode } from './scan';

const PLATFORM = requireLocalPlatform(process.platform);
/** What has to be there while a new folder is being filled. */
const OWNER_RIGHTS = 0o700;

/** What can be known of a node that has been worked on. */
interface Result {
  isGood: boolean;
  /** Something of the source stays, so that a move must leave the folder around it. */
  stays: boolean;
}

/** Copies or moves files and folders into a folder. All that goes wrong is in the answer. */
export async function transfer(
  hold: HoldFolder,
  request: TransferRequest,
  progress: Progress<TransferNews, LocalTransferAnswer | null>,
): Promise<TransferEnd> {
  const ledger = new Ledger(progress);
  let end: TransferEnd;
  try {
    await new Transfer(hold, request, ledger).run();
    end = { state: ledger.errorCode ? 'failed' : 'completed', errorCode: ledger.errorCode };
  } catch (error) {
    const errorCode = localTransferErrorCode(error);
    end = { state: endStateOf(errorCode), errorCode };
  }
  await ledger.tell();
  return end;
}

class Transfer {
  constructor(
    private readonly hold: HoldFolder,
    private readonly request: TransferRequest,
    private readonly ledger: Ledger,
  ) {}

  async run(): Promise<void> {
    const { hold, ledger } = this;
    const { sourcePaths } = this.request;
    using target = this.openTarget();
    const scan = new Scan(hold, ledger, { sourcePaths, targetPath: this.request.targetPath });
    const nodes: SourceNode[] = [];
    for (const path of sourcePaths) nodes.push(await scan.source(path, target.path));
    const found = nodes.filter((node) => node.found).map(({ path }) => path);
    // Only now are all links on the way out of the paths.
    if (!areApart(found, PLATFORM) || isAmongOrIn(target.path, found, PLATFORM))
      throw new LocalTransferError('LOCAL_PATH_INVALID');

    const all = nodes.flatMap((node) => [...flat(node)]);
    const bytes = all.reduce((sum, { found }) => sum + (found?.info.isFile() ? found.info.size : 0n), 0n);
    if (bytes > Number.MAX_SAFE_INTEGER) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    await ledger.setTotals(all.length, Number(bytes));

    try {
      using ahead = new CopiesAhead(hold, nodes, target, ledger);
      for (const node of nodes) await this.process(node, null, target, ahead);
    } finally {
      this.closeFolder(target);
    }
    ledger.requireWanted();
  }

  private openTarget(): Place {
    const { targetPath } = this.request;
    const info = lstatSync(systemPath(targetPath), { bigint: true });
    if (info.isSymbolicLink()) throw new LocalTransferError('LOCAL_TRANSFER_LINK_UNSUPPORTED');
    if (!info.isDirectory()) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    const path = realPathSync(targetPath);
    accessSync(systemPath(path), constants.W_OK | constants.X_OK);
    const place = Place.at(this.hold, path, 'reading');
    requireNode(place.info, versionOf(info));
    return place;
  }

  /**
   * One failure doesn't keep the others from going on; a cancel, or an end that nobody can tell, does. What a
   * request names has a folder around it that isn't open yet.
   */
  private async process(
    node: SourceNode,
    from: Place | null,
    to: Place,
    ahead: CopiesAhead,
  ): Promise<Result> {
    const { ledger } = this;
    const before = { bytes: ledger.completedBytes, left: ledger.leftBehind };
    const destination: Destination = { name: basename(node.path), existing: null, decision: null };
    try {
      await ledger.breathe();
      const { found } = node;
      if (node.errorCode || !found) throw new LocalTransferError(node.errorCode ?? 'LOCAL_INTERNAL_ERROR');
      if (from) return await this.put({ ...node, found }, from, to, destination, ahead);
      using around = this.openSource(dirname(node.path));
      const result = await this.put({ ...node, found }, around, to, destination, ahead);
      ledger.closeFolder(around.path);
      return result;
    } catch (error) {
      const errorCode = localTransferErrorCode(error);
      ledger.leaveWorkFiles(to.path);
      ledger.leaveWorkFiles(dirname(node.path));
      const targetPath = join(to.path, destination.name);
      const bytes = ledger.completedBytes - before.bytes;
      const isPartial = bytes > 0 || ledger.leftBehind > before.left || ledger.hasPartialIn(targetPath);
      this.addItem(node, {
        targetPath,
        status: isPartial ? 'partial' : 'failed',
        bytes: node.found?.info.isFile() ? bytes : 0,
        decision: destination.decision,
        errorCode,
      });
      if (endStateOf(errorCode) !== 'failed') throw error;
      return { isGood: false, stays: true };
    }
  }

  private async put(
    node: FoundNode,
    from: Place,
    to: Place,
    destination: Destination,
    ahead: CopiesAhead,
  ): Promise<Result> {
    const { ledger } = this;
    const { info, version } = node.found;
    requireNode(from.folder.lstat(basename(node.path)), version);
    requireInPlace(to);
    const { operation, conflictPolicy } = this.request;
    Object.assign(
      destination,
      await chooseDestination({ path: node.path, info }, to, destination.name, conflictPolicy, ledger),
    );
    const { name, existing, decision } = destination;
    const targetPath = join(to.path, name);
    if (decision === 'skip') {
      this.addAll(node, targetPath, 'skipped', decision);
      return { isGood: true, stays: true };
    }
    if (existing && decision === 'overwrite') requireReplaceable(to, name, existing);
    const isWhole = [...flat(node)].every(({ errorCode }) => !errorCode);
    const canRename = operation === 'move' && !existing && isWhole && from.info.dev === to.info.dev;
    if (canRename && this.rename(node, from, to, destination)) return { isGood: true, stays: false };
    if (info.isDirectory()) return this.putFolder(node, from, to, destination);

    const request = { node, from, to, destination, ahead: await ahead.take(node) };
    const digest = await copyFile(request, ledger);
    if (operation === 'move') {
      to.folder.sync();
      await removeOriginal({ node, from, digest }, ledger);
    }
    ledger.markWhole(targetPath);
    this.addItem(node, { targetPath, status: 'completed', bytes: Number(info.size), decision });
    return { isGood: true, stays: false };
  }

  /** False when the system says that it takes a copy after all; nothing has then happened. */
  private rename(node: FoundNode, from: Place, to: Place, { name, decision }: Destination): boolean {
    const targetPath = join(to.path, name);
    const versions = [...flat(node)].flatMap(({ path, found }) =>
      found ? { path, version: found.version } : [],
    );
    for (const { path, version } of versions)
      requireNode(lstatSync(systemPath(path), { bigint: true }), version);
    try {
      from.folder.rename(basename(node.path), name, to.folder);
    } catch (error) {
      if ((error as { code?: string }).code === 'EXDEV') return false;
      throw error;
    }
    this.ledger.markPartial(targetPath);
    for (const place of [to, from]) place.folder.sync();
    for (const { path, version } of versions)
      requireMoved(
        () => lstatSync(systemPath(join(targetPath, relative(node.path, path))), { bigint: true }),
        version,
      );
    for (const { found } of flat(node))
      if (found?.info.isFile()) this.ledger.completedBytes += Number(found.info.size);
    this.addAll(node, targetPath, 'completed', decision);
    this.ledger.markWhole(targetPath);
    return true;
  }

  private async putFolder(
    node: FoundNode,
    from: Place,
    to: Place,
    destination: Destination,
  ): Promise<Result> {
    const { hold, ledger } = this;
    const { name, existing, decision } = destination;
    const { info, version } = node.found;
    const sourceName = basename(node.path);
    const path = join(to.path, name);
    const rights = Number(info.mode) & ORDINARY_RIGHTS;
    if (existing) requireNode(to.folder.lstat(name), versionOf(existing));
    else mkdirSync(to.folder.pathTo(name), rights | OWNER_RIGHTS);
    ledger.markPartial(path);

    const result = { isGood: true, stays: false };
    {
      using source = this.openSource(node.path);
      if (!isIdentity(source.info, version)) throw changed();
      using target = Place.at(hold, path, 'reading');
      try {
        using ahead = new CopiesAhead(hold, node.children, target, ledger);
        for (const child of node.children) {
          const { isGood, stays } = await this.process(child, source, target, ahead);
          result.isGood &&= isGood;
          result.stays ||= stays;
        }
      } finally {
        this.closeFolder(target);
      }
      ledger.closeFolder(source.path);
      // Only now, since nothing could be put into a folder that is read-only.
      if (result.isGood && !existing) target.folder.setRights(rights);
    }
    if (result.isGood && this.request.operation === 'copy')
      requireNode(from.folder.lstat(sourceName), version);
    if (result.isGood && !result.stays && this.request.operation === 'move') {
      if (!isIdentity(from.folder.lstat(sourceName), version)) throw changed();
      rmdirSync(from.folder.pathTo(sourceName));
      from.folder.sync();
    }
    if (result.isGood) ledger.markWhole(path);
    const stayed = result.stays && this.request.operation === 'move';
    this.addItem(node, {
      targetPath: path,
      status: !result.isGood ? 'partial' : stayed ? 'skipped' : 'completed',
      decision,
      errorCode: result.isGood ? null : (ledger.errorCode ?? 'LOCAL_INTERNAL_ERROR'),
    });
    return { isGood: result.isGood, stays: result.stays || !result.isGood };
  }

  /** Of a move the names that go become durable, too. */
  private openSource(path: string): Place {
    return Place.at(this.hold, path, this.request.operation === 'move' ? 'reading' : 'names');
  }

  /** All names that it has got become durable together. */
  private closeFolder(place: Place): void {
    this.ledger.closeFolder(place.path);
    place.folder.sync();
  }

  private addAll(
    node: SourceNode,
    targetPath: string,
    status: 'completed' | 'skipped',
    decision: LocalTransferDecision | null,
  ): void {
    for (const each of flat(node)) {
      const isMoved = status === 'completed' && each.found?.info.isFile();
      this.addItem(each, {
        targetPath: join(targetPath, relative(node.path, each.path)),
        status,
        bytes: isMoved ? Number(each.found?.info.size) : 0,
        decision,
      });
    }
  }

  private addItem(
    { itemId, path, errorCode }: SourceNode,
    item: Pick<LocalTransferItem, 'targetPath' | 'status'> & Partial<LocalTransferItem>,
  ): void {
    const isBad = item.status === 'failed' || item.status === 'partial';
    this.ledger.add({
      itemId,
      sourcePath: path,
      bytes: 0,
      errorCode: isBad ? errorCode : null,
      decision: null,
      ...item,
    });
  }
}
