import { join } from 'node:path';
import { normalizeLocalFilePath } from '../../local/path';
import { LocalTransferError, localTransferErrorCode } from '../../local/transfer_error';
import { askFolder } from '../local_file/folder_reader';

/** Shows a path of a task in the system's file manager, if it still exists. */
export async function revealLocalTransferPath(
  input: string,
  show: (path: string) => Promise<void>,
): Promise<void> {
  try {
    const path = normalizeLocalFilePath(input, process.platform);
    const { parent, name } = await askFolder('lookAtNode', path, new AbortController().signal);
    await show(join(parent.realPath, name));
  } catch (error) {
    throw new LocalTransferError(localTransferErrorCode(error));
  }
}
