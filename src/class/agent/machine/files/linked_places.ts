/**
 * Finds out where links lead. Searches don't follow them, because the person's yes is to a path. The model is
 * told of these places, and can look there itself.
 */
import { withDeadline } from '../../../../local/deadline';
import { isLate, LocalError } from '../../../../local/local_error';
import { isLocalFilePathWithin, localFileErrorCode, normalizeLocalFilePath } from '../../../../local/path';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import { isOwnPath } from '../../policy/own_folders';
import { isOfSystem, MAX_TOLD_PATHS } from '../../resources/searched_files';

const FOLLOW_MS = 2000;

/**
 * The files and folders outside the searched one that links lead to. Ends when it has as many as are ever
 * told, besides the system's own.
 */
export async function placesBehind(
  links: readonly string[],
  searched: string,
  signal: AbortSignal,
): Promise<string[]> {
  const places = new Set<string>();
  let made = 0;
  for (const [at, link] of links.entries()) {
    if (made > MAX_TOLD_PATHS) break;
    try {
      const place = await withDeadline(signal, FOLLOW_MS, () => follow(link));
      const isOutside = place && !isLocalFilePathWithin(searched, place, process.platform);
      if (!isOutside || isOwnPath(place) || places.has(place)) continue;
      places.add(place);
      if (!isOfSystem(place)) made += 1;
    } catch (error) {
      if (signal.aborted) throw new LocalError('LOCAL_OPERATION_CANCELED');
      // The next links may lead to the same dead drive, and each would have to be waited for.
      if (isLate(error)) return [...places, ...links.slice(at)];
      // Whoever opens the link itself will hear the reason.
      if (!LEADS_NOWHERE.includes(localFileErrorCode(error))) places.add(link);
    }
  }
  return [...places];
}

const LEADS_NOWHERE = ['LOCAL_FILE_NOT_FOUND', 'LOCAL_SYMLINK_LOOP'];

/** Undefined for what is neither a file nor a folder. */
async function follow(link: string): Promise<string | undefined> {
  const place = normalizeLocalFilePath(await sharedPathCalls.realpath(link), process.platform);
  const info = await sharedPathCalls.stat(place);
  return info.isFile() || info.isDirectory() ? place : undefined;
}
