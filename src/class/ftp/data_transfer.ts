/** Moves files and listings over a data connection, while the control connection tells how it goes. */
import type { Socket } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { FTPError, type FTPResponse } from 'basic-ftp';
import { ProgressTracker } from 'basic-ftp/dist/ProgressTracker.js';
import { TransferWatchdog } from 'basic-ftp/dist/TransferWatchdog.js';
import { dropLine } from '../../common/drop_line';
import { openDataConnection } from './connect';
import type { ControlConnection } from './control_connection';

/** The errors of a data connection that the server has closed. */
const HUNG_UP = ['ECONNRESET', 'EPIPE', 'ERR_STREAM_PREMATURE_CLOSE'];
/** The reply to a question for the working directory, and to nothing else that is asked during a transfer. */
const WORKING_DIRECTORY = 257;
/** The reply to `REST`: the server begins the next file where it was told to. */
const GOES_ON_THERE = 350;

/**
 * Up to so many bytes that were sent may still lie in a tunnel or in the system's buffers, while a slow line
 * carries only `SLOWEST` of them in a millisecond. For that time the server's answer is waited for, as long
 * as the server can be reached.
 */
const MOST_HELD = 4 * 1024 * 1024;
const SLOWEST = 16;

export class TransferProgress extends ProgressTracker {
  /**
   * The name by which the person knows the file that is being moved, which may have another one on its way.
   */
  fileName = '';

  /** Counts bytes that an earlier attempt has moved. */
  skip(bytes: number): void {
    this.bytesOverall += bytes;
  }

  /**
   * Gives the progress of one of several files that are moved side by side. The file's bytes count here, too.
   */
  ofFile(): TransferProgress {
    const file = new TransferProgress();
    let counted = 0;
    file.reportTo((news) => {
      this.fileName = file.fileName;
      this.bytesOverall += file.bytesOverall - counted;
      counted = file.bytesOverall;
      this.onHandle({ ...news, bytesOverall: this.bytesOverall });
    });
    return file;
  }
}

export interface TransferOptions {
  signal?: AbortSignal | undefined;
  progress?: TransferProgress | undefined;
  /**
   * Asks the server for something else while the data connection is being opened. A failure ends the transfer before it
   * begins.
   */
  meanwhile?: (() => Promise<void>) | undefined;
}

/** The connection that a transfer goes over, and the tracker that counts its bytes. */
export interface Way {
  ftp: ControlConnection;
  tracker: ProgressTracker;
}

/**
 * Opens a data connection and runs a transfer over it. After a cancel, or when a file of this machine fails, the
 * session is ready for the next command.
 */
export async function transfer(
  ftp: ControlConnection,
  { signal, progress: tracker = new TransferProgress(), meanwhile }: TransferOptions,
  start: (way: Way) => Promise<FTPResponse>,
): Promise<FTPResponse> {
  signal?.throwIfAborted();
  await openDataConnection(ftp, meanwhile);
  const stop = () => ftp.dataSocket && dropLine(ftp.dataSocket);
  signal?.addEventListener('abort', stop);
  try {
    signal?.throwIfAborted();
    const reply = await start({ ftp, tracker }).catch(async (error) => {
      // After a refusal no other reply follows.
      if (error instanceof FTPError) throw error;
      const refusal = await endTransfer(ftp);
      throw HUNG_UP.includes(error.code) && refusal ? refusal : error;
    });
    // If an upload was canceled, the server takes it for complete.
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
 * Sends a file's content from the offset on. `onBegin` is called once the file is open on the server. Content
 * in memory is sent as it is: the library would make a stream of it, which takes longer than a small file is
 * on its way.
 */
export async function store(
  way: Way,
  path: string,
  content: Readable | Buffer,
  offset: number,
  onBegin: () => void,
): Promise<FTPResponse> {
  const { ftp } = way;
  let sending: Promise<void> | undefined;
  let isAnswered = false;
  let patience: NodeJS.Timeout | undefined;
  const awaitAnswer = (end: number) => {
    if (isAnswered) return;
    patience = setTimeout(async () => {
      if (performance.now() < end && (await ftp.isServerThere())) awaitAnswer(end);
      else if (!isAnswered) ftp.closeWithError(new Error('Timeout (control socket)'));
    }, ftp.timeout);
  };
  const command = offset > 0 ? `REST ${offset}` : `STOR ${path}`;
  const answer = await ftp.handle<FTPResponse>(command, (reply, task) => {
    if (!(reply instanceof Error) && reply.code === GOES_ON_THERE) return ftp.send(`STOR ${path}`);
    isAnswered = reply instanceof Error || reply.code >= 200;
    if (isAnswered) clearTimeout(patience);
    if (reply instanceof Error) task.reject(reply);
    else if (isAnswered) task.resolve(reply);
    else if (ftp.dataSocket && !sending) {
      onBegin();
      const line = ftp.dataSocket;
      sending = send(way, line, path, content);
      sending.then(
        () => awaitAnswer(performance.now() + Math.min(line.bytesWritten, MOST_HELD) / SLOWEST),
        task.reject,
      );
    }
  });
  // Some servers say that the file is complete before they have taken all of it, so the end of sending is
  // waited for, too.
  await sending;
  return answer;
}

async function send(
  { ftp, tracker }: Way,
  line: Socket,
  path: string,
  content: Readable | Buffer,
): Promise<void> {
  await ftp.dataProof;
  // No time limit for the answer while the file is sent: the server answers only at the end.
  ftp._trackControlTimeout(false);
  const watchdog = new TransferWatchdog();
  watchdog.start(line, 'upload', ftp.timeout, () => ftp.closeWithError(new Error('Timeout (data socket)')));
  tracker.start(line, path, 'upload');
  try {
    await new Promise<void>((done, fail) => {
      const onSent = (error?: Error | null) => (error ? fail(error) : done());
      if (Buffer.isBuffer(content)) line.end(content, onSent);
      else pipeline(content, line, onSent);
    });
  } finally {
    watchdog.stop();
    tracker.updateAndStop();
  }
}

/**
 * Ends a transfer that was broken off. One or two replies are still to come, to the transfer and to the
 * command that ends it. They are read up to a reply that can only be the last one, or the next command would
 * take them for its own. Gives the first one, if it tells why the server has ended the transfer.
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
