import { withDeadline } from '../../../../local/deadline';
import { hostPlatform, pathsOf } from '../../../../local/host';
import { LocalError } from '../../../../local/local_error';
import { localFileErrorCode, localFilePathKey, normalizeLocalFilePath } from '../../../../local/path';
import { sharedPathCalls } from '../../../../local/shared_path_calls';
import { leadsElsewhere } from '../../resources/file_input';

const LOOK_MS = 5000;

/**
 * Refuses a path that leads through a link, and names the real one: only the text of the path is judged and
 * approved. When `isFollowed` is false, the last name may be a link, which is itself meant.
 */
export async function requireRealPath(path: string, isFollowed: boolean, signal: AbortSignal): Promise<void> {
  const { join, dirname, basename } = pathsOf(hostPlatform());
  const follow = async () =>
    isFollowed ? realPathOf(path) : join(await realPathOf(dirname(path)), basename(path));
  const real = await withDeadline(signal, LOOK_MS, follow).catch((error) => {
    throw signal.aborted ? new LocalError('LOCAL_OPERATION_CANCELED') : error;
  });
  const [meant, found] = [path, real].map((one) => localFilePathKey(one, process.platform));
  if (meant !== found) throw leadsElsewhere(real);
}

/** For a file that doesn't exist yet, the folders above it count. */
async function realPathOf(path: string): Promise<string> {
  const { join, dirname, basename } = pathsOf(hostPlatform());
  try {
    return normalizeLocalFilePath(await sharedPathCalls.realpath(path), process.platform);
  } catch (error) {
    const isMissing = localFileErrorCode(error) === 'LOCAL_FILE_NOT_FOUND' && dirname(path) !== path;
    // For any other reason, the call itself will fail.
    return isMissing ? join(await realPathOf(dirname(path)), basename(path)) : path;
  }
}
