/** A wait that ends stops nothing: what was asked for may still happen on the server. */
import { unlessSilent } from '../../../common/silence_limit';
import { TransferError } from '../../../common/transfer_error';
import { untilAborted } from '../../../common/until_aborted';
import type { ServerClient } from '../../server/connection';
import { RemoteFiles } from '../../server/remote_files';

interface Patience {
  /**
   * Until this signal, an answer is waited for as long as the line stands. After it, or without one, the wait
   * ends when the server has been silent for too long.
   */
  canceled?: AbortSignal;
  silenceMs?: number;
}

/** Waits for an answer of the server, but not for one that will never come. */
export async function inTime<T>(
  asked: Promise<T>,
  client: Pick<ServerClient, 'answers'>,
  { canceled, silenceMs }: Patience = {},
): Promise<T> {
  const late = () => new TransferError('SFTP_TRANSFER_TIMEOUT');
  try {
    if (canceled) return await untilAborted(canceled, asked);
  } catch (error) {
    if (!canceled?.aborted) throw error;
  }
  return unlessSilent(asked, () => client.answers, late, silenceMs);
}

/** The file requests of a session, which wait with this patience. */
export function filesInTime(
  client: Pick<ServerClient, 'call' | 'answers'>,
  patience?: Patience,
): RemoteFiles {
  const untimed = new RemoteFiles(client);
  return new RemoteFiles({
    call(method, args, limits) {
      const asked = client.call(method, args, limits);
      const timed = inTime(asked, client, patience);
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
    // A refused opening has left no handle.
    void opening.then(closeLate, () => {});
    throw error;
  }
}
