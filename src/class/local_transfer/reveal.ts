import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { normalizeLocalFilePath } from '../local/path';
import { LocalTransferError, localTransferErrorCode } from './transfer_error';

/** Has the system's file manager show what a task names, when it still is there. */
export async function revealLocalTransferPath(
  input: string,
  show: (path: string) => Promise<void>,
): Promise<void> {
  try {
    const named = normalizeLocalFilePath(input, process.platform);
    const path = join(await realpath(dirname(named)), basename(named));
    await lstat(path);
    await show(path);
  } catch (error) {
    throw new LocalTransferError(localTransferErrorCode(error));
  }
}
