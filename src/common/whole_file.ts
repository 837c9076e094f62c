import {
  closeSync,
  fsyncSync,
  openSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { draftNameOf } from './beside_name';
import { systemPath, textOfPath } from './byte_names';

/**
 * Replaces a file's text for its owner alone. It is on the disk before this returns, and a crash leaves
 * the old text or the new one, never a part. A link stays one, and what it leads to gets the text.
 */
export function writeWholeFile(path: string, text: string): void {
  const target = followLink(path);
  const file = systemPath(target);
  const draft = systemPath(join(dirname(target), draftNameOf(basename(target))));
  try {
    rmSync(draft, { force: true });
    const handle = openSync(draft, 'wx', 0o600);
    try {
      writeFileSync(handle, text);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    renameSync(draft, file);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** The file that a path leads to, which may not exist yet. */
function followLink(path: string): string {
  try {
    return textOfPath(realpathSync(systemPath(path), 'buffer'));
  } catch {
    // No file is there yet, at the path itself or where a link leads.
    try {
      return resolve(dirname(path), textOfPath(readlinkSync(systemPath(path), 'buffer')));
    } catch {
      return path;
    }
  }
}
