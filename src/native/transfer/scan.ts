import { accessSync, type BigIntStats, constants } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isLocalName } from '../../class/local/path';
import { realPathSync } from '../../class/local/real_path';
import {
  LocalTransferError,
  type LocalTransferErrorCode,
  localTransferErrorCode,
} from '../../class/local_transfer/transfer_error';
import { isBesideName } from '../../common/beside_name';
import type { HeldFolder, HoldFolder } from '../held_folder';
import { type NodeVersion, requireNode } from '../identity';
import { openNames } from '../names';
import type { Ledger } from './ledger';
import { Place, versionOf } from './place';

const MAX_NODES = 1000;
const MAX_DEPTH = 128;
/** What the record of a transfer may have to say of its files, whose results all go into it. */
const MAX_RECORD_BYTES = 160 * 1024;
const ITEM_BYTES = 384;

/** A file, link or folder that is to be copied, as it was found. */
export interface SourceNode {
  itemId: string;
  /** Through no link. */
  path: string;
  /** Null when nobody could look at it; then there is an error. */
  found: { info: BigIntStats; version: NodeVersion } | null;
  /** It can't be copied, but counts. */
  errorCode: LocalTransferErrorCode | null;
  /** In the order in which the folder has them. */
  children: SourceNode[];
}

export type FoundNode = SourceNode & { found: NonNullable<SourceNode['found']> };

/** Looks at everything that a request names before anything is written. */
export class Scan {
  private count = 0;
  private bytes: number;

  constructor(
    private readonly hold: HoldFolder,
    private readonly ledger: Ledger,
    paths: { sourcePaths: string[]; targetPath: string },
  ) {
    this.bytes = 2 * Buffer.byteLength(JSON.stringify(paths));
  }

  async source(path: string, targetPath: string): Promise<SourceNode> {
    const node = this.newNode(path, targetPath, 0);
    await this.note(node, async () => {
      const folder = realPathSync(dirname(path));
      node.path = join(folder, basename(path));
      using place = Place.at(this.hold, folder);
      await this.look(node, place, targetPath, 0);
    });
    return node;
  }

  private newNode(path: string, target: string, depth: number): SourceNode {
    this.count += 1;
    this.bytes += 2 * Buffer.byteLength(path) + 2 * Buffer.byteLength(target) + ITEM_BYTES;
    if (depth > MAX_DEPTH || this.count > MAX_NODES || this.bytes > MAX_RECORD_BYTES)
      throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    return { itemId: String(this.count), path, found: null, errorCode: null, children: [] };
  }

  /** What is wrong with one node is written down with it; the others are looked at all the same. */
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

  private async look(node: SourceNode, place: Place, target: string, depth: number): Promise<void> {
    const name = basename(node.path);
    const info = place.folder.lstat(name);
    node.found = { info, version: versionOf(info) };
    if (info.isSymbolicLink()) return;
    // Another disk that is mounted here isn't part of the folder.
    const isOrdinary = (info.isFile() || info.isDirectory()) && info.dev === place.info.dev;
    if (!isOrdinary) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    if (info.size > Number.MAX_SAFE_INTEGER) throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
    const { R_OK, X_OK } = constants;
    accessSync(place.folder.pathTo(name), info.isDirectory() ? R_OK | X_OK : R_OK);
    if (!info.isDirectory()) return;

    using inside = Place.at(this.hold, node.path);
    requireNode(inside.info, node.found.version);
    for (const entry of this.namesIn(inside.folder)) {
      if (!isLocalName(entry, process.platform)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
      const childTarget = join(target, entry);
      const child = this.newNode(join(node.path, entry), childTarget, depth + 1);
      node.children.push(child);
      await this.note(child, () => this.look(child, inside, childTarget, depth + 1));
    }
    requireNode(place.folder.lstat(name), node.found.version);
  }

  /** Not more than the limit can take, however many there are. */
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
  for (const child of node.children) yield* flat(child);
}
