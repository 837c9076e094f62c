import { access, lstat, readlink, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { systemPath, textOfPath } from '../../common/byte_names';
import { nullWhenMissing } from '../../common/transfer_error';
import { realPathOf } from '../../local/real_path';
import { localMetadata, type NodeMetadata } from '../../local/tree_stamp';
import { localPieces, type ReadPiece } from '../storage/watch_source';
import type { AssertCurrent } from './execution';
import { kindOf, type NodeKind } from './node_kind';
import { localPaths } from './targets';

export type Look = 'itself' | 'through links';

export interface Node {
  kind: NodeKind;
  metadata: NodeMetadata;
  /** When the node was last changed, in milliseconds since 1970; infinity where nobody can tell. */
  changed: number;
  /** Tells whether a directory is still the same one, whatever has happened in it. */
  identity: (number | null)[];
  isLink: boolean;
  /** The node's line in the list of its folder; only over FTP. */
  listed?: string | undefined;
}

/** Something that lies below a folder. */
export interface NodeInTree extends Pick<Node, 'kind' | 'metadata' | 'changed' | 'isLink'> {
  inTree: string;
  path: string;
}

/** A server's files, as far as transfers look at them. */
export interface RemoteSide extends Side {
  /**
   * Shows what is below a folder to `see`, a folder before what is in it. Where `see` gives false, that folder isn't
   * entered.
   */
  walk(root: string, see: (node: NodeInTree) => Promise<boolean>): Promise<void>;
}

/** The file system that a transfer reads, or the one that it writes. */
export abstract class Side {
  abstract readonly platform: string;
  abstract readonly temporaryFolder: string;

  constructor(protected readonly assertCurrent: AssertCurrent) {}

  get paths() {
    return localPaths(this.platform);
  }

  /** Gives what is at the path or, "through links", where that leads; null only when there is nothing. */
  find(path: string, how: Look = 'itself'): Promise<Node | null> {
    return this.step(() => this.look(path, how)).catch(nullWhenMissing);
  }

  abstract realPath(path: string): Promise<string>;
  abstract readLink(path: string): Promise<string>;
  /** Reads a file piece by piece. */
  abstract piecesOf(path: string): ReadPiece;
  protected abstract look(path: string, how: Look): Promise<Node>;

  protected async step<T>(work: () => Promise<T>): Promise<T> {
    this.assertCurrent();
    try {
      return await work();
    } finally {
      // If the session has gone, that is the reason of whatever else went wrong.
      this.assertCurrent();
    }
  }
}

export class LocalSide extends Side {
  readonly platform = process.platform;
  readonly temporaryFolder = tmpdir();

  realPath(path: string): Promise<string> {
    return this.step(() => realPathOf(path));
  }

  readLink(path: string): Promise<string> {
    return this.step(async () => textOfPath(await readlink(systemPath(path), 'buffer')));
  }

  async requireAccess(path: string, mode: number): Promise<void> {
    await this.step(() => access(systemPath(path), mode));
  }

  piecesOf(path: string): ReadPiece {
    return localPieces(path);
  }

  protected async look(path: string, how: Look): Promise<Node> {
    const found = await (how === 'itself' ? lstat : stat)(systemPath(path));
    return {
      kind: kindOf(found),
      metadata: localMetadata(found),
      changed: Math.max(found.mtimeMs, found.ctimeMs),
      identity: [found.mode, found.ino, found.dev],
      isLink: found.isSymbolicLink(),
    };
  }
}
