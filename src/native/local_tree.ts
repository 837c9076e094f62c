import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { SftpTransferError } from '../class/transfer/errors';
import { checkedName, checkedPath, MOST_LEVELS, refuseUnsafe } from '../class/transfer/tree_stamp';
import { isBesideName } from '../common/beside_name';
import { systemPath } from '../common/byte_names';
import { entriesIn } from './names';
import type { Progress } from './operations';

/** Takes some ten milliseconds. */
const NEWS_EVERY = 1000;

/** Fails when a folder holds what can't be sent. Tells now and then that it goes on. */
export async function checkTree(root: string, { tell }: Progress<null>): Promise<void> {
  let seen = 0;

  async function visit(folder: string, level: number): Promise<void> {
    if (level >= MOST_LEVELS) throw new SftpTransferError('SFTP_TRANSFER_LIMIT');
    for (const { name } of entriesIn(folder)) {
      if (isBesideName(name)) continue;
      const path = checkedPath(join(folder, checkedName(name)));
      const found = lstatSync(systemPath(path), { throwIfNoEntry: false });
      // Somebody was quicker.
      if (!found) continue;
      if (!found.isSymbolicLink() && !found.isFile() && !found.isDirectory()) refuseUnsafe();
      seen += 1;
      if (seen % NEWS_EVERY === 0) await tell(null);
      if (found.isDirectory()) await visit(path, level + 1);
    }
  }

  await visit(root, 0);
}
