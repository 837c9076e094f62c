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
  /** Called once more before each step that can still be left out. */
  check(): Promise<void>;
  /** Called with the path where the file may be from now on; null when it is certainly back in its place. */
  onMove(place: string | null): void;
}

/**
 * File names may have 255 bytes, and the name of the note beside the trashed file is longer than the file's
 * own.
 */
const MAX_NAME_BYTES = 240;

/**
 * Moves exactly the file that was looked at to the trash, if its content is still the same. If the trash
 * doesn't take it, the file stays in place; nothing is ever deleted.
 */
export async function trashLocalFile(file: FileToTrash, call: TrashCall): Promise<void> {
  if (process.platform === 'win32') return trashOnWindows(file, call);
  const isMac = process.platform === 'darwin';
  const trash = isMac ? '.Trash' : '.local/share/Trash';
  const named = `${randomUUID()}-${basename(file.path)}`;
  const name = Buffer.byteLength(named) > MAX_NAME_BYTES ? randomUUID() : named;
  const home = homedir();
  call.onMove(join(home, trash, isMac ? '' : 'files', name));
  // The helper is asked to stop, and isn't killed, since that could leave the file in the trash without its
  // note.
  const how = { signal: call.signal, onCancel: 'ask' } as const;
  await nativeHelper.change('trashFile', { ...file, home, trash, name }, how);
}
