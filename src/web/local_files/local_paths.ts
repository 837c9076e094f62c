import type { LocalPlatform } from '../../types/local_profile';

/** The beginning of a path on a drive or a share, also in the form for long paths. */
const WINDOWS_ROOT =
  /^(?:(?:\\\\\?\\)?[a-z]:[\\/]|\\\\\?\\UNC\\[^\\]+\\[^\\]+(?:\\|$)|[\\/]{2}(?![?.][\\/])[^\\/]+[\\/][^\\/]+(?:[\\/]|$))/i;

/** The drive or root of a path on this machine; empty for a relative path. */
export function localPathRoot(path: string, platform: LocalPlatform | undefined): string {
  if (platform === 'win32') return WINDOWS_ROOT.exec(path)?.[0] ?? '';
  return platform && path.startsWith('/') ? '/' : '';
}

export function isSameLocalPath(one: string, other: string, platform: LocalPlatform | undefined): boolean {
  return platform === 'win32' ? one.toLowerCase() === other.toLowerCase() : one === other;
}

/** Whether a path is `root` itself or something in it. */
export function isPathIn(path: string, root: string, platform: LocalPlatform | undefined): boolean {
  const separator = platform === 'win32' ? '\\' : '/';
  const folder = root.endsWith(separator) ? root : root + separator;
  return (
    isSameLocalPath(path, root, platform) || isSameLocalPath(path.slice(0, folder.length), folder, platform)
  );
}
