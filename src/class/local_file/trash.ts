import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { WorkingRoot } from '../../native/operations';
import type { LocalFileNativeIdentity } from '../../types/local_file_identity';
import { nativeHelper } from '../process/native_helper';
import { trashOnWindows } from './windows_trash';

export interface FileToTrash {
  path: string;
  /** The folder that the caller may work in. */
  root: WorkingRoot;
  expected: LocalFileNativeIdentity;
  /** SHA-256 of the content, in lower-case hexadecimal digits. */
  digest: string;
}

export interface TrashCall {
  signal: AbortSignal;
  /** Asked once more before a step that can still be left out. */
  check(): Promise<void>;
  /** Where the file may lie from now on; null when it is back in its place for certain. */
  onMove(place: string | null): void;
}

/** A name in a folder has so much room, and the note beside the file ends with more than it. */
const MAX_NAME_BYTES = 240;

/**
 * Exactly the file that somebody has looked at, as long as it has the same content. What the trash doesn't take stays in
 * its place; nothing is ever deleted.
 */
export async function trashLocalFile(file: FileToTrash, call: TrashCall): Promise<void> {
  if (process.platform === 'win32') return trashOnWindows(file, call);
  const isMac = process.platform === 'darwin';
  const trash = isMac ? '.Trash' : '.local/share/Trash';
  const named = `${randomUUID()}-${basename(file.path)}`;
  const name = Buffer.byteLength(named) > MAX_NAME_BYTES ? randomUUID() : named;
  const home = homedir();
  call.onMove(join(home, trash, isMac ? '' : 'files', name));
  // Cut off in the middle it would leave the file in one place and its note in none.
  const how = { signal: call.signal, onCancel: 'ask' } as const;
  await nativeHelper.change('trashFile', { ...file, home, trash, name }, how);
}
