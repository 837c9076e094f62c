import { posix } from 'node:path';
import { SftpTransferError } from './errors';
import type { TransferErrorCode } from './types';

/** The server's `tar` has packed everything, and some of it changed under its hands. */
export const SOME_CHANGED = 1;

const CHANGED =
  /^[^:]*tar: (.*): (file changed as we read it|File shrank by \d+ bytes?; padding with zeros)$/;
/** What has gone isn't missed. */
const HARMLESS = /: File removed before we read it$|^[^:]*tar: .*: socket ignored$/;

/**
 * The files that may have arrived half old and half new, from the top of the archive on. Null when the server complains
 * of anything else.
 */
export function changedWhilePacked(complaints: string): string[] | null {
  const changed: string[] = [];
  for (const line of complaints.split('\n').filter(Boolean)) {
    const name = CHANGED.exec(line)?.[1];
    if (name !== undefined) changed.push(posix.normalize(unquoted(name)));
    else if (!HARMLESS.test(line)) return null;
  }
  return changed;
}

const REFUSED = /^[^:]*tar: (.*): Cannot \w+: Permission denied$/m;
const CAUSES: [words: RegExp, code: TransferErrorCode][] = [
  [/No space left on device|quota exceeded/i, 'SFTP_TRANSFER_NO_SPACE'],
  [/Read-only file system/i, 'SFTP_TRANSFER_READ_ONLY_DISK'],
  [/Input\/output error/i, 'SFTP_TRANSFER_DISK_FAILED'],
  [/File name too long/i, 'SFTP_TRANSFER_NAME_REFUSED'],
];

/** Why the server's `tar` has given up, as far as it can be told. */
export function tarFailure(complaints: string): SftpTransferError {
  const cause = CAUSES.find(([words]) => words.test(complaints));
  if (cause) return new SftpTransferError(cause[1]);
  const refused = REFUSED.exec(complaints)?.[1];
  if (refused === undefined) return new SftpTransferError('SFTP_TRANSFER_ARCHIVE_FAILED');
  return new SftpTransferError('SFTP_TRANSFER_PERMISSION', {}, posix.normalize(unquoted(refused)));
}

/** What isn't a plain character stands there as its bytes in octal digits. */
function unquoted(name: string): string {
  const bytes = name.replace(/\\([0-7]{3}|.)/g, (_, code: string) => {
    const letters: Record<string, string> = { n: '\n', t: '\t', r: '\r' };
    return code.length === 3 ? String.fromCharCode(Number.parseInt(code, 8)) : (letters[code] ?? code);
  });
  return /^[\0-\xff]*$/.test(bytes) ? Buffer.from(bytes, 'latin1').toString() : bytes;
}
