/** A wait that ends stops nothing: what was asked for may still happen on the server. */
import type { FileClient } from '../server/connection';
import { RemoteFiles } from '../server/remote_files';
import type { RemoteStats } from '../server/remote_stats';
import { SftpTransferError } from './errors';

const ANSWER_LIMIT_MS = 10_000;

export async function transferTimeout<T>(operation: Promise<T>, ms = 2000): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new SftpTransferError('SFTP_TRANSFER_TIMEOUT')), ms).unref();
  });
  try {
    return await Promise.race([operation, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

export function openTransferDirectory(
  files: RemoteFiles,
  path: string,
  ms = ANSWER_LIMIT_MS,
): Promise<Buffer> {
  return openInTime(files, files.openDirectory(path), ms);
}

/** Of the path itself. */
export function transferStat(files: RemoteFiles, path: string): Promise<RemoteStats> {
  return transferTimeout(files.lstat(path), ANSWER_LIMIT_MS);
}

/** The file requests of a session, none of which waits longer for its answer. */
export function filesInTime(client: Pick<FileClient, 'call'>, ms = ANSWER_LIMIT_MS): RemoteFiles {
  const untimed = new RemoteFiles(client);
  return new RemoteFiles({
    call(method, args, limits) {
      const asked = client.call(method, args, limits);
      // A slow disk takes its time over a large file.
      if (method === 'ask' && args[0] === 'ext_openssh_fsync') return asked;
      const isOpened = method === 'ask' && (args[0] === 'open' || args[0] === 'opendir');
      return isOpened
        ? (openInTime(untimed, asked as Promise<Buffer>, ms) as typeof asked)
        : transferTimeout(asked, ms);
    },
  });
}

async function openInTime(files: RemoteFiles, opening: Promise<Buffer>, ms: number): Promise<Buffer> {
  try {
    return await transferTimeout(opening, ms);
  } catch (error) {
    const closeLate = (handle: Buffer) =>
      files.close(handle).catch(() => console.error('SFTP late handle cleanup failed.'));
    // One that was refused never comes.
    void opening.then(closeLate, () => {});
    throw error;
  }
}
