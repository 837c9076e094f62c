import type { RemoteFiles } from '../server/remote_files';
import { transferStat, transferTimeout } from './bounded_wait';
import type { AssertCurrent } from './execution';
import { kindOf } from './node_kind';
import {
  createSftpTransferScanBudget,
  remoteMetadata,
  type ScanBudget,
  stampRemoteTree,
} from './remote_tree';
import { type Look, type Node, Side } from './side';
import type { TreeUse } from './tree_stamp';
import { type ReadPiece, remotePieces } from './watch_source';

const TEMPORARY_FOLDER = '/tmp';

export class SftpSide extends Side {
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

  stampTree(root: string, use: TreeUse): Promise<string> {
    return stampRemoteTree(this.files, root, use, this.assertCurrent, this.budget);
  }

  protected async look(path: string, how: Look): Promise<Node> {
    const found = await (how === 'itself'
      ? transferStat(this.files, path)
      : transferTimeout(this.files.stat(path), this.budget.ioTimeoutMs));
    return { kind: kindOf(found), metadata: remoteMetadata(found), identity: [found.mode, null, null] };
  }
}
