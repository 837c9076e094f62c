/**
 * Remembers the directory that the person last saw on each saved host. The main process keeps it; the page's
 * own storage holds it only while the main process can't take it.
 */

const STORAGE_KEY = 'kv-sftp-last-dirs';
const MAX_KEPT = 500;

interface KeptDirectory {
  /** The id of the saved host. */
  id: string;
  path: string;
  visitedAt: number;
}

function isKeptDirectory(value: unknown): value is KeptDirectory {
  const { id, path, visitedAt } = (value ?? {}) as Partial<Record<keyof KeptDirectory, unknown>>;
  return typeof id === 'string' && typeof path === 'string' && typeof visitedAt === 'number';
}

function readKept(): KeptDirectory[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
    return Array.isArray(stored) ? stored.filter(isKeptDirectory) : [];
  } catch {
    // The next write replaces an unreadable value.
    return [];
  }
}

/** Replaces the stored list; false when the storage is full or can't be used. */
function writeKept(directories: KeptDirectory[]): boolean {
  const newest = directories.sort((a, b) => b.visitedAt - a.visitedAt).slice(0, MAX_KEPT);
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(newest));
    return true;
  } catch {
    return false;
  }
}

function dropKept(hostId: string): void {
  const kept = readKept();
  const others = kept.filter(({ id }) => id !== hostId);
  if (others.length < kept.length) writeKept(others);
}

async function handOver(hostId: string, path: string): Promise<boolean> {
  const { ok } = await window.sftp.rememberLastDirectory(hostId, path);
  if (ok) dropKept(hostId);
  return ok;
}

export async function readLastSftpDirectory(hostId: string): Promise<string | undefined> {
  if (!hostId) return undefined;
  const kept = readKept().find(({ id }) => id === hostId)?.path;
  const answer = await window.sftp.getLastDirectory(hostId);
  if (!answer.ok) return kept;
  const { path } = answer.data;
  if (path) dropKept(hostId);
  else if (kept) await handOver(hostId, kept);
  return path ?? kept;
}

/** Remembers a host's directory; true when it was stored in either place. */
export async function rememberLastSftpDirectory(hostId: string, path: string): Promise<boolean> {
  if (!hostId || !path) return false;
  if (await handOver(hostId, path)) return true;
  const others = readKept().filter(({ id }) => id !== hostId);
  return writeKept([{ id: hostId, path, visitedAt: Date.now() }, ...others]);
}

export async function forgetLastSftpDirectory(hostId: string): Promise<void> {
  if (!hostId) return;
  dropKept(hostId);
  await window.sftp.forgetLastDirectory(hostId);
}
