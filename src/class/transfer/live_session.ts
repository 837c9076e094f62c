import type { RemoteFiles } from '../server/remote_files';
import type { SftpSession } from '../sftp/session';
import { sftpSessions } from '../sftp/sessions';
import { SftpTransferError } from './errors';
import { transferText } from './requests';

export function requireLiveSession(termId: unknown): SftpSession {
  const session = sftpSessions().get(transferText(termId, 256));
  if (!session) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
  return session;
}

/** Belongs after every wait: a session serves once, and nothing that was found over it holds for another one. */
export function assertLive(
  session: SftpSession,
): asserts session is SftpSession & { readonly files: RemoteFiles } {
  if (!session.files) throw new SftpTransferError('SFTP_TRANSFER_DISCONNECTED');
}
