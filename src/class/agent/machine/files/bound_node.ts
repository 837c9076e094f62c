import { type BigIntStats, lstatSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { systemPath } from '../../../../common/byte_names';
import { sha256 } from '../../../../common/digest';
import { withDeadline } from '../../../../local/deadline';
import { isLate, LocalError } from '../../../../local/local_error';
import { localFilePathKey } from '../../../../local/path';
import { realPathSync } from '../../../../local/real_path';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import type { LocalFileNativeIdentity } from '../../../../types/local_file_identity';
import type { LocalSearchNodeInfo } from '../../../../types/local_pinned_directory';

const LOOK_MS = 5000;

/**
 * What stands at a path, or nothing, and the folder around it, as they were when somebody looked. What was approved for
 * them holds for no other file or folder that takes their place, be its content the same.
 */
export class BoundNode {
  readonly name: string;
  readonly parentPath: string;

  private constructor(
    readonly path: string,
    readonly parent: BigIntStats,
    /** Null where there is nothing. */
    readonly info: BigIntStats | null,
  ) {
    this.name = basename(path);
    this.parentPath = dirname(path);
  }

  static async look(path: string, signal: AbortSignal): Promise<BoundNode> {
    await reach(path, signal);
    return BoundNode.find(path);
  }

  private static find(path: string): BoundNode {
    const folder = dirname(path);
    const parent = infoOf(folder);
    if (!parent) throw new LocalError('LOCAL_FILE_NOT_FOUND');
    // Behind a link, another folder could take its place unseen.
    if (!parent.isDirectory() || keyOf(realPathSync(folder)) !== keyOf(folder)) throw changed();
    return new BoundNode(path, parent, infoOf(path));
  }

  get parentIdentity(): string {
    return folderIdentity(this.parentPath, this.parent);
  }

  get version(): string {
    if (!this.info) return 'missing';
    return this.info.isDirectory() ? folderIdentity(this.path, this.info) : versionOf(this.path, this.info);
  }

  /** What is there. */
  get present(): BigIntStats {
    if (!this.info) throw new LocalError('LOCAL_FILE_NOT_FOUND');
    return this.info;
  }

  /** By which the helper knows it again at the last moment. */
  get identity(): LocalFileNativeIdentity {
    const { dev, ino, mode, size, mtimeNs, ctimeNs } = this.present;
    return {
      device: String(dev),
      inode: String(ino),
      modifiedNs: String(mtimeNs),
      changedNs: String(ctimeNs),
      mode: String(mode),
      size: String(size),
      parentDevice: String(this.parent.dev),
      parentInode: String(this.parent.ino),
      parentPath: this.parentPath,
      windowsAttributes: null,
    };
  }

  /** For one that may be changed. */
  get changeKey(): string {
    return keyOf(this.path);
  }

  /** To be awaited right before `assertCurrent`, which doesn't wait. */
  reach(signal: AbortSignal): Promise<void> {
    return reach(this.path, signal);
  }

  assertCurrent(): void {
    const now = BoundNode.find(this.path);
    if (now.parentIdentity !== this.parentIdentity || now.version !== this.version) throw changed();
  }
}

/** Fails only when nobody answers. Whatever else is wrong with a path shows when it is looked at. */
async function reach(path: string, signal: AbortSignal): Promise<void> {
  try {
    await withDeadline(signal, LOOK_MS, () => sharedPathCalls.stat(path));
  } catch (error) {
    if (signal.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
    if (isLate(error)) throw error;
  }
}

export type NodeState = Pick<LocalSearchNodeInfo, 'dev' | 'ino' | 'mode' | 'size' | 'mtimeNs' | 'ctimeNs'>;

export const isSameState = (one: NodeState, other: NodeState): boolean =>
  stateOf(one).join() === stateOf(other).join();

const stateOf = ({ dev, ino, mode, size, mtimeNs, ctimeNs }: NodeState) =>
  [dev, ino, mode, size, mtimeNs, ctimeNs].map(String);

const versionOf = (path: string, info: NodeState) => sha256(JSON.stringify([path, ...stateOf(info)]));

const folderIdentity = (path: string, { dev, ino, mode }: BigIntStats) =>
  sha256(JSON.stringify([path, String(dev), String(ino), String(mode)]));

const infoOf = (path: string) => lstatSync(systemPath(path), { bigint: true, throwIfNoEntry: false }) ?? null;

const keyOf = (path: string) => localFilePathKey(path, process.platform);

export const changed = () => new LocalError('LOCAL_FILE_CHANGED');
