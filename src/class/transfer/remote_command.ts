import type { Client, ClientChannel } from 'ssh2';
import { SftpTransferError } from './errors';
import type { TransferErrorCode } from './types';

/** A command that was killed gets so long to end. */
const KILL_LIMIT_MS = 1500;

/**
 * Runs a command of a transfer to its end, however long that takes. Stopped, it is killed; should nobody
 * confirm that, or how it ended, it fails with "unknown".
 */
export function runTransferCommand(client: Client, command: string, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = (code: TransferErrorCode) => reject(new SftpTransferError(code));
    if (signal.aborted) return fail('SFTP_TRANSFER_DISCONNECTED');
    client.exec(command, (error, channel) => {
      if (error) return fail('SFTP_TRANSFER_FAILED');
      follow(channel, signal, (code) => (code ? fail(code) : resolve()));
    });
  });
}

function follow(
  channel: ClientChannel,
  signal: AbortSignal,
  settle: (code: TransferErrorCode | null) => void,
): void {
  let isUncertain = false;
  let limit: NodeJS.Timeout | undefined;
  const stop = () => {
    if (limit) return;
    limit = setTimeout(() => {
      settle('SFTP_TRANSFER_UNKNOWN');
      channel.destroy();
    }, KILL_LIMIT_MS);
    try {
      channel.signal('KILL');
    } catch {
      isUncertain = true;
    }
  };
  const onError = () => {
    isUncertain = true;
    stop();
  };
  // Unread output would hold the command up.
  channel.resume();
  channel.stderr.resume();
  channel.on('error', onError);
  channel.on('close', (exitCode?: number | null, killedBy?: string) => {
    clearTimeout(limit);
    signal.removeEventListener('abort', stop);
    channel.off('error', onError);
    const hasEnded = typeof exitCode === 'number' || killedBy?.endsWith('KILL');
    if (isUncertain) settle('SFTP_TRANSFER_UNKNOWN');
    else if (signal.aborted) settle(hasEnded ? 'SFTP_TRANSFER_CANCELED' : 'SFTP_TRANSFER_UNKNOWN');
    else settle(exitCode === 0 ? null : 'SFTP_TRANSFER_FAILED');
  });
  signal.addEventListener('abort', stop);
  if (signal.aborted) stop();
}
