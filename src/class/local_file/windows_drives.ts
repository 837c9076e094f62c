import { LocalError } from '../../local/local_error';
import { nativeHelper } from '../process/native_helper';

/**
 * Gives the roots of all drives, such as "C:\\", without opening any drive. This has never been run on
 * Windows.
 */
export async function readLocalWindowsDrives(signal: AbortSignal): Promise<string[]> {
  if (process.platform !== 'win32') throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  return nativeHelper.read('windowsDrives', undefined, { signal, silenceMs: 5000 });
}
