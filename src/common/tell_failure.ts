import type { PlainTextCode } from '../rules/texts';
import { hostAndPort } from '../rules/typed_address';
import { CodedError, messageOf, Refusal } from './errors';
import { say } from './say';

/** The texts for the system's error codes, about files and connections. */
const REASONS: Record<string, PlainTextCode> = {
  ENOENT: 'NO_SUCH_FILE',
  EACCES: 'NO_PERMISSION',
  EPERM: 'NO_PERMISSION',
  EEXIST: 'FILE_OR_FOLDER_EXISTS',
  ENOTDIR: 'NOT_A_FOLDER',
  EISDIR: 'IS_A_FOLDER',
  ENOTEMPTY: 'FOLDER_NOT_EMPTY',
  ENOSPC: 'DISK_FULL',
  EDQUOT: 'DISK_FULL',
  SQLITE_FULL: 'DISK_FULL',
  SQLITE_IOERR_SHMSIZE: 'DISK_FULL',
  SQLITE_BUSY: 'FILE_IN_USE',
  EROFS: 'READ_ONLY_DISK',
  ENAMETOOLONG: 'NAME_TOO_LONG',
  EBUSY: 'FILE_IN_USE',
  ENOTFOUND: 'HOST_UNKNOWN',
  EAI_AGAIN: 'HOST_UNKNOWN',
  ECONNREFUSED: 'HOST_REFUSES',
  ETIMEDOUT: 'HOST_SILENT',
  EHOSTUNREACH: 'HOST_UNREACHABLE',
  ENETUNREACH: 'HOST_UNREACHABLE',
  ECONNRESET: 'CONNECTION_BROKEN',
  EPIPE: 'CONNECTION_BROKEN',
  UND_ERR_SOCKET: 'CONNECTION_BROKEN',
  UND_ERR_CONNECT_TIMEOUT: 'HOST_SILENT',
  DEPTH_ZERO_SELF_SIGNED_CERT: 'CERTIFICATE_UNTRUSTED',
  SELF_SIGNED_CERT_IN_CHAIN: 'CERTIFICATE_UNTRUSTED',
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: 'CERTIFICATE_UNTRUSTED',
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: 'CERTIFICATE_UNTRUSTED',
  ERR_TLS_CERT_ALTNAME_INVALID: 'CERTIFICATE_UNTRUSTED',
  CERT_HAS_EXPIRED: 'CERTIFICATE_EXPIRED',
};

/** The fields of a system error that say what it is about: a file or an address. */
interface Subject {
  code?: unknown;
  path?: unknown;
  address?: unknown;
  port?: unknown;
  /** Set when the error has no address. */
  hostname?: unknown;
}

/** Why something has failed. Known causes are in the person's language. */
export function reasonOf(error: unknown): string {
  // The text of such an error says more than its code.
  if (error instanceof CodedError) return error.message;
  const { code, path, address, port, hostname } = (error instanceof Error ? error : {}) as Subject;
  const text = typeof code === 'string' && Object.hasOwn(REASONS, code) ? REASONS[code] : undefined;
  if (!text) return messageOf(error);
  const subject =
    path ?? (address && port ? hostAndPort(String(address), Number(port)) : address) ?? hostname;
  return subject ? say('REASON_ABOUT', { reason: say(text), subject: String(subject) }) : say(text);
}

/**
 * The message that a person gets for a failure. An unforeseen error goes to the log. The person is told its
 * reason only if it comes from the system, such as a full disk, and not if it is a mistake in the program.
 */
export function tellFailure(error: unknown): string {
  if (error instanceof Refusal || error instanceof CodedError) return error.message;
  console.error(error);
  return isSystemError(error) ? reasonOf(error) : say('PROGRAM_ERROR');
}

/**
 * Whether an error comes from the system, about a file or a connection. Node's own errors about wrong calls
 * have codes, too, which begin with `ERR_`.
 */
function isSystemError(error: unknown): error is Error {
  return (
    error instanceof Error &&
    'code' in error &&
    typeof error.code === 'string' &&
    !error.code.startsWith('ERR_')
  );
}
