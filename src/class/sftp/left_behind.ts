import type { RemoteFiles } from './remote_files';

/** Temporary files that stayed on a server when its line was lost, each with the `endpoint` of its session. */
const leftBehind = new Map<string, string>();

/** The next session with the same server removes it. */
export function leaveBehind(path: string, endpoint: string): void {
  leftBehind.set(path, endpoint);
}

export function removeLeftBehind(files: RemoteFiles, endpoint: string): void {
  for (const [path, left] of leftBehind) {
    if (left !== endpoint) continue;
    leftBehind.delete(path);
    files.removeIfThere(path).catch(() => leaveBehind(path, endpoint));
  }
}
