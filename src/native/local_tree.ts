import { lstatSync, readlinkSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { isLocalFilePathWithin } from '../class/local/path';
import { realPathSync } from '../class/local/real_path';
import { SftpTransferError } from '../class/transfer/errors';
import { transferText } from '../class/transfer/requests';
import {
  localMetadata,
  MAX_NAME_LENGTH,
  MOST_LEVELS,
  refuseUnsafe,
  requireInnerText,
  TreeStamp,
  type TreeUse,
} from '../class/transfer/tree_stamp';
import { systemPath, textOfPath } from '../common/byte_names';
import { entriesIn } from './names';
import type { Progress } from './operations';

/** Takes some ten milliseconds. */
const NEWS_EVERY = 1000;

export interface TreeRequest {
  root: string;
  use: TreeUse;
}

/** Tells now and then that it goes on. */
export async function stampTree({ root, use }: TreeRequest, { tell }: Progress<null>): Promise<string> {
  const realRoot = realPathSync(root);
  const stamp = new TreeStamp();
  let seen = 0;

  async function visit(folder: string, inTree: string, level: number): Promise<void> {
    if (level >= MOST_LEVELS) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
    for (const { name } of entriesIn(folder)) {
      const path = transferText(join(folder, transferText(name, MAX_NAME_LENGTH)));
      const pathInTree = join(inTree, name);
      const found = lstatSync(systemPath(path));
      stamp.add(pathInTree, localMetadata(found), linkText(path, found));
      seen += 1;
      if (seen % NEWS_EVERY === 0) await tell(null);
      if (found.isDirectory()) await visit(path, pathInTree, level + 1);
    }
  }

  function linkText(path: string, found: Stats): string | null {
    if (found.isSymbolicLink()) {
      if (use === 'target') refuseUnsafe();
      const text = textOfPath(readlinkSync(systemPath(path), 'buffer'));
      requireInnerText(root, path, text, process.platform);
      if (!isLocalFilePathWithin(realRoot, realPathSync(path), process.platform)) refuseUnsafe();
      return text;
    }
    // Writing to a file that has another name elsewhere would change that one too.
    const isShared = use === 'target' && found.isFile() && found.nlink > 1;
    if (isShared || !(found.isFile() || found.isDirectory())) refuseUnsafe();
    return null;
  }

  await visit(root, '', 0);
  return stamp.toString();
}
