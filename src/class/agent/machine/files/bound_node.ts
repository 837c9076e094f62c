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
 * The file or folder at a path (or that there is none) and the folder around it, as they were when somebody
 * looked. An approval for them doesn't hold for another file that takes their place, even with the same
 * content.
 */
export class BoundNode {
  readonly name: string;
  readonly parentPath: string;

  private constructor(
    readonly path: string,
    readonly parent: BigIntStats,
    /** Null when there is nothing at the path. */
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
    // With a link in the path, another folder could take this one's place unseen.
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

  /** Like `info`, but fails when there is nothing at the path. */
  get present(): BigIntStats {
    if (!this.info) throw new LocalError('LOCAL_FILE_NOT_FOUND');
    return this.info;
  }

  /** The native helper compares this with the file right before it changes it. */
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

  /** Two changes with the same key are never made at once. */
  get changeKey(): string {
    return keyOf(this.path);
  }

  /** Await this right before `assertCurrent`, which doesn't wait. */
  reach(signal: AbortSignal): Promise<void> {
    return reach(this.path, signal);
  }

  assertCurrent(): void {
    const now = BoundNode.find(this.path);
    if (now.parentIdentity !== this.parentIdentity || now.version !== this.version) throw changed();
  }
}

/** Fails only when the drive doesn't answer. Any other fault of the path shows when it is looked at. */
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

/** Whether this is the same file, and has more bytes than before. */
export const isLonger = (now: NodeState, before: NodeState): boolean =>
  now.size > before.size && now.dev === before.dev && now.ino === before.ino && now.mode === before.mode;

const stateOf = ({ dev, ino, mode, size, mtimeNs, ctimeNs }: NodeState) =>
  [dev, ino, mode, size, mtimeNs, ctimeNs].map(String);

const versionOf = (path: string, info: NodeState) => sha256(JSON.stringify([path, ...stateOf(info)]));

const folderIdentity = (path: string, { dev, ino, mode }: BigIntStats) =>
  sha256(JSON.stringify([path, String(dev), String(ino), String(mode)]));

const infoOf = (path: string) => lstatSync(systemPath(path), { bigint: true, throwIfNoEntry: false }) ?? null;

const keyOf = (path: string) => localFilePathKey(path, process.platform);

export const changed = () => new LocalError('LOCAL_FILE_CHANGED');
