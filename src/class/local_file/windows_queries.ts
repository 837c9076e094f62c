/** Never run: what only Windows has to tell of drives and files. */
import { nativeHelper } from '../local/native_helper';
import { LocalFileError } from '../local/path';

/** Bits of the attribute word. */
const HIDDEN = 2;
const SYSTEM = 4;
/** A drive that has gone is noticed sooner than a change that hangs. */
const LIMIT = { silenceMs: 5000 };

export interface LocalWindowsAttributes {
  path: string;
  hidden: boolean;
  system: boolean;
}

/** "C:\" and so on. */
export async function readLocalWindowsDrives(signal: AbortSignal): Promise<string[]> {
  requireWindows();
  return nativeHelper.read('windowsDrives', undefined, { signal, ...LIMIT });
}

/** Leaves out what could not be read. */
export async function readLocalWindowsAttributes(
  paths: string[],
  signal: AbortSignal,
): Promise<LocalWindowsAttributes[]> {
  requireWindows();
  if (paths.length === 0) return [];
  const words = await nativeHelper.read('windowsAttributes', paths, { signal, ...LIMIT });
  return paths.flatMap((path, index) => {
    const word = words[index];
    if (typeof word !== 'number') return [];
    return { path, hidden: (word & HIDDEN) !== 0, system: (word & SYSTEM) !== 0 };
  });
}

function requireWindows(): void {
  if (process.platform !== 'win32') throw new LocalFileError('LOCAL_PLATFORM_UNSUPPORTED');
}
