import { accessSync, type BigIntStats, constants, lstatSync, mkdirSync, rmdirSync } from 'node:fs';
import { basename, dirname, join, relative, sep } from 'node:path';
import { systemPath } from '../../common/byte_names';
import { ALL_RIGHTS, ORDINARY_RIGHTS, OWNER_FILLS_FOLDER } from '../../common/file_rights';
import { requireLocalPlatform } from '../../local/checks';
import { areApart, isAmongOrIn } from '../../local/path_sets';
import { realPathSync } from '../../local/real_path';
import {
  endStateOf,
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../local/transfer_error';
import type {
  LocalTransferConflictPolicy,
  LocalTransferDecision,
  LocalTransferItem,
} from '../../types/local_transfer';
import type { HoldFolder } from '../held_folder';
import { changed } from '../identity';
import type { Progress } from '../operations';
import { CopiesAhead } from './copies_ahead';
import { chooseDestination, type Destination, requireReplaceable } from './destination';
import { Ledger } from './ledger';
import type { LeftItem, LocalTransferAnswer, TransferEnd, TransferNews, TransferRequest } from './messages';
import { holdSame, isChangedAfter } from './newer_target';
import { hasRoom, noteUnfit } from './other_disk';
import { OwnFiles } from './own_files';
import { NodePutter } from './put_node';
import { type FoundNode, flat, Scan, type SourceNode } from './scan';
import { lookUp, requireInPlace, type TransferFolder, Workplace } from './transfer_folder';

const PLATFORM = requireLocalPlatform(process.platform);
/** The part of a mode that says what kind of node it is. */
const KIND = 0o170000n;

/** How the work on a node has ended. */
interface Result {
  isGood: boolean;
  /** Something of the source stays, so that a move must leave the folder around it. */
  stays: boolean;
}

type Errand = Pick<TransferRequest, 'sourcePaths' | 'targetPath'>;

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
  private readonly putter: NodePutter;
  /** The folder around the source that is worked on. Mostly it is the same for all sources. */
  private around: Workplace | null = null;
  private scan: Scan | null = null;
  private readonly own = new OwnFiles();
  /** Nodes that can go to the other disk with all that is in them, as was found before. */
  private readonly fitting = new WeakSet<FoundNode['found']>();

  constructor(
    private readonly hold: HoldFolder,
    private readonly request: TransferRequest,
    private readonly ledger: Ledger,
  ) {
    this.putter = new NodePutter(hold, request.operation, ledger);
  }

  async run(): Promise<void> {
    const { hold, ledger } = this;
    const { operation } = this.request;
    using target = this.openTarget(this.request.targetPath);
    const scan = new Scan(hold, ledger, { operation, device: target.info.dev });
    this.scan = scan;
    const errands: { nodes: SourceNode[]; targetPath: string }[] = [];
    for (const { sourcePaths, targetPath } of errandsOf(this.request)) {
      const nodes: SourceNode[] = [];
      for (const path of sourcePaths) {
        const node = await scan.source(path);
        if (this.isStillAlike(path, targetPath)) node.errorCode = 'LOCAL_TRANSFER_NAMES_ALIKE';
        nodes.push(node);
      }
      errands.push({ nodes, targetPath });
    }
    const nodes = errands.flatMap((errand) => errand.nodes);
    const found = nodes.filter((node) => node.found).map(({ path }) => path);
    // Compared only now, when the paths no longer lead through links.
    if (!areApart(found, PLATFORM) || isAmongOrIn(target.path, found, PLATFORM))
      throw new LocalTransferError('LOCAL_PATH_INVALID');

    const totals = totalsOf(nodes);
    await ledger.setTotals(totals.files, totals.bytes);
    if (operation === 'move' && !(await this.mayLeave(nodes, target))) return;

    for (const { nodes, targetPath } of errands) {
      using into = this.openTarget(targetPath);
      if (operation === 'copy') this.requireRoom(nodes, into);
      try {
        using ahead = new CopiesAhead(hold, nodes, into, operation);
        for (const node of nodes) await this.process(node, null, into, ahead);
      } finally {
        into.folder.sync();
        this.leaveAround();
      }
    }
    if (operation === 'move' && this.request.left) removeEmptied(this.request);
    ledger.requireWanted();
  }

  /**
   * Whether the last attempt has left the source out for its name, which the disk takes for that of another
   * file, and that file is still there.
   */
  private isStillAlike(path: string, targetPath: string): boolean {
    const isAlike = ({ sourcePath, errorCode }: LeftItem) =>
      sourcePath === path && errorCode === 'LOCAL_TRANSFER_NAMES_ALIKE';
    return this.request.left?.some(isAlike) === true && isThere(join(targetPath, basename(path)));
  }

  /**
   * Whether the other disk can hold all that is to move there. Otherwise nothing moves, and the person is
   * told what is in the way: things that are moved together belong in one place.
   */
  private async mayLeave(nodes: SourceNode[], to: Workplace): Promise<boolean> {
    if (!nodes.some(({ found }) => found && found.info.dev !== to.info.dev)) return true;
    const isSkipped = ({ path }: SourceNode) =>
      this.request.conflictPolicy === 'skip' && lookUp(to, basename(path)) !== null;
    const away = nodes.filter((node) => node.found?.info.dev !== to.info.dev && !isSkipped(node));
    await noteUnfit(away, to, this.ledger);
    for (const node of away) {
      const held = [...flat(node)].filter(({ errorCode }) => errorCode);
      if (held.length > 0) this.leave(node, held, join(to.path, basename(node.path)));
    }
    if (this.ledger.errorCode) return false;
    const tops = away.map((node) => ({ node, name: basename(node.path) }));
    if (!hasRoom(tops, to)) throw new LocalTransferError('LOCAL_TRANSFER_NO_SPACE');
    for (const { found } of away.flatMap((node) => [...flat(node)])) if (found) this.fitting.add(found);
    return true;
  }

  /** Fails where the disk can't hold all that is copied there: nobody needs a part of it. */
  private requireRoom(nodes: SourceNode[], to: Workplace): void {
    const { conflictPolicy } = this.request;
    const tops = nodes.map((node) => ({ node, name: basename(node.path) }));
    if (!hasRoom(tops, to, conflictPolicy)) throw new LocalTransferError('LOCAL_TRANSFER_NO_SPACE');
  }

  /** Opens a folder to put something into. The path may lead there through links. */
  private openTarget(targetPath: string): Workplace {
    const path = realPathSync(targetPath);
    if (!lstatSync(systemPath(path)).isDirectory())
      throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    accessSync(systemPath(path), constants.W_OK | constants.X_OK);
    return new Workplace(this.hold, path, 'reading', this.ledger.beside);
  }

  private folderAround(path: string): Workplace {
    if (this.around?.path === path) return this.around;
    this.leaveAround();
    this.around = this.openSource(path);
    return this.around;
  }

  private leaveAround(): void {
    const { around } = this;
    this.around = null;
    if (this.request.operation === 'move') around?.folder.sync();
    around?.[Symbol.dispose]();
  }

  /**
   * Copies or moves one node. Its failure doesn't keep the others from going on, but a cancel does, and so
   * does an outcome that nobody knows.
   */
  private async process(
    node: SourceNode,
    from: Workplace | null,
    to: Workplace,
    ahead: CopiesAhead,
  ): Promise<Result> {
    const { ledger } = this;
    const bytesBefore = ledger.completedBytes;
    const destination: Destination = { name: basename(node.path), existing: null, decision: null };
    try {
      await ledger.breathe();
      const { found } = node;
      if (!found) throw new LocalTransferError(node.errorCode ?? 'LOCAL_INTERNAL_ERROR');
      const around = from ?? this.folderAround(dirname(node.path));
      return await this.put({ ...node, found }, around, to, destination, ahead);
    } catch (error) {
      const errorCode = from ? localTransferErrorCode(error) : await this.reasonOf(error, node, to);
      const targetPath = join(to.path, destination.name);
      this.addItem(node, {
        targetPath,
        status: ledger.hasPartialIn(targetPath) ? 'partial' : 'failed',
        bytes: node.found?.info.isFile() ? ledger.completedBytes - bytesBefore : 0,
        decision: destination.decision,
        errorCode,
      });
      if (endStateOf(errorCode) !== 'failed') throw error;
      return { isGood: false, stays: true };
    }
  }

  /**
   * Why a node that the request names has failed. A disk that can't hold a file or a link says so in many
   * ways, none of them clear, so that is tried here. What is in a folder has been tried before.
   */
  private async reasonOf(error: unknown, node: SourceNode, to: Workplace): Promise<LocalTransferErrorCode> {
    const code = localTransferErrorCode(error);
    const isAway = node.found?.info.isDirectory() === false && node.found.info.dev !== to.info.dev;
    // Where even this fails, the first error stands.
    if (isAway && endStateOf(code) === 'failed') await noteUnfit([node], to, this.ledger).catch(() => {});
    return node.errorCode ?? code;
  }

  private async put(
    node: FoundNode,
    from: Workplace,
    to: Workplace,
    destination: Destination,
    ahead: CopiesAhead,
  ): Promise<Result> {
    const { ledger } = this;
    const { info } = node.found;
    requireSameKind(from.folder.lstat(basename(node.path)), info);
    requireInPlace(to);
    const { operation, conflictPolicy } = this.request;
    // Nobody is asked what to do about a name that nothing can get.
    if (operation === 'copy' && node.errorCode) throw new LocalTransferError(node.errorCode);
    const source = { path: node.path, info, operation };
    const choose = async (policy: LocalTransferConflictPolicy) =>
      Object.assign(destination, await chooseDestination(source, to, basename(node.path), policy, ledger));
    await choose(conflictPolicy);
    if (conflictPolicy === 'overwrite' && !(await this.isAgreed(node, from, to, destination))) {
      if (!this.request.asksAboutNewer) throw new LocalTransferError('LOCAL_TRANSFER_TARGET_CHANGED');
      await choose('ask');
    }
    const { name, existing, decision } = destination;
    const targetPath = join(to.path, name);
    if (decision === 'skip') {
      this.addAll(node, targetPath, 'skipped', decision);
      return { isGood: true, stays: true };
    }
    if (existing && decision === 'overwrite') {
      if (await this.own.has(to, name, existing)) throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
      requireReplaceable(to, name, existing);
    }
    const isSameDisk = from.info.dev === to.info.dev;
    const canRename = operation === 'move' && !existing && isSameDisk;
    if (canRename && this.rename(node, from, to, destination)) return { isGood: true, stays: false };
    await this.lookInside(node);
    if (!isSameDisk && info.isDirectory() && !this.fitting.has(node.found)) {
      await noteUnfit([node], to, ledger);
      // A folder moves whole or not at all. Else it would be in two places, and whole in neither.
      const held = operation === 'move' ? [...flat(node)].filter(({ errorCode }) => errorCode) : [];
      if (held.length > 0) return this.leave(node, held, targetPath);
      if (operation === 'move' && !hasRoom([{ node, name }], to))
        throw new LocalTransferError('LOCAL_TRANSFER_NO_SPACE');
      for (const { found } of flat(node)) if (found) this.fitting.add(found);
    }
    if (node.errorCode) throw new LocalTransferError(node.errorCode);
    if (info.isDirectory()) return this.putFolder(node, from, to, destination);

    const request = { node, from, to, destination };
    if (info.isSymbolicLink()) await this.putter.putLink(request);
    else await this.putter.putFile(request, existing ? null : await ahead.take(node));
    this.own.add(targetPath, to.folder.lstat(name));
    ledger.markWhole(targetPath);
    const bytes = info.isFile() ? Number(info.size) : 0;
    this.addItem(node, { targetPath, status: 'completed', bytes, decision });
    return { isGood: true, stays: false };
  }

  /**
   * Tells whether the person's yes covers what has the name: it is as old as the yes, or holds the same as the source, as
   * after an attempt that was cut off.
   */
  private async isAgreed(
    { path, found }: FoundNode,
    from: Workplace,
    to: Workplace,
    { name, existing, decision }: Destination,
  ): Promise<boolean> {
    const { agreedAt } = this.request;
    if (agreedAt === undefined || !existing || decision !== 'overwrite') return true;
    if (!isChangedAfter(existing, agreedAt) || (await this.own.has(to, name, existing))) return true;
    const source = { folder: from, name: basename(path), info: found.info };
    return holdSame(source, { folder: to, name, info: existing }, this.ledger);
  }

  private async lookInside(node: SourceNode): Promise<void> {
    if (node.children !== null) return;
    await this.scan?.lookInside(node);
    const { files, bytes } = totalsOf(node.children ?? []);
    this.ledger.addTotals(files, bytes);
  }

  /** Leaves a whole folder where it is, because `held` in it can't go. */
  private leave(node: SourceNode, held: SourceNode[], targetPath: string): Result {
    for (const each of held) {
      const path = join(targetPath, relative(node.path, each.path));
      this.addItem(each, { targetPath: path, status: 'failed', errorCode: each.errorCode });
    }
    if (!held.includes(node))
      this.addItem(node, { targetPath, status: 'failed', errorCode: held[0]?.errorCode ?? null });
    return { isGood: false, stays: true };
  }

  /**
   * Renames a node, which takes all that is in a folder along. False when the system says that it needs a
   * copy after all; nothing has happened then.
   */
  private rename(
    node: FoundNode,
    from: TransferFolder,
    to: TransferFolder,
    { name, decision }: Destination,
  ): boolean {
    const targetPath = join(to.path, name);
    const sourceName = basename(node.path);
    const { ino } = from.folder.lstat(sourceName);
    try {
      from.folder.rename(sourceName, name, to.folder);
    } catch (error) {
      if ((error as { code?: string }).code === 'EXDEV') return false;
      throw error;
    }
    this.ledger.markPartial(targetPath);
    if (lookUp(to, name)?.ino !== ino) throw new LocalTransferError('LOCAL_TRANSFER_STATE_UNKNOWN');
    this.own.add(targetPath, node.found.info);
    if (node.found.info.isDirectory()) this.own.addWhole(targetPath);
    for (const { found } of flat(node))
      if (found?.info.isFile()) this.ledger.completedBytes += Number(found.info.size);
    this.addAll(node, targetPath, 'completed', decision);
    this.ledger.markWhole(targetPath);
    return true;
  }

  private async putFolder(
    node: FoundNode,
    from: TransferFolder,
    to: TransferFolder,
    destination: Destination,
  ): Promise<Result> {
    const { ledger } = this;
    const { name, existing, decision } = destination;
    const path = join(to.path, name);
    // New files may have come into the folder since. The person is asked about each of them.
    if (existing) requireSameKind(to.folder.lstat(name), existing);
    else
      mkdirSync(
        to.folder.pathTo(name),
        (Number(node.found.info.mode) & ORDINARY_RIGHTS) | OWNER_FILLS_FOLDER,
      );
    ledger.markPartial(path);

    const isMove = this.request.operation === 'move';
    const { isGood, stays } = await this.fill({ ...node, children: node.children ?? [] }, path, !existing);
    if (isGood && !stays && isMove) {
      rmdirSync(from.folder.pathTo(basename(node.path)));
      from.folder.sync();
    }
    // What is half there in the folder has a mark of its own.
    ledger.markWhole(path);
    this.addItem(node, {
      targetPath: path,
      status: !isGood ? 'partial' : stays && isMove ? 'skipped' : 'completed',
      decision,
      errorCode: isGood ? null : (ledger.errorCode ?? 'LOCAL_INTERNAL_ERROR'),
    });
    return { isGood, stays: stays || !isGood };
  }

  private async fill(
    node: FoundNode & { children: SourceNode[] },
    path: string,
    isNew: boolean,
  ): Promise<Result> {
    const { hold, ledger } = this;
    const { operation } = this.request;
    const { info } = node.found;
    const result = { isGood: true, stays: false };
    using source = this.openSource(node.path);
    if (source.info.ino !== info.ino) throw changed();
    using target = new Workplace(hold, path, 'reading', ledger.beside);
    // Nothing can be taken out of a read-only folder, so it gets the rights for as long as that takes.
    const rights = Number(info.mode) & ALL_RIGHTS;
    const isClosed = operation === 'move' && (rights & OWNER_FILLS_FOLDER) !== OWNER_FILLS_FOLDER;
    if (isClosed) source.folder.setRights(rights | OWNER_FILLS_FOLDER);
    try {
      using ahead = new CopiesAhead(hold, node.children, target, operation);
      for (const child of node.children) {
        const { isGood, stays } = await this.process(child, source, target, ahead);
        result.isGood &&= isGood;
        result.stays ||= stays;
      }
    } finally {
      source.close();
      if (operation === 'move') source.folder.sync();
      if (isClosed) source.folder.setRights(rights);
    }
    target.close();
    target.folder.sync();
    if (!result.isGood || !isNew) return result;
    // Set only now, since nothing could be put into a folder that is read-only, and each name changes the
    // folder's times.
    if (operation === 'move') target.folder.keepFactsOf(source.folder, info);
    else target.folder.setRights(Number(info.mode) & ORDINARY_RIGHTS);
    return result;
  }

  /** Opens a source folder. For a move, it must also be possible to make the removal of names durable. */
  private openSource(path: string): Workplace {
    const use = this.request.operation === 'move' ? 'reading' : 'names';
    return new Workplace(this.hold, path, use, this.ledger.beside);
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
    if (item.status === 'completed' && this.request.operation === 'move')
      this.ledger.addMoved(path, item.targetPath);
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

/**
 * What is copied or moved into which folder. When the request has been tried before, that is only the rest,
 * and it goes where the others went. But all of it is done once more when one of these folders has gone.
 */
function errandsOf({ sourcePaths, targetPath, left = [] }: TransferRequest): Errand[] {
  const folders = new Map<string, string[]>();
  for (const item of left) {
    const folder = dirname(item.targetPath);
    folders.set(folder, [...(folders.get(folder) ?? []), item.sourcePath]);
  }
  const isFolder = (path: string) => lstatSync(systemPath(path), { throwIfNoEntry: false })?.isDirectory();
  if (left.length === 0 || ![...folders.keys()].every(isFolder)) return [{ sourcePaths, targetPath }];
  return [...folders].map(([path, sources]) => ({ sourcePaths: sources, targetPath: path }));
}

/**
 * After a move that has been tried before, removes the source folders that had to stay then and are empty
 * now.
 */
function removeEmptied({ sourcePaths, left = [] }: TransferRequest): void {
  for (const { sourcePath } of left) {
    const isOurs = (path: string) => sourcePaths.some((top) => path === top || path.startsWith(top + sep));
    try {
      for (let path = dirname(sourcePath); isOurs(path); path = dirname(path)) rmdirSync(systemPath(path));
    } catch {
      // Something else is in the folder.
    }
  }
}

const isThere = (path: string) => lstatSync(systemPath(path), { throwIfNoEntry: false }) !== undefined;

function totalsOf(nodes: SourceNode[]): { files: number; bytes: number } {
  const totals = { files: 0, bytes: 0 };
  for (const node of nodes) {
    for (const { found } of flat(node)) {
      totals.files += 1;
      if (found?.info.isFile()) totals.bytes += Number(found.info.size);
    }
  }
  if (totals.bytes > Number.MAX_SAFE_INTEGER) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
  return totals;
}

/**
 * Fails when a node is of another kind now. Another file may have taken the place of the one that was found,
 * and is copied then. A folder must be the one that was looked through.
 */
function requireSameKind(now: BigIntStats, found: BigIntStats): void {
  const isSame = (now.mode & KIND) === (found.mode & KIND) && (!now.isDirectory() || now.ino === found.ino);
  if (!isSame) throw changed();
}
