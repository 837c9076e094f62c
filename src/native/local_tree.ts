import { lstatSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { SftpTransferError } from '../class/transfer/errors';
import {
  checkedName,
  checkedPath,
  localMetadata,
  MOST_LEVELS,
  refuseUnsafe,
  TreeStamp,
  type TreeUse,
} from '../class/transfer/tree_stamp';
import { isBesideName } from '../common/beside_name';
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
  const stamp = new TreeStamp();
  let seen = 0;

  async function visit(folder: string, inTree: string, level: number): Promise<void> {
    if (level >= MOST_LEVELS) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
    for (const { name } of entriesIn(folder)) {
      if (isBesideName(name)) continue;
      const path = checkedPath(join(folder, checkedName(name)));
      const found = lstatSync(systemPath(path), { throwIfNoEntry: false });
      // Somebody was quicker.
      if (!found) continue;
      const isLink = found.isSymbolicLink();
      if (use === 'target') {
        const link = isLink ? textOfPath(readlinkSync(systemPath(path), 'buffer')) : null;
        stamp.add(join(inTree, name), localMetadata(found), link);
      } else if (!isLink && !found.isFile() && !found.isDirectory()) refuseUnsafe();
      seen += 1;
      if (seen % NEWS_EVERY === 0) await tell(null);
      if (found.isDirectory()) await visit(path, join(inTree, name), level + 1);
    }
  }

  await visit(root, '', 0);
  return stamp.toString();
}
