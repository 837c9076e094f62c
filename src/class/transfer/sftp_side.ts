/*
 * Looks at paths on a server over SFTP and gives the results in the form that `Side` asks for.
 * Tree checks, walks and the time limits of single requests draw on one budget object per
 * instance, unless the caller passes a budget that it shares further.
 */
import type { RemoteFiles } from '../server/remote_files';
import { transferStat, transferTimeout } from './bounded_wait';
import type { AssertCurrent } from './execution';
import { kindOf } from './node_kind';
import {
  askInTime,
  checkRemoteTree,
  createSftpTransferScanBudget,
  remoteMetadata,
  type ScanBudget,
  walkRemoteTree,
} from './remote_tree';
import { type Look, type Node, type NodeInTree, type RemoteSide, Side } from './side';
import { type ReadPiece, remotePieces } from './watch_source';

const TEMPORARY_FOLDER = '/tmp';

export class SftpSide extends Side implements RemoteSide {
  readonly platform = 'linux';
  readonly temporaryFolder = TEMPORARY_FOLDER;

  constructor(
    private readonly files: RemoteFiles,
    assertCurrent: AssertCurrent,
    private readonly budget: ScanBudget = createSftpTransferScanBudget(),
  ) {
    super(assertCurrent);
  }

  realPath(path: string): Promise<string> {
    return this.step(() => transferTimeout(this.files.realPath(path), this.budget.ioTimeoutMs));
  }

  piecesOf(path: string): ReadPiece {
    return remotePieces(this.files, path);
  }

  readLink(path: string): Promise<string> {
    return this.step(() => transferTimeout(this.files.readLink(path), this.budget.ioTimeoutMs));
  }

  checkTree(root: string): Promise<void> {
    return checkRemoteTree(this.files, root, this.assertCurrent, this.budget);
  }

  /**
   * Turns each entry into a `NodeInTree` and hands the answer of `see` back to the walk.
   */
  walk(root: string, see: (node: NodeInTree) => Promise<boolean>): Promise<void> {
    const { files, assertCurrent, budget } = this;
    return walkRemoteTree(files, root, askInTime(budget, assertCurrent), budget, ({ inTree, path, attrs }) =>
      see({ inTree, path, metadata: remoteMetadata(attrs), isLink: attrs.isSymbolicLink() }),
    );
  }

  /**
   * With `'itself'` a link is reported as a link. Otherwise `stat` follows it, and kind and
   * metadata are those of what it leads to.
   */
  protected async look(path: string, how: Look): Promise<Node> {
    const found = await (how === 'itself'
      ? transferStat(this.files, path)
      : transferTimeout(this.files.stat(path), this.budget.ioTimeoutMs));
    // SFTP attributes commonly carry no device or inode number, so the identity holds the mode
    // alone. Two different files with equal modes have equal identities.
    return {
      kind: kindOf(found),
      metadata: remoteMetadata(found),
      identity: [found.mode, null, null],
      isLink: found.isSymbolicLink(),
    };
  }
}
