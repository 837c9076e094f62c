import { accessSync, type BigIntStats, constants } from 'node:fs';
import { extname, join } from 'node:path';
import { isWriteProtected } from '../../common/file_rights';
import { isLocalName } from '../../local/path';
import { LocalTransferError } from '../../local/transfer_error';
import type { LocalTransferConflictPolicy, LocalTransferDecision } from '../../types/local_transfer';
import { requireNode } from '../identity';
import type { Ledger } from './ledger';
import type { TransferRequest } from './messages';
import { lookUp, type TransferFolder, versionOf, type Workplace } from './transfer_folder';

const MAX_COPIES_OF_NAME = 1000;

/** Where a file or folder goes. */
export interface Destination {
  name: string;
  /** What has the name already, and is replaced or merged. */
  existing: BigIntStats | null;
  /** Null when nothing stood in the way. */
  decision: LocalTransferDecision | null;
}

/** Chooses a name. When it is taken, the policy or the person decides. */
export async function chooseDestination(
  { path, info, operation }: { path: string; info: BigIntStats; operation: TransferRequest['operation'] },
  parent: Workplace,
  name: string,
  policy: LocalTransferConflictPolicy,
  ledger: Ledger,
): Promise<Destination> {
  const existing = lookUp(parent, name);
  if (!existing) return { name, existing, decision: null };
  const isAtHome = await parent.isPathOf(name, path);
  const isItself = isAtHome || (existing.ino === info.ino && existing.dev === info.dev);
  const isAsked = policy === 'ask' || policy === 'overwrite';
  // Somebody who pastes into the same folder wants a second copy.
  if (isAtHome && isAsked && operation === 'copy') return beside(parent, name, info);
  if (isItself && isAsked) return { name, existing, decision: 'skip' };

  const kind = conflictKind(info, existing);
  const answer =
    policy === 'ask'
      ? await ledger.ask({ sourcePath: path, targetPath: join(parent.path, name), kind })
      : policy;
  ledger.requireWanted();
  if (answer === 'keep-both') return beside(parent, name, info);
  if (answer !== 'overwrite') return { name, existing, decision: answer };
  if (kind === 'type-mismatch') throw new LocalTransferError('LOCAL_TRANSFER_CONFLICT');
  return { name, existing, decision: kind === 'directory' ? 'merge-directory' : answer };
}

const beside = (parent: TransferFolder, name: string, info: BigIntStats): Destination => ({
  name: freeName(parent, name, !info.isDirectory()),
  existing: null,
  decision: 'keep-both',
});

/** Fails for a file that is write-protected, even when its folder would let it be replaced. */
export function requireReplaceable(parent: TransferFolder, name: string, existing: BigIntStats): void {
  requireNode(parent.folder.lstat(name), versionOf(existing));
  if (existing.isSymbolicLink()) return;
  if (isWriteProtected(existing)) throw new LocalTransferError('LOCAL_FILE_PERMISSION_DENIED');
  accessSync(parent.folder.pathTo(name), constants.W_OK);
}

function conflictKind(source: BigIntStats, existing: BigIntStats) {
  if (source.isDirectory() && existing.isDirectory()) return 'directory';
  const isSameKind =
    (source.isFile() && existing.isFile()) || (source.isSymbolicLink() && existing.isSymbolicLink());
  return isSameKind ? 'file' : 'type-mismatch';
}

/**
 * Finds a free name: "name (1).txt" and so on. It isn't reserved: another program that takes it meanwhile
 * keeps it.
 */
function freeName(parent: TransferFolder, name: string, isFile: boolean): string {
  const extension = isFile ? extname(name) : '';
  const stem = name.slice(0, name.length - extension.length);
  for (let count = 1; count <= MAX_COPIES_OF_NAME; count++) {
    const candidate = `${stem} (${count})${extension}`;
    if (!isLocalName(candidate, process.platform)) throw new LocalTransferError('LOCAL_TRANSFER_UNSUPPORTED');
    if (!lookUp(parent, candidate)) return candidate;
  }
  throw new LocalTransferError('LOCAL_TRANSFER_LIMIT');
}
