/*
 * Answers questions about the files of a server for a transfer. A walk and a single look both pass
 * what the server tells through `factsOf`, so their results have the same form. Real paths and
 * link texts are asked for within `step`, while a walk hands `assertCurrent` on to the tree
 * walker.
 */
import type { RemoteFiles } from '../../server/remote_files';
import type { RemoteStats } from '../../server/remote_stats';
import type { ReadPiece } from '../../storage/watch_source';
import type { AssertCurrent } from '../execution';
import { kindOf } from '../node_kind';
import { type Look, type Node, type NodeInTree, type RemoteSide, Side } from '../side';
import { remotePieces } from './remote_pieces';
import { remoteMetadata, walkRemoteTree } from './remote_tree';

const TEMPORARY_FOLDER = '/tmp';

export class SftpSide extends Side implements RemoteSide {
  readonly platform = 'linux';
  readonly temporaryFolder = TEMPORARY_FOLDER;

  constructor(
    private readonly files: RemoteFiles,
    assertCurrent: AssertCurrent,
  ) {
    super(assertCurrent);
  }

  realPath(path: string): Promise<string> {
    return this.step(() => this.files.realPath(path));
  }

  piecesOf(path: string): ReadPiece {
    return remotePieces(this.files, path);
  }

  readLink(path: string): Promise<string> {
    return this.step(() => this.files.readLink(path));
  }

  walk(root: string, see: (node: NodeInTree) => Promise<boolean>): Promise<void> {
    const { files, assertCurrent } = this;
    return walkRemoteTree(files, root, assertCurrent, ({ inTree, path, attrs }) =>
      see({ inTree, path, ...factsOf(attrs), isLink: attrs.isSymbolicLink() }),
    );
  }

  protected async look(path: string, how: Look): Promise<Node> {
    // Only 'itself' describes a link; otherwise the link is followed, and `isLink` tells of what
    // it leads to.
    const found = await (how === 'itself' ? this.files.lstat(path) : this.files.stat(path));
    return {
      ...factsOf(found),
      identity: [found.mode, null, null],
      isLink: found.isSymbolicLink(),
    };
  }
}

/**
 * The modification time serves as `changed`, turned from seconds into milliseconds: an `mtime` of
 * 1700000000 gives 1700000000000.
 */
const factsOf = (found: RemoteStats) => ({
  kind: kindOf(found),
  metadata: remoteMetadata(found),
  changed: found.mtime * 1000,
});
