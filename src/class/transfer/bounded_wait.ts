/** A wait that ends stops nothing: what was asked for may still happen on the server. */
import { unlessSilent } from '../../common/silence_limit';
import { SftpTransferError } from '../../common/transfer_error';
import type { FileClient } from '../server/connection';
import { RemoteFiles } from '../server/remote_files';

/** The file requests of a session, none of which waits for a server that has stopped answering. */
export function filesInTime(client: Pick<FileClient, 'call' | 'answers'>, silenceMs?: number): RemoteFiles {
  const untimed = new RemoteFiles(client);
  const late = () => new SftpTransferError('SFTP_TRANSFER_TIMEOUT');
  return new RemoteFiles({
    call(method, args, limits) {
      const asked = client.call(method, args, limits);
      const timed = unlessSilent(asked, () => client.answers, late, silenceMs);
      const isOpened = method === 'ask' && (args[0] === 'open' || args[0] === 'opendir');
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
