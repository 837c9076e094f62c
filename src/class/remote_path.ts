/**
 * Paths on a server are POSIX paths, whatever system this machine has. They are used in commands exactly as
 * given.
 */
import { posix } from 'node:path';
import { Refusal } from '../common/errors';
import { say } from '../common/say';
import { shellWord } from './server/shell_word';

export type EscapePath = (path: string) => string;

export const escapePath: EscapePath = shellWord;

/** Throws for a path of blanks alone. A name may begin and end with blanks. */
export function requirePath(path: unknown, message: string): asserts path is string {
  if (typeof path !== 'string' || path.trim() === '') throw new Refusal(message);
}

/** The error for a path that should lead to a directory. */
export const fileRefusal = (path: string) =>
  new Refusal(say('REASON_ABOUT', { reason: say('IS_A_FILE'), subject: path }));

export function isSftpRemoteRootPath(remotePath: unknown): boolean {
  return typeof remotePath === 'string' && remotePath !== '' && /^\/+$/.test(posix.normalize(remotePath));
}

export function requireNoRoot(remotePath: string): void {
  if (isSftpRemoteRootPath(remotePath)) throw new Refusal(say('ROOT_NOT_ALLOWED'));
}

/** The directories above an absolute path, without the root. */
export function ancestorsOf(remotePath: string): string[] {
  const names = remotePath.split('/').slice(1, -1);
  return names.map((_, at) => `/${names.slice(0, at + 1).join('/')}`);
}

export interface ArchiveSource {
  directory: string;
  /** The only name at the top level of the archive. */
  basename: string;
}

export function getSftpArchiveSource(remotePath: string): ArchiveSource {
  if (typeof remotePath !== 'string' || remotePath.trim() === '')
    throw new Refusal(say('REMOTE_PATH_MISSING'));
  requireNoRoot(remotePath);
  const basename = posix.basename(remotePath);
  if (basename === '.' || basename === '..') throw new Refusal(say('PATH_NOT_SPECIFIC'));
  return { directory: posix.dirname(remotePath), basename };
}
