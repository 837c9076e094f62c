/** A wait that ends stops nothing: what was asked for may still happen on the server. */
import type { FileClient } from '../server/connection';
import { RemoteFiles } from '../server/remote_files';
import { SftpTransferError } from './errors';

const ANSWER_LIMIT_MS = 10_000;

async function inTime<T>(asked: Promise<T>, ms: number, storing: Promise<unknown> | undefined): Promise<T> {
  // However long a slow disk takes over a file, this one has waited behind it.
  if (storing) await Promise.race([asked, storing]);
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new SftpTransferError('SFTP_TRANSFER_TIMEOUT')), ms).unref();
  });
  try {
    return await Promise.race([asked, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

/** The file requests of a session, none of which waits longer for its answer. */
export function filesInTime(client: Pick<FileClient, 'call' | 'storing'>, ms = ANSWER_LIMIT_MS): RemoteFiles {
  const untimed = new RemoteFiles(client);
  return new RemoteFiles({
    call(method, args, limits) {
      const { storing } = client;
      const asked = client.call(method, args, limits);
      if (method === 'ask' && args[0] === 'ext_openssh_fsync') return asked;
      const isOpened = method === 'ask' && (args[0] === 'open' || args[0] === 'opendir');
      const timed = inTime(asked, ms, storing);
      return isOpened ? closedIfLate(untimed, asked, timed) : timed;
    },
  });
}

async function closedIfLate<T>(files: RemoteFiles, opening: Promise<unknown>, timed: Promise<T>): Promise<T> {
  try {
    return await timed;
  } catch (error) {
    const closeLate = (handle: unknown) =>
      files.close(handle as Buffer).catch(() => console.error('SFTP late handle cleanup failed.'));
    // One that was refused never comes.
    void opening.then(closeLate, () => {});
    throw error;
  }
}
