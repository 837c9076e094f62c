import { LocalError } from '../../local/local_error';
import { nativeHelper } from '../process/native_helper';

/** Never run: the roots of all drives, such as "C:\\". No drive is opened for it. */
export async function readLocalWindowsDrives(signal: AbortSignal): Promise<string[]> {
  if (process.platform !== 'win32') throw new LocalError('LOCAL_PLATFORM_UNSUPPORTED');
  return nativeHelper.read('windowsDrives', undefined, { signal, silenceMs: 5000 });
}
