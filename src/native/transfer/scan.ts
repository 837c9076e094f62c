import { accessSync, type BigIntStats, constants } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isBesideName } from '../../common/beside_name';
import { STICKY } from '../../common/file_rights';
import { isLocalName } from '../../local/path';
import { realPathSync } from '../../local/real_path';
import {
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../local/transfer_error';
import type { HeldFolder, HoldFolder } from '../held_folder';
import { type NodeVersion, requireNode } from '../identity';
import { openNames } from '../names';
import type { Ledger } from './ledger';
import type { TransferRequest } from './messages';
import { TransferFolder, versionOf } from './transfer_folder';

/** Most nodes that the helper can keep in memory. */
const MAX_NODES = 200_000;
const MAX_DEPTH = 128;
const USER = BigInt(process.geteuid?.() ?? 0);

/** A file, link or folder that is to be copied, as it was found. */
export interface SourceNode {
  itemId: string;
  /** A path without links on the way. */
  path: string;
  /** Null when nobody could look at it; then there is an error. */
  found: { info: BigIntStats; version: NodeVersion } | null;
  /** Why the node can't be copied. It is counted all the same. */
  errorCode: LocalTransferErrorCode | null;
  /**
   * What is in a folder, in the folder's own order. Null for a folder that is to move whole and wasn't looked
   * into.
   */
  children: SourceNode[] | null;
}

export type FoundNode = SourceNode & { found: NonNullable<SourceNode['found']> };

export interface ScanRules {
  operation: TransferRequest['operation'];
  /** Number of the disk that all goes to. */
  device: bigint;
}

/** Looks at everything that a request names before anything is written. */
export class Scan {
  private count = 0;

  constructor(
    private readonly hold: HoldFolder,
    private readonly ledger: Ledger,
    private readonly rules: ScanRules,
  ) {}

  /** A folder that can move by its name alone isn't looked into. */
  async source(path: string): Promise<SourceNode> {
    const node = this.newNode(path, 0);
    await this.note(node, async () => {
      const folder = realPathSync(dirname(path));
      node.path = join(folder, basename(path));
      using parent = TransferFolder.at(this.hold, folder);
      const isMove = this.rules.operation === 'move';
      const mayRename = isMove && parent.info.dev === this.rules.device;
      await this.look(node, parent, 0, !mayRename);
      // Else the copy would arrive, and the original would stay.
      if (isMove && !parent.folder.mayChange('.'))
        throw new LocalTransferError('LOCAL_FILE_PERMISSION_DENIED');
    });
    return node;
  }

  /** Looks into a folder that has to move name by name after all. */
  async lookInside(node: SourceNode): Promise<void> {
    using parent = TransferFolder.at(this.hold, dirname(node.path));
    await this.look(node, parent, 0, true);
  }

  private newNode(path: string, depth: number): SourceNode {
    this.count += 1;
    if (depth > MAX_DEPTH || this.count > MAX_NODES) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    return { itemId: String(this.count), path, found: null, errorCode: null, children: [] };
  }

  /** An error with one node is noted there. The others are looked at all the same. */
  private async note(node: SourceNode, look: () => Promise<void>): Promise<void> {
    await this.ledger.breathe();
    try {
      await look();
    } catch (error) {
      const code = localTransferErrorCode(error);
      if (code === 'LOCAL_TRANSFER_LIMIT' || code === 'LOCAL_OPERATION_CANCELED') throw error;
      node.errorCode = code;
    }
  }

  private async look(
    node: SourceNode,
    parent: TransferFolder,
    depth: number,
    looksInside: boolean,
  ): Promise<void> {
    const name = basename(node.path);
    const info = parent.folder.lstat(name);
    node.found = { info, version: versionOf(info) };
    if (info.isSymbolicLink()) return;
    // Another disk that is mounted here isn't part of the folder.
    if (info.dev !== parent.info.dev) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    if (!info.isFile() && !info.isDirectory()) throw new LocalTransferError('LOCAL_TRANSFER_NO_FILE');
    if (info.size > Number.MAX_SAFE_INTEGER) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    const { R_OK, X_OK } = constants;
    accessSync(parent.folder.pathTo(name), info.isDirectory() ? R_OK | X_OK : R_OK);
    if (!info.isDirectory()) return;
    node.children = looksInside ? [] : null;
    if (!node.children) return;

    using inside = TransferFolder.at(this.hold, node.path);
    requireNode(inside.info, node.found.version);
    for (const entry of this.namesIn(inside.folder)) {
      if (!isLocalName(entry, process.platform)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
      const child = this.newNode(join(node.path, entry), depth + 1);
      node.children.push(child);
      await this.note(child, () => this.look(child, inside, depth + 1, true));
    }
    this.requireRemovable(node.children, parent, name, info);
    requireNode(parent.folder.lstat(name), node.found.version);
  }

  /** For a move to another disk. A folder that may not be emptied would be torn in two, so it is refused. */
  private requireRemovable(
    children: SourceNode[],
    parent: TransferFolder,
    name: string,
    info: BigIntStats,
  ): void {
    const { operation, device } = this.rules;
    const isOwn = info.uid === USER || USER === 0n;
    if (operation !== 'move' || info.dev === device || children.length === 0 || isOwn) return;
    const isSticky = (info.mode & STICKY) !== 0n;
    const isHeld = isSticky && children.some(({ found }) => found?.info.uid !== USER);
    if (isHeld || !parent.folder.mayChange(name))
      throw new LocalTransferError('LOCAL_FILE_PERMISSION_DENIED');
  }

  /** The names in a folder. Fails as soon as there are more than the limit allows. */
  private namesIn(folder: HeldFolder): string[] {
    const entries = openNames(folder.pathTo('.'));
    try {
      const names: string[] = [];
      for (let entry = entries.readSync(); entry; entry = entries.readSync()) {
        if (!isBesideName(entry.name)) names.push(entry.name);
        if (this.count + names.length > MAX_NODES) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
      }
      return names;
    } finally {
      entries.closeSync();
    }
  }
}

/** The node and everything below it, each folder ahead of what it holds. */
export function* flat(node: SourceNode): Generator<SourceNode> {
  yield node;
  for (const child of node.children ?? []) yield* flat(child);
}
