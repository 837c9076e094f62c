/** What travels over a data connection, while the control connection tells how it goes. */
import { FTPError, type FTPResponse } from 'basic-ftp';
import { ProgressTracker } from 'basic-ftp/dist/ProgressTracker.js';
import { openDataConnection } from './connect';
import type { ControlConnection } from './control_connection';

/** The errors of a data connection that the other side has left. */
const HUNG_UP = ['ECONNRESET', 'EPIPE', 'ERR_STREAM_PREMATURE_CLOSE'];
/** The one reply that nothing but a question for the working directory gets. */
const WORKING_DIRECTORY = 257;

export class TransferProgress extends ProgressTracker {
  /** What is being moved, as the person knows it: on its way it may have another name. */
  fileName = '';
}

export interface TransferOptions {
  signal?: AbortSignal | undefined;
  progress?: TransferProgress | undefined;
}

/** A cancel, or a file of this machine that fails, leaves the session ready for the next command. */
export async function transfer(
  ftp: ControlConnection,
  { signal, progress: tracker = new TransferProgress() }: TransferOptions,
  start: (way: { ftp: ControlConnection; tracker: ProgressTracker }) => Promise<FTPResponse>,
): Promise<FTPResponse> {
  signal?.throwIfAborted();
  await openDataConnection(ftp);
  const stop = () => ftp.dataSocket?.destroy();
  signal?.addEventListener('abort', stop);
  try {
    signal?.throwIfAborted();
    const reply = await start({ ftp, tracker }).catch(async (error) => {
      // After a refusal the server has nothing more to say.
      if (error instanceof FTPError) throw error;
      const refusal = await endTransfer(ftp);
      throw HUNG_UP.includes(error.code) && refusal ? refusal : error;
    });
    // The server takes a cut upload for a complete one.
    signal?.throwIfAborted();
    return reply;
  } catch (error) {
    throw signal?.aborted ? signal.reason : error;
  } finally {
    signal?.removeEventListener('abort', stop);
    if (!ftp.hasEnded) ftp.dataSocket = undefined;
  }
}

/**
 * One or two replies are still to come, that of the transfer and that of its end. They are read up to a reply
 * that can only be the last one, or the next command would take them for its own. Gives the first one, if it
 * tells why the server has ended the transfer.
 */
async function endTransfer(control: ControlConnection): Promise<FTPError | undefined> {
  if (control.hasEnded) return undefined;
  let hasAsked = false;
  let refusal: FTPError | undefined;
  await control.handle('ABOR', (reply, task) => {
    if (reply instanceof Error && !(reply instanceof FTPError)) task.reject(reply);
    else if (reply.code === WORKING_DIRECTORY) task.resolve(reply);
    else if (!hasAsked) {
      hasAsked = true;
      if (reply instanceof FTPError) refusal = reply;
      control.send('PWD');
    }
  });
  return refusal;
}
