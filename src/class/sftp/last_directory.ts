/** Where the person last was on each saved host, on this device. */
import { requireHandle } from '../../common/common';
import { Refusal } from '../../common/errors';
import { say } from '../../common/say';
import { forgetDirectory, getLastDirectory, rememberDirectory } from '../settings/directory_state';

/**
 * Both limits count UTF-16 units and include the limit itself: an id of 256 passes, one of 257 is
 * refused.
 */
const MAX_DIRECTORY_TARGET_ID_LENGTH = 256;
export const MAX_DIRECTORY_PATH_LENGTH = 8192;

export function lastRemoteDirectory(hostId: string): { path: string | null } {
  requireHostId(hostId);
  return { path: getLastDirectory(requireHandle('deviceStore'), 'sftp', hostId) };
}

export function rememberRemoteDirectory(hostId: string, directory: string): { changed: boolean } {
  requireHostId(hostId);
  // Only the empty text counts as missing. Unlike a host id, a path of mere spaces passes, since a
  // folder may have such a name.
  if (typeof directory !== 'string' || directory === '') throw new Refusal(say('FOLDER_MISSING'));
  if (directory.length > MAX_DIRECTORY_PATH_LENGTH) throw new Refusal(say('FOLDER_TOO_LONG'));
  return { changed: rememberDirectory(requireHandle('deviceStore'), 'sftp', hostId, directory) };
}

export function forgetRemoteDirectory(hostId: string): { changed: boolean } {
  requireHostId(hostId);
  return { changed: forgetDirectory(requireHandle('deviceStore'), 'sftp', hostId) };
}

/**
 * Takes `unknown`, since the declared types don't hold at runtime. Each exported function calls
 * this before it asks for the store.
 */
function requireHostId(hostId: unknown): void {
  // Trimming serves this test only; the id goes to the store with its spaces, so " a" and "a" stay
  // two ids.
  if (typeof hostId !== 'string' || hostId.trim() === '') throw new Refusal(say('HOST_ID_MISSING'));
  if (hostId.length > MAX_DIRECTORY_TARGET_ID_LENGTH) throw new Refusal(say('HOST_ID_TOO_LONG'));
}
